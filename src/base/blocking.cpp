/*
 * Tracks in one flag per thread whether waiting is forbidden; `NoBlocking` sets it and
 * `check_may_block` reads it.
 */
#include "base/blocking.h"

#include "base/log.h"

namespace korvel {

namespace {
thread_local bool forbidden = false;
}

NoBlocking::NoBlocking() : before_(std::exchange(forbidden, true)) {}

NoBlocking::~NoBlocking() {
    // Restores the earlier value instead of false, so an inner object doesn't lift an outer one's
    // ban.
    forbidden = before_;
}

void check_may_block([[maybe_unused]] std::string_view opened) {
#ifdef KORVEL_AUTOMATION
    if (!forbidden) return;
    const auto text = fmt::format(
        "{} was opened on a thread that must not wait: use co_await blocking(...)", opened);
    log_line("[blocking] {}", text);
    throw std::logic_error(text);
#endif
}

}  // namespace korvel
