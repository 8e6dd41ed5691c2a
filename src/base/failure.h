#pragma once

#include <stdexcept>
#include <string>

namespace korvel {

// Something that went wrong, told in the sentence that the user reads. Thrown where the cause is
// known, caught once at the edge: by the command bridge and by each local server.
class Failure : public std::runtime_error {
 public:
    explicit Failure(const std::string& message) : std::runtime_error(message) {}

    std::string message() const { return what(); }
};

}  // namespace korvel

// The application speaks of the shared pieces without a prefix.
namespace desktop_lib {
using namespace korvel;
}
