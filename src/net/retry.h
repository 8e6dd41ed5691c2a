#pragma once

#include "net/runtime.h"

namespace korvel {

// The pauses between retries: short at first, then longer, up to a few seconds.
class RetryPause {
 public:
    Task<void> next() {
        co_await sleep_for(next_);
        next_ = std::min<std::chrono::milliseconds>(2 * next_, std::chrono::seconds(4));
    }

 private:
    std::chrono::milliseconds next_{250};
};

}  // namespace korvel
