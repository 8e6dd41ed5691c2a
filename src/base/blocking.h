#pragma once

#include <string_view>

namespace korvel {

// Where many wait for their turn, nobody may wait for files, databases or programs: on the workers
// of the tasks, and on the window's thread while it serves a command. While this object lives, its
// thread is such a place. Builds for development and tests then refuse what blocks.
class NoBlocking {
 public:
    NoBlocking();
    NoBlocking(const NoBlocking&) = delete;
    ~NoBlocking();

 private:
    const bool before_;
};

// Called where files, databases and programs are opened. Throws a std::logic_error, which no
// handler for failures takes for one.
void check_may_block(std::string_view opened);

}  // namespace korvel
