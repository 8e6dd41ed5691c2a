#pragma once

#include "bridge/commands.h"
#include "p2p/node.h"

// The link to the user's phones: what its parts share, and what pages hear of it.
namespace desktop_lib::commands::p2p {

namespace telemetry = korvel_p2p::telemetry;
using korvel_p2p::node::P2pNode;
using korvel_p2p::proto::ZelvoEnvelope;
using korvel_p2p::quic::Connection;

// ---- What pages hear

struct ZelvoMsgEvent {
    std::string peer;
    ZelvoEnvelope msg;

    static constexpr auto fields = std::tuple{
        json::required("peer", &ZelvoMsgEvent::peer),
        json::required("msg", &ZelvoMsgEvent::msg),
    };
};
inline constexpr Event<ZelvoMsgEvent> message_event{"p2p://zelvo"};

struct SessionEvent {
    std::string peer;
    std::string kind;
    std::optional<std::string> detail;

    static constexpr auto fields = std::tuple{
        json::required("peer", &SessionEvent::peer),
        json::required("kind", &SessionEvent::kind),
        json::optional("detail", &SessionEvent::detail),
    };
};
inline constexpr Event<SessionEvent> session_event{"p2p://session"};

struct ConnectionCountEvent {
    std::uint64_t count = 0;

    static constexpr auto fields =
        std::tuple{json::required("count", &ConnectionCountEvent::count)};
};
inline constexpr Event<ConnectionCountEvent> count_event{"p2p://connections"};

struct LinkEvent {
    std::optional<std::string> peer;
    std::string stage;  // "established", "upgraded", "settled" or "failed"
    telemetry::PathKind path = telemetry::PathKind::unknown;
    std::optional<std::uint64_t> connect_ms;
    std::optional<std::uint64_t> upgraded_to_direct_ms;
    std::optional<std::uint64_t> rtt_ms;
    std::optional<telemetry::FailureStage> failure;
    std::optional<telemetry::ConnectionReport> report;

    static constexpr auto fields = std::tuple{
        json::optional("peer", &LinkEvent::peer),
        json::required("stage", &LinkEvent::stage),
        json::required("path", &LinkEvent::path),
        json::optional("connectMs", &LinkEvent::connect_ms),
        json::optional("upgradedToDirectMs", &LinkEvent::upgraded_to_direct_ms),
        json::optional("rttMs", &LinkEvent::rtt_ms),
        json::optional("failure", &LinkEvent::failure),
        json::optional("report", &LinkEvent::report),
    };
};
inline constexpr Event<LinkEvent> link_event{"p2p://link"};

struct PeerEvent {
    bool accepted = false;
    std::optional<std::string> peer;
    std::optional<std::string> reason;

    static constexpr auto fields = std::tuple{
        json::required("accepted", &PeerEvent::accepted),
        json::optional("peer", &PeerEvent::peer),
        json::optional("reason", &PeerEvent::reason),
    };
};
inline constexpr Event<PeerEvent> peer_event{"p2p://peer"};

// ---- The node

struct P2pState {
    std::optional<std::int64_t> last_grant_sync_ms;
    std::shared_ptr<P2pNode> node;  // None while the link is off.
};
Guarded<P2pState>& state();

// None also when the state is broken.
std::shared_ptr<P2pNode> current_node();

// ---- Connected phones

// Lines on their way to one phone. Callable from any thread.
class Outgoing {
 public:
    // `give_up` ends the connection to a phone that doesn't read, once too much has gathered.
    explicit Outgoing(std::function<void()> give_up) : give_up_(std::move(give_up)) {}

    // False when nobody sends them any more. Never waits.
    bool push(std::string line);
    // The next one; nothing once the queue is closed.
    Task<std::optional<std::string>> next();
    void close();

 private:
    struct Lines {
        std::deque<std::string> waiting;
        std::size_t bytes = 0;
        bool closed = false;
    };
    const std::function<void()> give_up_;
    Guarded<Lines> lines_;
    Wakeup changed_;
};

// Files for one phone are sent a few at a time, since each is held whole: the others wait their
// turn.
class FileTurns {
 public:
    Task<TaskMutex::Held> next() { return turns_[next_++ % turns_.size()].lock(); }

 private:
    std::array<TaskMutex, 4> turns_;
    std::atomic<std::size_t> next_ = 0;
};

struct LiveSession {
    Connection connection;
    std::string device_label;
    std::string app_version;
    std::uint32_t protocol = 0;
    std::int64_t connected_at_ms = 0;
    std::shared_ptr<Outgoing> outgoing;  // Also tells this session from an older one of the phone.
    std::shared_ptr<FileTurns> file_turns = std::make_shared<FileTurns>();
};
// By endpoint id.
using Sessions = std::map<std::string, LiveSession>;
Guarded<Sessions>& sessions();

std::size_t live_session_count();
// Puts the value into the phone's queue.
void send_value_to_peer(const std::string& peer, const json::Value& value);
// Fails when the phone isn't connected. Its connection may break at any time.
LiveSession session_of(const std::string& peer);

// ---- Telling pages

// The text in one short line; nothing when it is empty.
std::optional<std::string> failure_detail(std::string_view text);

void emit_session(App& app, const std::string& peer, const std::string& kind,
                  std::optional<std::string> detail = std::nullopt);
// The same for the end of a session, which is told once.
void emit_session_end(App& app, std::atomic<bool>& told, const std::string& peer,
                      const std::string& kind, std::optional<std::string> detail = std::nullopt);
void emit_link_failure(App& app, std::optional<std::string> peer, telemetry::FailureStage stage);
void emit_connection_count(App& app);

telemetry::NetProfile current_profile();

}  // namespace desktop_lib::commands::p2p
