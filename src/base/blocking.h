#pragma once

#include <string_view>

namespace korvel {

// While this object exists, its thread must not wait for files, databases or programs. Used on
// threads where many tasks wait for their turn: the workers, and the window's thread while it
// serves a command. Only builds for development and tests enforce it.
class NoBlocking {
 public:
    NoBlocking();
    NoBlocking(const NoBlocking&) = delete;
    ~NoBlocking();

 private:
    const bool before_;
};

// Call this before opening a file, database or program. Throws a std::logic_error if the thread
// must not wait. That is a mistake in our code, so no handler for Failures catches it.
void check_may_block(std::string_view opened);

}  // namespace korvel
