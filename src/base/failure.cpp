#include "base/failure.h"

namespace korvel {

namespace {

// The same words whatever language the desktop speaks.
std::string reason_text(int error_number) {
    const auto* text = strerrordesc_np(error_number);
    return text ? text : fmt::format("Unknown error {}", error_number);
}

}  // namespace

SystemFailure::SystemFailure(int error_number)
    : Failure(reason_text(error_number)), reason(static_cast<std::errc>(error_number)) {}

}  // namespace korvel
