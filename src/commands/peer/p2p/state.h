#pragma once

#include "bridge/commands.h"
#include "p2p/node.h"

// The link to the user's phones: its state, and the events that pages receive.
namespace desktop_lib::commands::p2p {

namespace telemetry = korvel_p2p::telemetry;
using korvel_p2p::node::P2pNode;
using korvel_p2p::proto::ZelvoEnvelope;
using korvel_p2p::quic::Connection;

// ---- Events for pages

struct ZelvoMsgEvent {
    std::string peer;
    ZelvoEnvelope msg;

    static constexpr auto fields = std::tuple{
        json::required("peer", &ZelvoMsgEvent::peer),
        json::required("msg", &ZelvoMsgEvent::msg),
    };
};
inline constexpr Event<ZelvoMsgEvent> message_event{"p2p://zelvo"};

enum class SessionEventKind {
    handshake,    // The session has begun.
    unknown_msg,  // The phone has sent a message of an unknown type.
    // The other kinds say how the session has ended.
    handshake_failed,
    closed,
    malformed,
    read_error,
    write_error,
};
constexpr auto json_names(SessionEventKind) {
    using enum SessionEventKind;
    return std::array{
        json::named("handshake", handshake),
        json::named("unknown_msg", unknown_msg),
        json::named("handshake_failed", handshake_failed),
        json::named("closed", closed),
        json::named("malformed", malformed),
        json::named("read_error", read_error),
        json::named("write_error", write_error),
    };
}

struct SessionEvent {
    std::string peer;
    SessionEventKind kind;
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

enum class LinkStage {
    established,
    upgraded,  // The connection has moved to a direct path.
    settled,   // The connection hasn't moved to a direct path in time.
    failed,
};
constexpr auto json_names(LinkStage) {
    using enum LinkStage;
    return std::array{json::named("established", established), json::named("upgraded", upgraded),
                      json::named("settled", settled), json::named("failed", failed)};
}

struct LinkEvent {
    std::optional<std::string> peer;
    LinkStage stage;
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

// Returns null if the link to phones is off, or if an earlier error has left `state()` unusable.
std::shared_ptr<P2pNode> current_node();

// ---- Connected phones

// The lines that are waiting to be sent to one phone. Callable from any thread.
class Outgoing {
 public:
    // `give_up` has to end the connection. It is called when too many lines are waiting, because
    // the phone doesn't read them.
    explicit Outgoing(std::function<void()> give_up) : give_up_(std::move(give_up)) {}

    // Returns false if the queue is closed or becomes too long. Never waits.
    bool push(std::string line);
    // Waits for the next line. Returns nothing once the queue is closed.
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

// Limits how many files are sent to a phone at once, because each is held in memory as a whole.
class FileSlots {
 public:
    Task<TaskMutex::Held> take() { return slots_[next_++ % slots_.size()].lock(); }

 private:
    std::array<TaskMutex, 4> slots_;
    std::atomic<std::size_t> next_ = 0;
};

struct LiveSession {
    Connection connection;
    std::string device_label;
    std::string app_version;
    std::uint32_t protocol = 0;
    std::int64_t connected_at_ms = 0;
    std::shared_ptr<Outgoing> outgoing;  // Also identifies the session.
    std::shared_ptr<FileSlots> file_slots = std::make_shared<FileSlots>();
};
// The connected phones by their endpoint ids.
using Sessions = std::map<std::string, LiveSession>;
Guarded<Sessions>& sessions();

std::size_t live_session_count();
// Queues the value as a line for this phone. Throws if the phone isn't connected.
void send_value_to_peer(const std::string& peer, const json::Value& value);
// Returns a phone's session. Throws if the phone isn't connected. The session's connection may
// break at any time.
LiveSession session_of(const std::string& peer);

// ---- Sending events to pages

// Returns the text as one line of at most 300 characters, or nothing if it is empty.
std::optional<std::string> failure_detail(std::string_view text);

void emit_session(App& app, const std::string& peer, SessionEventKind kind,
                  std::optional<std::string> detail = std::nullopt);
// Like `emit_session`, but does nothing if `reported` is already true, because each session's end
// is reported only once.
void emit_session_end(App& app, std::atomic<bool>& reported, const std::string& peer,
                      SessionEventKind kind, std::optional<std::string> detail = std::nullopt);
void emit_link_failure(App& app, std::optional<std::string> peer, telemetry::FailureStage stage);
void emit_connection_count(App& app);

telemetry::NetProfile current_profile();

}  // namespace desktop_lib::commands::p2p
