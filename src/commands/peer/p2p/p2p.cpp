#include "commands/peer/p2p/p2p.h"

#include "base/log.h"
#include "base/times.h"
#include "commands/peer/p2p/connections.h"
#include "commands/peer/p2p/uploads.h"

namespace desktop_lib::commands::p2p {

namespace auth = korvel_p2p::auth;
namespace quic = korvel_p2p::quic;
using korvel_p2p::identity::Identity;

namespace {

// How long the list of authorized phones is valid. The page has to send a new list in time.
constexpr std::int64_t grants_last_ms = 24 * 60 * 60 * 1000;

// Returns the age of the list of authorized phones, or nothing if the page still has to send one.
std::optional<std::int64_t> grants_age_ms(const P2pState& state) {
    if (!state.last_grant_sync_ms) return std::nullopt;
    return std::max<std::int64_t>(times::now_ms() - *state.last_grant_sync_ms, 0);
}

bool is_fresh(std::optional<std::int64_t> age_ms) {
    return age_ms && *age_ms <= grants_last_ms;
}

// ---- Starting and stopping

struct P2pStartResult {
    std::string endpoint_id;
    AddrRecord addr;

    static constexpr auto fields = std::tuple{
        json::required("endpointId", &P2pStartResult::endpoint_id),
        json::required("addr", &P2pStartResult::addr),
    };
};

// Hold this lock while starting or stopping the node to which phones connect. If two nodes ran at
// once, they would have the same key and take connections from each other.
TaskMutex& switching() {
    static TaskMutex mutex;
    return mutex;
}

Identity load_identity(const App& app) {
    try {
        return Identity::load_or_create(app.folders().data / "p2p-identity.key");
    } catch (const Failure& error) {
        log_line("p2p: 读取本机身份失败: {}", error.message());
        throw Failure("无法读取本机直连身份，请重启应用后再试");
    }
}

// Loads the list of authorized phones. If it can't be read, no phone is authorized, and the file
// stays as it is.
auth::Authorizer load_grants(const App& app) {
    const auto path = app.folders().data / "p2p-grants.json";
    try {
        return auth::Authorizer::load(path);
    } catch (const Failure&) {
        return auth::Authorizer::bound_to(path);
    }
}

void clean_up_uploads(const App& app) {
    try {
        sweep_uploads(upload_dir(app));
    } catch (const Failure&) {
        // Ignore this failure: only pictures from phones need the folder.
    }
}

Task<P2pStartResult> start(App& app) {
    const auto held = co_await switching().lock();
    const auto identity = co_await blocking([&] { return load_identity(app); });
    if (const auto node = current_node()) {
        co_return P2pStartResult{node->endpoint_id(), node->addr()};
    }

    auto grants = co_await blocking([&] { return load_grants(app); });
    std::shared_ptr<P2pNode> node;
    try {
        node = co_await quic::on_thread(P2pNode::start(identity, std::move(grants)));
    } catch (const Failure& error) {
        log_line("p2p: 启动 endpoint 失败: {}", error.message());
        throw Failure("无法启动直连，请检查本机网络后再试");
    }
    state().with([&](P2pState& state) { state = {.node = node}; });
    co_await blocking([&] { clean_up_uploads(app); });
    app.background().start(serve_phones(app, node));
    co_return P2pStartResult{node->endpoint_id(), node->addr()};
}

Task<void> stop() {
    const auto held = co_await switching().lock();
    const auto node = state().with([](P2pState& state) { return std::exchange(state, {}).node; });
    if (node) co_await quic::on_thread(node->close());
}

// ---- Authorized phones

struct AuthorizedPhoneInput {
    std::string endpoint_id;
    std::optional<std::string> label;

    static constexpr auto fields = std::tuple{
        json::required("endpointId", &AuthorizedPhoneInput::endpoint_id),
        json::optional("label", &AuthorizedPhoneInput::label),
    };
};

std::size_t sync_grants(const std::vector<AuthorizedPhoneInput>& phones) {
    const auto node = current_node();
    if (!node) throw Failure("P2P 尚未启动");
    const auto now = times::now_ms();
    std::vector<korvel_p2p::node::Phone> granted;
    for (const auto& phone : phones) granted.push_back({phone.endpoint_id, phone.label});

    std::size_t count = 0;
    try {
        count = node->replace_grants(granted, std::max<std::int64_t>(now, 0));
    } catch (const Failure& error) {
        log_line("p2p: 写入授权表失败: {}", error.message());
        throw Failure("无法保存授权名单");
    }
    state().with([&](P2pState& state) {
        // If another node was started in the meantime, it may have loaded the previous list of
        // phones. Then don't store the time, so that the page has to send the list again.
        if (state.node == node) state.last_grant_sync_ms = now;
    });
    return count;
}

// Clears the list of authorized phones if it is too old to be trusted. Returns whether it was too
// old.
bool enforce_grant_freshness() {
    const auto before = state().copy();
    if (is_fresh(grants_age_ms(before))) return false;
    if (before.node) {
        try {
            before.node->clear_grants();
        } catch (const Failure& error) {
            log_line("p2p: 清空授权表失败: {}", error.message());
            throw Failure("无法清空授权名单");
        }
    }
    state().with([](P2pState& state) { state.last_grant_sync_ms.reset(); });
    return true;
}

// ---- Messages and status

void send_zelvo(const std::string& peer, const ZelvoEnvelope& message) {
    try {
        message.validate();
    } catch (const Failure&) {
        throw Failure("Zelvo 消息 envelope 非法");
    }
    send_value_to_peer(peer, json::encode(message));
}

std::vector<SessionLinkInfo> connected_phones() {
    std::vector<SessionLinkInfo> phones;
    try {
        sessions().with([&](const Sessions& sessions) {
            for (const auto& [peer, session] : sessions) {
                const auto link = P2pNode::link_snapshot(session.connection);
                phones.push_back({peer, session.device_label, session.app_version, session.protocol,
                                  session.connected_at_ms, link.path, link.rtt_ms, link.tx_bytes,
                                  link.rx_bytes, link.lost_packets, link.paths_open});
            }
        });
    } catch (const Failure&) {
        return {};
    }
    std::ranges::sort(phones, {}, [](const SessionLinkInfo& phone) {
        return std::tie(phone.connected_at_ms, phone.peer);
    });
    return phones;
}

}  // namespace

P2pStatus p2p_status() {
    const auto now = state().copy();
    const auto age = grants_age_ms(now);
    P2pStatus status{.connected_count = live_session_count(), .grants_usable = is_fresh(age)};
    if (age && *age < grants_last_ms) status.grants_stale_in_ms = grants_last_ms - *age;
    if (!now.node) return status;

    status.running = true;
    status.endpoint_id = now.node->endpoint_id();
    status.authorized_count = now.node->authorized_count();
    status.profile = now.node->profile();
    status.sessions = connected_phones();
    status.addr = now.node->addr();
    return status;
}

void add_commands(Commands& commands) {
    commands.in_background("p2p_start", start);
    commands.in_background("p2p_stop", stop);
    commands.in_order("p2p_status", p2p_status);
    commands.in_order("p2p_sync_grants", sync_grants, "phones");
    commands.in_order("p2p_enforce_grant_freshness", enforce_grant_freshness);
    commands.in_order("p2p_send_zelvo", send_zelvo, "peer", "msg");
    commands.event(message_event);
    commands.event(session_event);
    commands.event(count_event);
    commands.event(link_event);
    commands.event(peer_event);
}

}  // namespace desktop_lib::commands::p2p
