#include "commands/peer/p2p/connections.h"

#include "base/log.h"
#include "base/text.h"
#include "base/times.h"
#include "commands/peer/p2p/upgrade_watch.h"
#include "commands/peer/p2p/uploads.h"

namespace desktop_lib::commands::p2p {

namespace node = korvel_p2p::node;
namespace proto = korvel_p2p::proto;
namespace quic = korvel_p2p::quic;
using korvel_p2p::session::ControlReader;
using korvel_p2p::session::ControlWriter;
using korvel_p2p::session::Handshake;
using telemetry::FailureStage;

namespace {

void emit_attempt(App& app, const node::Attempt& attempt) {
    if (const auto* accepted = std::get_if<node::Accepted>(&attempt)) {
        app.emit(peer_event, {true, accepted->peer, std::nullopt});
    } else if (const auto* refused = std::get_if<node::Refused>(&attempt)) {
        emit_link_failure(app, refused->peer, FailureStage::rejected);
        app.emit(peer_event, {false, refused->peer, refused->reason});
    } else {
        emit_link_failure(app, std::nullopt, FailureStage::handshake);
        app.emit(peer_event, {false, std::nullopt, std::get<node::Failed>(attempt).error});
    }
}

// ---- One session

// Data about a connected phone, shared by the coroutines that serve it.
struct SessionContext {
    App& app;
    const Connection connection;
    const std::string peer;
    std::atomic<bool> end_reported = false;
    std::shared_ptr<Outgoing> outgoing;

