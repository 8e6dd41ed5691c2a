#pragma once

#include <mutex>

#include "base/guarded.h"
#include "p2p/auth.h"
#include "p2p/identity.h"
#include "p2p/proto.h"
#include "p2p/quic/quic.h"
#include "p2p/telemetry.h"

// This computer's end of the link to the user's phones.
namespace korvel_p2p::node {

using korvel::Task;

// A phone that may connect.
struct Phone {
    std::string endpoint_id;
    std::optional<std::string> label;
};

// The possible results of a peer's attempt to connect.
struct Accepted {
    std::string peer;
};
struct Refused {
    std::string peer;
    std::string reason;  // "no_grants" or "not_authorized".
};
struct Failed {
    std::string error;
};
using Attempt = std::variant<Accepted, Refused, Failed>;

// Functions that return a Task must run on the thread that handles all connections (see quic.h).
// All other functions can be called from any thread.
class P2pNode {
 public:
    static Task<std::shared_ptr<P2pNode>> start(const identity::Identity& identity,
                                                auth::Authorizer authorizer);

    // Returns the next connection of a phone that may connect, or nothing once the node is closed.
    // Calls `report` with the result of every attempt.
    Task<std::optional<quic::Connection>> accept_next(std::function<void(const Attempt&)> report);
    Task<void> close();

    const std::string& endpoint_id() const { return id_; }
    wire::AddrRecord addr() const;
    telemetry::NetProfile profile() const;
    static telemetry::LinkSnapshot link_snapshot(const quic::Connection& connection);

    // Allows exactly these phones to connect and disconnects all others. Returns how many of
    // `phones` have a valid id. If the new list can't be saved, nothing changes. Blocks.
    std::size_t replace_grants(const std::vector<Phone>& phones, std::uint64_t now_ms);
    // Disconnects all phones and lets none connect any more, even if the empty list can't be saved.
    // Blocks.
    void clear_grants();
    std::size_t authorized_count() const;

 private:
    P2pNode(std::unique_ptr<quic::Endpoint> endpoint, std::string id, auth::Authorizer authorizer);

    // Disconnects phones that aren't authorized, and lets the endpoint read only their handshakes.
    void refuse_unauthorized();

    const std::unique_ptr<quic::Endpoint> endpoint_;
    const std::string id_;
    // Held while the list of allowed phones is changed and saved, so that the file always ends up
    // with the latest list. Phones that connect meanwhile don't wait for this lock.
    std::mutex changing_;
    mutable korvel::Guarded<auth::Authorizer> authorizer_;
};

}  // namespace korvel_p2p::node
