#include "commands/proxy/codex_http_proxy/relay_probe.h"

#include "base/text.h"
#include "commands/proxy/codex_http_proxy/forwarding.h"
#include "commands/proxy/codex_http_proxy/server.h"

namespace desktop_lib::commands::codex_http_proxy {

using namespace std::chrono_literals;

namespace {

constexpr std::string_view usual_model = "gpt-5.6-sol";
constexpr std::size_t longest_detail = 600;
constexpr std::size_t most_read = 64 << 20;

http::Request small_request(const CodexProxyStatus& proxy, std::string_view model) {
    model = text::trim(model);
    const json::Object body{{"input", "ping"},
                            {"max_output_tokens", 16},
                            {"model", model.empty() ? usual_model : model},
                            {"stream", false}};
    return {.method = "POST",
            .url = fmt::format("http://127.0.0.1:{}/v1/responses", *proxy.port),
            .headers = {{"authorization", "Bearer " + *proxy.local_token},
                        {"content-type", "application/json"},
                        // Without this header, the desktop pet would show the request as a task.
                        {"x-codex-turn-metadata", R"({"request_kind":"prewarm"})"}},
            .body = http::body_of(json::write(body)),
            .connect_timeout = 5s,
            .timeout = 60s};
}

std::optional<std::string> header(const http::Stream& response, std::string_view name) {
    return visible_header(response.headers, name).transform([](auto value) {
        return std::string(value);
    });
}

Task<std::string> read_text(http::Stream& response) {
    try {
        co_return text::to_valid_utf8(co_await http::read_whole(response, most_read));
    } catch (const http::RequestError&) {
        co_return "";
    }
}

}  // namespace

Task<ProxyProbeResult> probe_relay_via_proxy(std::string model) {
    const auto proxy = codex_proxy_status();
    if (!proxy.running) co_return {};

    ProxyProbeResult result{.proxy_running = true};
    std::unique_ptr<http::Stream> response;
    try {
        response = co_await http::Client().open(small_request(proxy, model));
    } catch (const http::RequestError& error) {
        result.local_unreachable = true;
        result.detail = err_chain(error);
        co_return result;
    }
    result.status = response->status;
    result.failure = header(*response, "x-korvel-proxy-failure");
    result.gate = header(*response, "x-korvel-gate");
    result.request_id = header(*response, "x-request-id");
    if (response->status >= 200 && response->status < 300) co_return result;

    result.raw_error = last_failure_cause();
    const auto body = co_await read_text(*response);
    if (const auto json = json::try_parse(body)) {
        if (const auto* type = (*json)["error"]["type"].string()) result.error_type = *type;
    }
    result.detail = text::first_characters(body, longest_detail);
    co_return result;
}

}  // namespace desktop_lib::commands::codex_http_proxy
