#include "commands/hub/mcp/relays.h"

#include "base/times.h"

namespace desktop_lib::hub_mcp {

namespace {

constexpr std::int64_t probe_pause_ms = 60'000;

constexpr auto unreachable_text = "团队查询服务暂时无法访问，请稍后重试。";
constexpr auto no_notice_text = "查询完成通知暂时无法订阅，请稍后主动查询结果。";
constexpr auto uncertain_text =
    "团队查询请求结果尚不确定，请先等待完成通知；如未收到通知，再重新发起。";

// Returns whether the hub certainly hasn't received the request, because no connection was made.
// After a timeout, this is never certain.
bool never_arrived(const http::RequestError& error) {
    return error.connecting && !error.timed_out;
}

// Returns the response, or nothing if there was none.
std::optional<http::Response> try_to_send(const Request& request, Relays::Relay relay,
                                          const Relays::Sender& sender) {
    try {
        return sender.send(request, relay);
    } catch (const http::RequestError&) {
        return std::nullopt;
    }
}

}  // namespace

http::Response Relays::send(const Request& request, const Sender& sender) {
    if (request.method == Method::post) return post(request, sender);
    if (request.method == Method::get) {
        if (auto response = try_primary_again(request, sender)) return *response;
    }

    const auto relay = in_use();
    if (auto response = try_to_send(request, relay, sender)) return *response;
    if (relay == Relay::primary) {
        if (auto response = try_to_send(request, Relay::backup, sender)) {
            switch_to_backup(sender, request.method == Method::get ? "primary_get_failed"
                                                                   : "primary_put_failed");
            return *response;
        }
    }
    throw Failure(request.method == Method::get ? unreachable_text : no_notice_text);
}

std::optional<http::Response> Relays::try_primary_again(const Request& request,
                                                        const Sender& sender) {
    if (!using_backup_) return std::nullopt;
    const auto now = times::now_ms();
    auto last = last_primary_probe_ms_.load();
    if (last != 0 && now - last < probe_pause_ms) return std::nullopt;
    // Only one of several simultaneous requests tries the first relay.
    if (!last_primary_probe_ms_.compare_exchange_strong(last, now)) return std::nullopt;

    auto response = try_to_send(request, Relay::primary, sender);
    if (response && using_backup_.exchange(false)) {
        sender.report(Relay::primary, "hub_member_relay_primary_recovered");
    }
    return response;
}

http::Response Relays::post(const Request& request, const Sender& sender) {
    const auto relay = in_use();
    try {
        return sender.send(request, relay);
    } catch (const http::RequestError& error) {
        if (relay == Relay::backup) throw Failure(unreachable_text);
        if (!never_arrived(error)) {
            // Test the other relay with a harmless request, since the question must not be sent
            // twice.
            if (try_to_send({.path = "hub/directory"}, Relay::backup, sender)) {
                switch_to_backup(sender, "primary_post_ambiguous");
            }
            throw Failure(uncertain_text);
        }
    }
    const auto response = try_to_send(request, Relay::backup, sender);
    if (!response) throw Failure(unreachable_text);
    switch_to_backup(sender, "primary_connect_failed");
    return *response;
}

void Relays::switch_to_backup(const Sender& sender, std::string_view reason) {
    const bool was_in_use = using_backup_.exchange(true);
    last_primary_probe_ms_ = times::now_ms();
    if (!was_in_use)
        sender.report(Relay::backup, fmt::format("hub_member_relay_backup:{}", reason));
}

}  // namespace desktop_lib::hub_mcp
