#pragma once

#include <stdexcept>
#include <string>
#include <system_error>

namespace korvel {

// An error whose message is the sentence that the user reads. Thrown where the cause is known, and
// mostly caught only where a command of the user interface or a network request is answered.
class Failure : public std::runtime_error {
 public:
    explicit Failure(const std::string& message) : std::runtime_error(message) {}

    std::string message() const { return what(); }
};

// Returns the result of `work`. If `work` throws a Failure, throws one with this text instead.
template <class Work>
auto or_fail(const char* text, Work&& work) {
    try {
        return work();
    } catch (const Failure&) {
        throw Failure(text);
    }
}

// An error from the operating system. Its message is only the reason, such as "磁盘空间不足":
// callers put it into a sentence.
class SystemFailure : public Failure {
 public:
    explicit SystemFailure(int error_number);
    explicit SystemFailure(std::errc reason) : SystemFailure(static_cast<int>(reason)) {}

    const std::errc reason;
};

}  // namespace korvel

// Lets the features, which are in `desktop_lib`, use everything in `korvel` without a prefix.
namespace desktop_lib {
using namespace korvel;
}
