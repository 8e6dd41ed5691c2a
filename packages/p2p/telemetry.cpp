/*
 * Builds address records and converts them to JSON.
 */
#include "p2p/telemetry.h"

namespace korvel_p2p::wire {

AddrRecord AddrRecord::of(std::string id, std::vector<std::string> direct) {
    constexpr std::size_t most_addresses = 32;
    // Cutting before sorting keeps the caller's first 32 addresses, not the 32 that sort first.
    if (direct.size() > most_addresses) direct.resize(most_addresses);
    std::ranges::sort(direct);
    return {std::move(id), std::move(direct)};
}

json::Value AddrRecord::to_json() const {
    json::Object record{{"id", id}};
    if (!direct.empty()) record.set("direct", json::encode(direct));
    return record;
}

}  // namespace korvel_p2p::wire