    void emit_end(SessionEventKind kind, std::optional<std::string> detail = std::nullopt) {
        emit_session_end(app, end_reported, peer, kind, std::move(detail));
    }
};

Task<void> write_lines(SessionContext& session, ControlWriter writer) {
    std::string failure;
    try {
        while (auto line = co_await session.outgoing->next()) {
            co_await writer.send_line(std::move(*line));
        }
        co_return;
    } catch (const Failure& error) {
        failure = error.message();
    }
    session.outgoing->close();
    log_line("p2p: 向 {} 写控制流失败: {}", session.peer, failure);
    session.emit_end(SessionEventKind::write_error, failure_detail(failure));
}

Task<void> accept_uploads(SessionContext& session) {
    try {
        const auto folder = co_await blocking([&] { return upload_dir(session.app); });
        while (true) {
            // Detach the task, because the upload may outlive the session.
            auto stream = co_await session.connection.accept_one_way();
            quic::thread().start(receive_upload(std::move(stream), folder)).detach();
        }
    } catch (const Failure&) {
        // Stop receiving uploads: the connection is closed, or the folder can't be created.
    }
}

enum class Next { read_on, end };

Next handle_envelope(SessionContext& session, const std::string& line) {
    try {
        session.app.emit(message_event, {session.peer, proto::parse_zelvo_envelope(line)});
        return Next::read_on;
    } catch (const Failure& error) {
        log_line("p2p: {} 的 Zelvo envelope 解析失败: {}", session.peer, error.message());
        session.emit_end(SessionEventKind::malformed,
                         failure_detail("envelope: " + error.message()));
        return Next::end;
    }
}

Next handle_control(SessionContext& session, const std::string& line) {
    const auto message = proto::parse_transport_control(line);
    if (const auto* malformed = std::get_if<proto::Malformed>(&message)) {
        log_line("p2p: {} 的控制流消息解析失败: {}; len={} head={}", session.peer,
                 malformed->reason, line.size(), json::quoted(text::first_characters(line, 120)));
        session.emit_end(SessionEventKind::malformed,
                         failure_detail("control: " + malformed->reason));
        return Next::end;
    }
    if (const auto* unknown = std::get_if<proto::Unknown>(&message)) {
        emit_session(session.app, session.peer, SessionEventKind::unknown_msg, unknown->type);
    } else if (std::holds_alternative<proto::Ping>(message)) {
        try {
            send_value_to_peer(session.peer, proto::pong());
        } catch (const Failure&) {
            // Ignore this failure: the phone notices that no pong arrives.
        }
    }
    return Next::read_on;
}

Next handle_line(SessionContext& session, const std::string& line) {
    return proto::is_envelope(line) ? handle_envelope(session, line)
                                    : handle_control(session, line);
}

Task<void> read_lines(SessionContext& session, ControlReader reader) {
    // Longer lines are parsed on another thread, because this thread serves all phones.
    constexpr std::size_t short_line = 32 << 10;
    // After sending this many bytes of events to the window, wait until it has handled them.
    // Otherwise, waiting events could fill the memory.
    constexpr std::size_t most_unseen = 8 << 20;
    constexpr std::size_t event_bytes = 200;
    std::size_t unseen = 0;
    while (true) {
        std::optional<std::string> line;
        try {
            line = co_await reader.recv_line();
        } catch (const Failure& error) {
            log_line("p2p: 读取 {} 的控制流失败: {}", session.peer, error.message());
            session.emit_end(SessionEventKind::read_error, failure_detail(error.message()));
            co_return;
        }
        if (!line) {
            session.emit_end(SessionEventKind::closed);
            co_return;
        }
        const auto handle = [&] { return handle_line(session, *line); };
        const auto next = line->size() <= short_line ? handle() : co_await blocking(handle);
        if (next == Next::end) co_return;

        unseen += line->size() + event_bytes;
        if (unseen <= most_unseen) continue;
        unseen = 0;
        Signal seen;
        session.app.shell().post([seen]() mutable { seen.give(); });
        co_await seen.wait();
    }
}

Task<void> run_session(SessionContext& session, Handshake handshake) {
    TaskGroup parts(co_await this_task());
    const auto read = [](SessionContext& session, ControlReader reader,
                         TaskGroup& parts) -> Task<void> {
        co_await read_lines(session, std::move(reader));
        parts.stop();
    };
    parts.start(write_lines(session, std::move(handshake.writer)));
    parts.start(accept_uploads(session));
    parts.start(read(session, std::move(handshake.reader), parts));
    co_await parts.finished();
}

void emit_established(const SessionContext& session, const proto::Hello& hello,
                      times::Steady begun) {
    emit_session(session.app, session.peer, SessionEventKind::handshake,
                 fmt::format("{} · v{} · protocol {}", hello.device_label, hello.app_version,
                             hello.protocol));
    const auto connect_ms =
        std::chrono::duration_cast<std::chrono::milliseconds>(times::steady_now() - begun).count();
    const auto link = P2pNode::link_snapshot(session.connection);
    session.app.emit(link_event, {.peer = session.peer,
                                  .stage = LinkStage::established,
                                  .path = link.path,
                                  .connect_ms = connect_ms,
                                  .rtt_ms = link.rtt_ms});
    if (link.path == telemetry::PathKind::direct) return;
    const auto read_link = [connection = session.connection] {
        return connection.closed() ? std::nullopt
                                   : std::optional(P2pNode::link_snapshot(connection));
    };
    session.app.background().start(watch_upgrade(session.app, session.peer, read_link, connect_ms));
}

// Keeps the session in `sessions()` while this object exists.
class SessionListing {
 public:
    SessionListing(const SessionContext& session, const proto::Hello& hello) : session_(session) {
        sessions().with([&](Sessions& sessions) {
            sessions.insert_or_assign(
                session.peer, LiveSession{session.connection, hello.device_label, hello.app_version,
                                          hello.protocol, times::now_ms(), session.outgoing});
        });
        emit_connection_count(session.app);
    }
    SessionListing(const SessionListing&) = delete;
    ~SessionListing() {
        // Remove only this session, not a newer one of the same phone.
        const bool was_there = sessions().with_even_broken([&](Sessions& sessions) {
            const auto found = sessions.find(session_.peer);
            if (found == sessions.end() || found->second.outgoing != session_.outgoing) {
                return false;
            }
            sessions.erase(found);
            return true;
        });
        if (was_there) emit_connection_count(session_.app);
    }

