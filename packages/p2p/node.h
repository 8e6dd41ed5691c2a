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

// A phone that may come in.
struct Phone {
    std::string endpoint_id;
    std::optional<std::string> label;
};

// What became of somebody's try to connect.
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

// Callable from any thread but where tasks are: those run on the thread of all connections.
class P2pNode {
 public:
    static Task<std::shared_ptr<P2pNode>> start(const identity::Identity& identity,
                                                auth::Authorizer authorizer);

    // The next connection of a phone that may come in; nothing once the node is closed. `tell`
    // hears of every try.
    Task<std::optional<quic::Connection>> accept_next(std::function<void(const Attempt&)> tell);
    Task<void> close();

    const std::string& endpoint_id() const { return id_; }
    wire::AddrRecord addr() const;
    telemetry::NetProfile profile() const;
    static telemetry::LinkSnapshot link_snapshot(const quic::Connection& connection);

    // Lets in these phones and nobody else, and tells how many there were. All or nothing: the new
    // list counts once it is saved. Blocks.
    std::size_t replace_grants(const std::vector<Phone>& phones, std::uint64_t now_ms);
    // Nobody may come in from now on, even if that can't be saved. Blocks.
    void clear_grants();
    std::size_t authorized_count() const;

 private:
    P2pNode(std::unique_ptr<quic::Endpoint> endpoint, std::string id, auth::Authorizer authorizer);

    // Phones that are connected and may not be any more have to go at once.
    void end_refused();

    const std::unique_ptr<quic::Endpoint> endpoint_;
    const std::string id_;
    // Held while the file is written, so that the last change is what it holds. Who connects
    // meanwhile needs only the list itself.
    std::mutex changing_;
    mutable korvel::Guarded<auth::Authorizer> authorizer_;
};

}  // namespace korvel_p2p::node
