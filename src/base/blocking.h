#pragma once

#include <string_view>

namespace korvel {

// While this object exists, its thread must not wait for files, databases or programs. Used on
// threads where a wait would hold up many tasks or the whole window. Only builds for development
// and tests enforce it.
class NoBlocking {
 public:
    NoBlocking();
    NoBlocking(const NoBlocking&) = delete;
    ~NoBlocking();

 private:
    const bool before_;
};

// Call this before opening a file, database or program. If the thread must not wait (see
// NoBlocking), throws a std::logic_error. It isn't a Failure, so that no error handler hides this
// mistake in our code.
void check_may_block(std::string_view opened);

}  // namespace korvel
