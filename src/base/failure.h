#pragma once

#include <stdexcept>
#include <string>
#include <system_error>

namespace korvel {

// Something that went wrong, told in the sentence that the user reads. Thrown where the cause is
// known, caught once at the edge: by the command bridge and by each local server.
class Failure : public std::runtime_error {
 public:
    explicit Failure(const std::string& message) : std::runtime_error(message) {}

    std::string message() const { return what(); }
};

// What the work gives. When it fails, this text tells it instead of the failure's own.
template <class Work>
auto or_fail(const char* text, Work&& work) {
    try {
        return work();
    } catch (const Failure&) {
        throw Failure(text);
    }
}

// A refusal of the operating system. Its text is the system's own reason ("磁盘空间不足"): callers
// put their sentence around it.
class SystemFailure : public Failure {
 public:
    explicit SystemFailure(int error_number);
    explicit SystemFailure(std::errc reason) : SystemFailure(static_cast<int>(reason)) {}

    const std::errc reason;
};

}  // namespace korvel

// The application speaks of the shared pieces without a prefix.
namespace desktop_lib {
using namespace korvel;
}
