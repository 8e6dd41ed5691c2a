/*
 * Keeps at most one transfer session in `LAN_TRANSFER` and controls its life. `open_session` ends
 * the previous session, collects this computer's local addresses, lets the caller fill the new
 * session, and then starts its server and its expiry timer. The session is stored only when all
 * this has succeeded, so the status and package queries never see a half-prepared one. Ending a
 * session means taking it out of the variable; its destructor then stops the server.
 */
#include "commands/transfer/codex_transfer/session.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>

#include "base/crypto.h"
#include "base/files.h"
#include "base/text.h"
#include "base/times.h"
#include "commands/transfer/codex_transfer/friendly.h"

namespace desktop_lib::commands::codex_transfer {

using namespace std::chrono_literals;

namespace {

constexpr auto lifetime = 10min;

// The current transfer session, if there is one. To end it, move it out of this variable, and
// destroy it only after releasing the lock, because the destructor can take two seconds.
Guarded<std::unique_ptr<LanTransferRuntime>> LAN_TRANSFER;
// Held during the whole of `open_session`. It is separate from the lock of `LAN_TRANSFER`, so that
// status queries needn't wait while packages are prepared.
std::mutex LAN_PREPARATION_LOCK;

// A clock set before 1970 counts as 0. Cast directly, a negative time would become a huge number,
// and each session would seem expired.
std::uint64_t now() {
    return static_cast<std::uint64_t>(std::max<std::int64_t>(times::now_ms(), 0));
}

// Stops the server after ten minutes. Running requests may finish; new ones are already refused.
Task<void> end_at_expiry(LanTransferRuntime& session) {
    co_await sleep_for(lifetime);
    while (session.state.running_requests > 0) co_await sleep_for(100ms);
    co_await blocking([&] { session.server->stop(0ms); });
    // A failed exchange loads the current phase into `phase`, so the loop checks again and keeps a
    // `completed` that was stored in the meantime.
    auto phase = session.state.phase.load();
    while (phase != TransferPhase::completed &&
           !session.state.phase.compare_exchange_weak(phase, TransferPhase::ended)) {
    }
}

// Needs a running server, because the endpoints contain its port. They keep the order of
// `addresses`, the most likely first.
std::string code_of(const LanTransferRuntime& session, Direction direction,
                    const std::string& account_id, const std::vector<std::string>& addresses) {
    json::Array endpoints;
    for (const auto& address : addresses) {
        endpoints.push_back(fmt::format("http://{}:{}", address, session.server->port()));
    }
    const auto& state = session.state;
    return json::write(json::Object{
        {"accountId", account_id},
        {"endpoints", std::move(endpoints)},
        {"expiresAt", state.expires_at},
        {"kind",
         direction == Direction::send ? "korvel-chat-transfer-send" : "korvel-chat-transfer-recv"},
        {"password", state.password},
        {"sessionId", state.session_id},
        {"token", state.token},
        {"version", 1},
    });
}

}  // namespace

std::vector<std::uint32_t> reachable(std::vector<std::uint32_t> addresses,
                                     const std::set<std::uint32_t>& with_router) {
    const auto is_private = [](std::uint32_t address) {
        return address >> 24 == 10 || address >> 20 == 0xAC1 || address >> 16 == 0xC0A8;
    };
    // Keep link-local addresses too: computers use them in networks without a router.
    const auto is_link_local = [](std::uint32_t address) { return address >> 16 == 0xA9FE; };
    std::erase_if(addresses, [&](auto it) { return !is_private(it) && !is_link_local(it); });
    std::ranges::sort(addresses, {}, [&](auto it) { return std::pair(!is_private(it), it); });
    const auto repeated = std::ranges::unique(addresses);
    addresses.erase(repeated.begin(), repeated.end());

    constexpr std::size_t most = 8;
    // Containers can have more networks than that. Leave out their addresses first.
    for (auto at = addresses.end(); addresses.size() > most && at != addresses.begin();) {
        // Goes backwards, so the least likely addresses go first. With ten addresses of which only
        // the last is in `with_router`, it keeps the tenth and erases the ninth and eighth.
        // `erase` returns the position after the gap, so the next `--at` reaches the element
        // before it.
        if (!with_router.contains(*--at)) at = addresses.erase(at);
    }
    // Still needed if more than eight addresses are in `with_router`, since the loop erases none
    // of those.
    addresses.resize(std::min(addresses.size(), most));
    return addresses;
}

namespace {

// Returns the names of the network interfaces through which this computer reaches other networks.
std::set<std::string> interfaces_to_other_networks() {
    std::set<std::string> names;
    try {
        const auto routes = files::read("/proc/net/route");
        for (const auto line : text::lines(routes)) {
            char interface[IF_NAMESIZE];
            unsigned destination = 0, router = 0;
            const auto found = std::sscanf(std::string(line).c_str(), "%15s %x %x", interface,
                                           &destination, &router);
            // A default route, which has no destination, may do without a router.
            if (found == 3 && (router != 0 || destination == 0)) names.emplace(interface);
        }
    } catch (const SystemFailure&) {
        // Continue: most computers have so few addresses that none has to be left out.
    }
    return names;
}

// Returns the addresses at which phones may reach this computer.
std::vector<std::string> local_ipv4_addresses() {
    ifaddrs* interfaces = nullptr;
    if (getifaddrs(&interfaces) != 0) return {};
    const auto to_routers = interfaces_to_other_networks();
    std::vector<std::uint32_t> addresses;
    std::set<std::uint32_t> with_router;
    for (const auto* interface = interfaces; interface; interface = interface->ifa_next) {
        const auto* address = interface->ifa_addr;
        // An interface without an address has a null `ifa_addr`.
        if (!address || address->sa_family != AF_INET) continue;
        addresses.push_back(ntohl(reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr));
        if (to_routers.contains(interface->ifa_name)) with_router.insert(addresses.back());
    }
    freeifaddrs(interfaces);

    std::vector<std::string> texts;
    for (const auto address : reachable(std::move(addresses), with_router)) {
        texts.push_back(fmt::format("{}.{}.{}.{}", address >> 24, address >> 16 & 255,
                                    address >> 8 & 255, address & 255));
    }
    return texts;
}

}  // namespace

LanTransferRuntime::LanTransferRuntime() {
    state.session_id = crypto::new_plain_uuid();
    state.token = crypto::new_token();
    state.password = crypto::new_token();
}

// The expiry task goes first, because it uses the server and the state. `server` is empty if
// preparation failed before it was started.
LanTransferRuntime::~LanTransferRuntime() {
    expiry = {};
    if (server) server->stop(2s);
}

LanTransferOffer open_session(Direction direction, const std::string& account_id,
                              const std::function<void(LanTransferRuntime&)>& fill) {
    const std::unique_lock preparation(LAN_PREPARATION_LOCK, std::try_to_lock);
    if (!preparation) throw Failure("已有聊天记录正在准备,请稍候。");
    // From here on the old session is gone, even if a later step fails.
    stop_lan_transfer();
    const auto addresses = local_ipv4_addresses();
    if (addresses.empty()) {
        throw Failure("未检测到可用的局域网连接,请确认电脑已连接 Wi-Fi 或有线网络。");
    }

    auto session =
        friendly("lan_staging",
                 direction == Direction::send ? "暂时无法准备聊天传输。" : "暂时无法准备聊天接收。",
                 [] { return std::make_unique<LanTransferRuntime>(); });
    // Runs before the expiry time is set, so slow preparation doesn't shorten the ten minutes, and
    // before the server starts, so no request sees an incomplete package list.
    fill(*session);

    auto& state = session->state;
    state.expires_at = now() + std::chrono::milliseconds(lifetime).count();
    friendly("lan_bind", "暂时无法启动局域网传输,请稍后重试。", [&] {
        const http::ServerOptions options{
            .thread_name = "chat-transfer-lan",
            .address = "0.0.0.0",
            .workers = 1,
            .most_connections = 64,
        };
        session->server.emplace(options, lan_routes(state));
    });
    // The task keeps a reference to the session. It stays valid below, because moving the
    // `unique_ptr` doesn't move the object.
    session->expiry = Runtime::shared().start(end_at_expiry(*session));

    LanTransferOffer offer{state.session_id, code_of(*session, direction, account_id, addresses),
                           state.expires_at, state.packages.size()};
    for (const auto& package : state.packages) offer.total_bytes += package.bytes;
    // `current` is empty here, since `preparation` keeps out other calls that could fill it. So no
    // old session is destroyed under the lock.
    LAN_TRANSFER.with([&](auto& current) { current = std::move(session); });
    return offer;
}

bool stop_lan_transfer(const std::optional<std::string>& session_id) {
    // An id that isn't the current one ends nothing, so a page with an old id can't stop a newer
    // session. `ended` is destroyed on return, after the lock is released.
    const auto ended = LAN_TRANSFER.with([&](auto& current) {
        const bool is_meant = current && (!session_id || current->state.session_id == *session_id);
        return is_meant ? std::exchange(current, nullptr) : nullptr;
    });
    return ended != nullptr;
}

TransferStatus codex_chat_transfer_status(const std::string& session_id) {
    return LAN_TRANSFER.with([&](const auto& current) -> TransferStatus {
        if (!current || current->state.session_id != session_id) return {};
        auto& state = current->state;
        // Checks the clock too, because the expiry task may still be waiting for running requests.
        // An unknown session gets the default status, which is also `ended`.
        const auto phase = now() < state.expires_at ? state.phase.load() : TransferPhase::ended;
        const auto completed = state.completed.with([](const auto& ids) { return ids.size(); });
        return {phase, completed, state.packages.size(), state.expires_at};
    });
}

StoredPackage received_package_of(const std::string& upload_id) {
    return LAN_TRANSFER.with([&](const auto& current) -> StoredPackage {
        if (!current) throw Failure("接收会话已经结束,请在电脑上重新生成二维码。");
        if (!current->state.inbox) throw Failure("当前不是接收会话。");
        return current->state.inbox->received.with([&](const auto& received) -> StoredPackage {
            const auto package =
                std::ranges::find(received, text::trim(upload_id), &ReceivedPackage::id);
            if (package == received.end()) {
                throw Failure("这条聊天记录尚未接收完成。");
            }
            // Returns copies, so the result doesn't depend on the two locks held here.
            return {package->file, current->state.password};
        });
    });
}

}  // namespace desktop_lib::commands::codex_transfer
