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

void tell_attempt(App& app, const node::Attempt& attempt) {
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

// The state that the tasks of one phone's session share.
struct Session {
    App& app;
    const Connection connection;
    const std::string peer;
    std::atomic<bool> end_told = false;
    std::shared_ptr<Outgoing> outgoing;

    void tell_end(const std::string& kind, std::optional<std::string> detail = std::nullopt) {
        emit_session_end(app, end_told, peer, kind, std::move(detail));
    }
};

Task<void> write_lines(Session& session, ControlWriter writer) {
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
    session.tell_end("write_error", failure_detail(failure));
}

Task<void> accept_uploads(Session& session) {
    try {
        const auto folder = co_await blocking([&] { return upload_dir(session.app); });
        while (true) {
            // Detach the task, because the upload may outlive the session.
            auto stream = co_await session.connection.accept_one_way();
            quic::thread().start(receive_upload(std::move(stream), folder)).detach();
        }
    } catch (const Failure&) {
        // The folder can't be created or the connection is closed. Either ends the uploads.
    }
}

enum class Next { read_on, end };

Next take_envelope(Session& session, const std::string& line) {
    try {
        session.app.emit(message_event, {session.peer, proto::parse_zelvo_envelope(line)});
        return Next::read_on;
    } catch (const Failure& error) {
        log_line("p2p: {} 的 Zelvo envelope 解析失败: {}", session.peer, error.message());
        session.tell_end("malformed", failure_detail("envelope: " + error.message()));
        return Next::end;
    }
}

Next take_control(Session& session, const std::string& line) {
    const auto message = proto::parse_transport_control(line);
    if (const auto* malformed = std::get_if<proto::Malformed>(&message)) {
        log_line("p2p: {} 的控制流消息解析失败: {}; len={} head={}", session.peer,
                 malformed->reason, line.size(), json::quoted(text::first_characters(line, 120)));
        session.tell_end("malformed", failure_detail("control: " + malformed->reason));
        return Next::end;
    }
    if (const auto* unknown = std::get_if<proto::Unknown>(&message)) {
        emit_session(session.app, session.peer, "unknown_msg", unknown->type);
    } else if (std::holds_alternative<proto::Ping>(message)) {
        try {
            send_value_to_peer(session.peer, proto::pong());
        } catch (const Failure&) {
            // Ignore it: the phone notices that no pong arrives.
        }
    }
    return Next::read_on;
}

Next take_line(Session& session, const std::string& line) {
    return proto::is_envelope(line) ? take_envelope(session, line) : take_control(session, line);
}

Task<void> read_lines(Session& session, ControlReader reader) {
    // Longer lines are parsed on another thread, because this one serves all phones.
    constexpr std::size_t short_line = 32 << 10;
    // After so many bytes, wait until the window has handled our events. Otherwise, they could fill
    // the memory.
    constexpr std::size_t most_unseen = 8 << 20;
    constexpr std::size_t event_bytes = 200;
    std::size_t unseen = 0;
    while (true) {
        std::optional<std::string> line;
        try {
            line = co_await reader.recv_line();
        } catch (const Failure& error) {
            log_line("p2p: 读取 {} 的控制流失败: {}", session.peer, error.message());
            session.tell_end("read_error", failure_detail(error.message()));
            co_return;
        }
        if (!line) {
            session.tell_end("closed");
            co_return;
        }
        const auto take = [&] { return take_line(session, *line); };
        const auto next = line->size() <= short_line ? take() : co_await blocking(take);
        if (next == Next::end) co_return;

        unseen += line->size() + event_bytes;
        if (unseen <= most_unseen) continue;
        unseen = 0;
        Signal seen;
        session.app.shell().post([seen]() mutable { seen.give(); });
        co_await seen.wait();
    }
}

Task<void> run_session(Session& session, Handshake handshake) {
    TaskGroup parts(co_await this_task());
    const auto read = [](Session& session, ControlReader reader, TaskGroup& parts) -> Task<void> {
        co_await read_lines(session, std::move(reader));
        parts.stop();
    };
    parts.start(write_lines(session, std::move(handshake.writer)));
    parts.start(accept_uploads(session));
    parts.start(read(session, std::move(handshake.reader), parts));
    co_await parts.finished();
}

void tell_established(const Session& session, const proto::Hello& hello, times::Steady begun) {
    emit_session(session.app, session.peer, "handshake",
                 fmt::format("{} · v{} · protocol {}", hello.device_label, hello.app_version,
                             hello.protocol));
    const auto connect_ms =
        std::chrono::duration_cast<std::chrono::milliseconds>(times::steady_now() - begun).count();
    const auto link = P2pNode::link_snapshot(session.connection);
    session.app.emit(link_event, {.peer = session.peer,
                                  .stage = "established",
                                  .path = link.path,
                                  .connect_ms = connect_ms,
                                  .rtt_ms = link.rtt_ms});
    if (link.path == telemetry::PathKind::direct) return;
    const auto look = [connection = session.connection] {
        return connection.closed() ? std::nullopt
                                   : std::optional(P2pNode::link_snapshot(connection));
    };
    session.app.background().start(watch_upgrade(session.app, session.peer, look, connect_ms));
}

// Keeps the session in `sessions()` while this object exists.
class Entry {
 public:
    Entry(const Session& session, const proto::Hello& hello) : session_(session) {
        sessions().with([&](Sessions& sessions) {
            sessions.insert_or_assign(
                session.peer, LiveSession{session.connection, hello.device_label, hello.app_version,
                                          hello.protocol, times::now_ms(), session.outgoing});
        });
        emit_connection_count(session.app);
    }
    Entry(const Entry&) = delete;
    ~Entry() {
        // Remove only our own entry, not that of a newer session of the same phone.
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
    const Session& session_;
};

Task<void> serve_connection(App& app, Connection connection) {
    Session session{app, connection, connection.peer().text()};
    const auto begun = times::steady_now();
    std::optional<Handshake> handshake;
    try {
        handshake.emplace(co_await korvel_p2p::session::accept_control(connection));
    } catch (const Failure& error) {
        log_line("p2p: 与 {} 握手失败: {}", session.peer, error.message());
        emit_link_failure(app, session.peer, FailureStage::handshake);
        session.tell_end("handshake_failed", failure_detail(error.message()));
        co_return;
    }
    const auto hello = handshake->hello;
    tell_established(session, hello, begun);
    session.outgoing =
        std::make_shared<Outgoing>([connection] { connection.close(0, "the phone doesn't read"); });
    std::optional<Entry> entry;
    try {
        entry.emplace(session, hello);
    } catch (const Failure&) {
        log_line("p2p: 会话表锁异常，拒绝服务 {}", session.peer);
        co_return;
    }
    co_await run_session(session, std::move(*handshake));
}

// The open connections of each phone by its endpoint id, the newest last.
using Served = std::map<std::string, std::list<Connection>>;

// Serves a connection. A phone may have several, because it reconnects after a change of its
// network before the old connection times out. If there are too many, closes the phone's oldest
// ones, because they take memory.
Task<void> serve_some(App& app, Connection connection, Served& served) {
    constexpr std::ptrdiff_t most_of_one_phone = 8;
    auto& own = served[connection.peer().text()];
    // More than one connection may have to go, because `close` takes effect only after a moment.
    auto excess = std::ranges::count(own, false, &Connection::closed) + 1 - most_of_one_phone;
    for (const auto& oldest : own) {
        if (excess <= 0) break;
        if (oldest.closed()) continue;
        oldest.close(0, "too many connections");
        --excess;
    }
    struct Place {
        ~Place() { own.erase(place); }
        std::list<Connection>& own;
        const std::list<Connection>::iterator place;
    } const until_served{own, own.insert(own.end(), connection)};
    co_await serve_connection(app, std::move(connection));
}

// Limits the events about refused and failed connections: twenty in a row, then one a second.
// Anybody in the network can try to connect thousands of times a second, and so many events would
// freeze the window.
class StrangersHeard {
 public:
    bool one_more() {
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
                         Served& served) {
    StrangersHeard strangers;
    const auto tell = [&](const node::Attempt& attempt) {
        const bool known = std::holds_alternative<node::Accepted>(attempt);
        if (known || strangers.one_more()) tell_attempt(app, attempt);
    };
    while (auto connection = co_await node->accept_next(tell)) {
        phones.start(serve_some(app, std::move(*connection), served));
    }
}

}  // namespace

Task<void> serve_phones(App& app, std::shared_ptr<P2pNode> node) {
    const auto serve = [](App& app, std::shared_ptr<P2pNode> node) -> Task<void> {
        Served served;
        TaskGroup phones(co_await this_task());
        phones.start(accept_phones(app, std::move(node), phones, served));
        co_await phones.finished();
    };
    co_await quic::on_thread(serve(app, std::move(node)));
}

}  // namespace desktop_lib::commands::p2p
