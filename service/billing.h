#pragma once

#include "service/stand_in.h"

// Lets the other simulated services ask what a customer has bought. billing.cpp simulates the
// billing service itself.
namespace korvel::service {

// What a user or a team has bought.
struct Purchases {
    std::int64_t wallet_fen = 0;
    // The current plan in the JSON format of the account overview, or null if there is none.
    json::Value subscription;
};

// Returns what the user or team that sent the request has bought. `used_fen` is the cost of the
// model tokens used so far; `subscription` shows how much of the plan's limits that is.
Purchases purchases_of(const Request& request, std::int64_t used_fen);

}  // namespace korvel::service
