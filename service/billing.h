#pragma once

#include "service/stand.h"

namespace korvel::service {

// What has been bought for the workspace that the request names.
struct Bought {
    std::int64_t wallet_fen = 0;
    // As the account's overview shows it; null without a plan.
    json::Value subscription;
};

// `used_fen` is what counts against the plan's limits.
Bought bought_by(const Request& request, std::int64_t used_fen);

}  // namespace korvel::service
