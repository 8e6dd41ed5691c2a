#include "commands/peer/p2p/state.h"

#include "base/text.h"

namespace desktop_lib::commands::p2p {

Guarded<P2pState>& state() {
    static Guarded<P2pState> state({}, "P2P 状态锁异常");
    return state;
}

std::shared_ptr<P2pNode> current_node() {
    try {
        return state().with([](const P2pState& state) { return state.node; });
    } catch (const Failure&) {
        return nullptr;
    }
}

telemetry::NetProfile current_profile() {
    const auto node = current_node();
    return node ? node->profile() : telemetry::NetProfile();
}

// ---- Connected phones

bool Outgoing::push(std::string line) {
    // If more bytes than this are waiting, the phone reads too slowly and is disconnected. After it
    // has reconnected, it requests all data again. The limit leaves room for several of the longest
    // lines.
    constexpr std::size_t most_waiting_bytes = 64 << 20;
    bool too_much = false;
    const bool taken = lines_.with([&](Lines& lines) {
        if (lines.closed) return false;
        lines.bytes += line.size();
        lines.waiting.push_back(std::move(line));
        too_much = lines.bytes > most_waiting_bytes;
        if (too_much) lines = {.closed = true};
        return !too_much;
    });
    changed_.notify();
    if (too_much) give_up_();
    return taken;
}

Task<std::optional<std::string>> Outgoing::next() {
    while (true) {
        std::optional<std::string> line;
        const bool closed = lines_.with([&](Lines& lines) {
            if (lines.waiting.empty()) return lines.closed;
            line = std::move(lines.waiting.front());
            lines.waiting.pop_front();
            lines.bytes -= line->size();
            return false;
        });
        if (line || closed) co_return line;
        co_await changed_.wait();
    }
}

void Outgoing::close() {
    lines_.with([](Lines& lines) { lines = {.closed = true}; });
    changed_.notify();
}

Guarded<Sessions>& sessions() {
    static Guarded<Sessions> sessions({}, "P2P 会话表锁异常");
    return sessions;
}

std::size_t live_session_count() {
    try {
        return sessions().with([](const Sessions& sessions) { return sessions.size(); });
    } catch (const Failure&) {
        return 0;
    }
}

LiveSession session_of(const std::string& peer) {
    return sessions().with([&](const Sessions& sessions) {
        const auto found = sessions.find(peer);
        if (found == sessions.end()) throw Failure("该设备的直连会话已断开");
        return found->second;
    });
}

void send_value_to_peer(const std::string& peer, const json::Value& value) {
    if (!session_of(peer).outgoing->push(korvel_p2p::proto::to_line(value))) {
        throw Failure("该设备的直连会话已断开");
    }
}

// ---- Events for pages

std::optional<std::string> failure_detail(std::string_view text) {
    const auto line = text::with_single_blanks(text);
    if (line.empty()) return std::nullopt;
    return std::string(text::first_characters(line, 300));
}

void emit_session(App& app, const std::string& peer, SessionEventKind kind,
                  std::optional<std::string> detail) {
    app.emit(session_event, {peer, kind, std::move(detail)});
}

void emit_session_end(App& app, std::atomic<bool>& reported, const std::string& peer,
                      SessionEventKind kind, std::optional<std::string> detail) {
    if (!reported.exchange(true)) emit_session(app, peer, kind, std::move(detail));
}

void emit_link_failure(App& app, std::optional<std::string> peer, telemetry::FailureStage stage) {
    app.emit(link_event, {.peer = std::move(peer),
                          .stage = LinkStage::failed,
                          .failure = stage,
                          .report = {{.failure = stage, .profile = current_profile()}}});
}

void emit_connection_count(App& app) {
    app.emit(count_event, {live_session_count()});
}

}  // namespace desktop_lib::commands::p2p