 private:
    const SessionContext& session_;
};

Task<void> serve_connection(App& app, Connection connection) {
    SessionContext session{app, connection, connection.peer().text()};
    const auto begun = times::steady_now();
    std::optional<Handshake> handshake;
    try {
        handshake.emplace(co_await korvel_p2p::session::accept_control(connection));
    } catch (const Failure& error) {
        log_line("p2p: 与 {} 握手失败: {}", session.peer, error.message());
        emit_link_failure(app, session.peer, FailureStage::handshake);
        session.emit_end(SessionEventKind::handshake_failed, failure_detail(error.message()));
        co_return;
    }
    const auto hello = handshake->hello;
    emit_established(session, hello, begun);
    session.outgoing =
        std::make_shared<Outgoing>([connection] { connection.close(0, "the phone doesn't read"); });
    std::optional<SessionListing> listing;
    try {
        listing.emplace(session, hello);
    } catch (const Failure&) {
        log_line("p2p: 会话表锁异常，拒绝服务 {}", session.peer);
        co_return;
    }
    co_await run_session(session, std::move(*handshake));
}

// The open connections of each phone by its endpoint id, the newest last.
using OpenConnections = std::map<std::string, std::list<Connection>>;

// Serves a connection. If the phone has too many connections, first closes the oldest ones, because
// each takes memory. A phone can have several: after a change of its network, it reconnects before
// the old connection times out.
Task<void> serve_within_limit(App& app, Connection connection, OpenConnections& open) {
    constexpr std::ptrdiff_t most_of_one_phone = 8;
    auto& of_phone = open[connection.peer().text()];
    // Closing takes a moment, and `closed` returns false until then. So `excess` can be more than
    // one.
    auto excess = std::ranges::count(of_phone, false, &Connection::closed) + 1 - most_of_one_phone;
    for (const auto& oldest : of_phone) {
        if (excess <= 0) break;
        if (oldest.closed()) continue;
        oldest.close(0, "too many connections");
        --excess;
    }
    struct Listing {
        ~Listing() { of_phone.erase(position); }
        std::list<Connection>& of_phone;
        const std::list<Connection>::iterator position;
    } const until_served{of_phone, of_phone.insert(of_phone.end(), connection)};
    co_await serve_connection(app, std::move(connection));
}

// Limits the events about refused and failed connections: twenty in a row, then one a second.
// Anybody in the network can try to connect thousands of times a second, and that many events would
// freeze the window.
class RefusalEvents {
 public:
    bool take_one() {
        const auto now = times::steady_now();
        const std::chrono::duration<double> passed = now - std::exchange(last_, now);
        left_ = std::min(most_in_a_row, left_ + passed.count());
        if (left_ < 1) return false;
        --left_;
        return true;
    }

 private:
    static constexpr double most_in_a_row = 20;
    times::Steady last_ = times::steady_now();
    double left_ = most_in_a_row;
};

Task<void> accept_phones(App& app, std::shared_ptr<P2pNode> node, TaskGroup& phones,
                         OpenConnections& open) {
    RefusalEvents refusals;
    const auto emit = [&](const node::Attempt& attempt) {
        const bool known = std::holds_alternative<node::Accepted>(attempt);
        if (known || refusals.take_one()) emit_attempt(app, attempt);
    };
    while (auto connection = co_await node->accept_next(emit)) {
        phones.start(serve_within_limit(app, std::move(*connection), open));
    }
}

}  // namespace

Task<void> serve_phones(App& app, std::shared_ptr<P2pNode> node) {
    const auto serve = [](App& app, std::shared_ptr<P2pNode> node) -> Task<void> {
        OpenConnections open;
        TaskGroup phones(co_await this_task());
        phones.start(accept_phones(app, std::move(node), phones, open));
        co_await phones.finished();
    };
    co_await quic::on_thread(serve(app, std::move(node)));
}

}  // namespace desktop_lib::commands::p2p
