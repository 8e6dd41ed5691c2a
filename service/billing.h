#pragma once

#include "service/stand_in.h"

// Access to the billing part of Korvel's service, which billing.cpp plays.
namespace korvel::service {

// What a workspace has bought.
struct Purchases {
    std::int64_t wallet_fen = 0;
    // The current plan, as in the account overview; null without a plan.
    json::Value subscription;
};

// Returns what the workspace in the request has bought. `used_fen` counts against its limits.
Purchases purchases_of(const Request& request, std::int64_t used_fen);

}  // namespace korvel::service
