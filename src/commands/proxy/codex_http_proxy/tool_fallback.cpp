#include "commands/proxy/codex_http_proxy/tool_fallback.h"

#include "commands/proxy/codex_http_proxy/paths.h"
#include "commands/proxy/codex_http_proxy/peeking.h"
#include "commands/proxy/codex_http_proxy/shared.h"

namespace desktop_lib::commands::codex_http_proxy::tool_fallback {

namespace {

bool rejected_status(int status) {
    constexpr int statuses[] = {401, 402, 404, 405, 429, 500, 501, 502, 503, 504};
    return std::ranges::find(statuses, status) != std::end(statuses);
}

bool names(const json::Value& error, std::initializer_list<std::string_view> codes) {
    return std::ranges::any_of(std::array{"code", "type"}, [&](auto key) {
        const auto* code = error[key].string();
        return code && std::ranges::find(codes, *code) != codes.end();
    });
}

bool is_content_refusal(const json::Value& error) {
    return names(error, {"cyber_policy", "invalid_prompt", "safety_violation", "moderation_blocked",
                         "content_policy_blocked", "content_policy_violation"});
}

bool is_unsupported(const json::Value& error) {
    return names(error, {"model_not_found", "not_implemented", "unsupported_model",
                         "unsupported_feature", "unsupported_endpoint"});
}

}  // namespace

bool eligible(ProxyShared& proxy, const IncomingRequest& request, bool to_relay_service) {
    return to_relay_service && !request.fallback_retry && request.exchange.method() == "POST" &&
           is_tool_path(request.path) &&
           proxy.upstream.with([](auto& upstream) { return !!upstream; });
}

Task<std::optional<std::string>> inspect_rejection(std::unique_ptr<http::Stream>& response) {
    const auto status = response->status;
    // The service may have done the work in spite of the error, so don't send the request again.
    const bool outcome_unknown = response->headers.get("x-korvel-provider-outcome") == "unknown";
    if (outcome_unknown || (status != 400 && !rejected_status(status))) co_return std::nullopt;

    if (const auto body = co_await peek(response)) {
        const auto error = json::try_parse(*body).value_or(nullptr)["error"];
        if (!is_content_refusal(error)) {
            if (status != 400) co_return fmt::format("tool_fallback_http_{}", status);
            if (is_unsupported(error)) co_return "tool_fallback_unsupported";
        }
    }
    co_return std::nullopt;
}

}  // namespace desktop_lib::commands::codex_http_proxy::tool_fallback
