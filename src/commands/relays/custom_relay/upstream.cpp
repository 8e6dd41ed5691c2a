#include "commands/relays/custom_relay/upstream.h"

#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/toml/document.h"
#include "base/url.h"
#include "commands/codex/home.h"
#include "commands/network/network_proxy/network_proxy.h"

namespace desktop_lib::commands::custom_relay {

namespace {

// Returns how many bytes the key takes at the start of `body`, where it may be escaped as in JSON.
// Returns 0 if `body` doesn't start with the key.
std::size_t length_of_key(std::string_view body, std::string_view key) {
    auto rest = body;
    for (const char letter : key) {
        const bool escaped = rest.starts_with('\\');
        if (escaped && text::lower_ascii(rest.substr(1, 5)) == fmt::format("u{:04x}", letter)) {
            rest.remove_prefix(6);
        } else if (escaped && rest.substr(1).starts_with(letter)) {
            rest.remove_prefix(2);
        } else if (rest.starts_with(letter)) {
            rest.remove_prefix(1);
        } else {
            return 0;
        }
    }
    return body.size() - rest.size();
}

}  // namespace

std::string without_key(std::string_view body, const CustomRelayService& service) {
    const std::string_view key = service.api_key;
    constexpr std::size_t shortest_secret = 8;
    if (key.size() < shortest_secret) return std::string(body);
    const std::string starts{key.front(), '\\'};
    std::string clean;
    std::size_t copied = 0;
    for (std::size_t at = 0; (at = body.find_first_of(starts, at)) != body.npos;) {
        const auto length = length_of_key(body.substr(at), key);
        if (length == 0) {
            ++at;
            continue;
        }
        clean.append(body, copied, at - copied).append("***");
        copied = at += length;
    }
    return clean.append(body, copied);
}

std::string endpoint_url(std::string_view base, std::string_view path) {
    base = base.substr(0, base.find_last_not_of('/') + 1);
    return fmt::format("{}{}{}", base, base.ends_with("/v1") ? "" : "/v1", path);
}

Task<std::unique_ptr<http::Stream>> send(const CustomRelayService& service, http::Request request,
                                         std::chrono::seconds limit) {
    static const http::Client client(network_proxy::builder());
    // Our own parser checked the address when it was saved, but the HTTP library may read an
    // unusual address differently. So send what our parser reads, or the key could go to another
    // host.
    if (const auto url = Url::parse(request.url)) request.url = url->text();
    request.headers.add("authorization", "Bearer " + service.api_key);
    request.connect_timeout = std::chrono::seconds(10);
    request.timeout = limit;
    try {
        co_return co_await client.open(std::move(request));
    } catch (const http::RequestError& error) {
        if (!error.not_begun) throw;
        log_line("custom relay test client build failed: {}", error.message());
        throw Failure("无法发起测试请求，请稍后重试");
    }
}

Task<std::string> read_text(http::Stream& response, std::size_t most) {
    try {
        co_return text::to_valid_utf8(co_await http::read_whole(response, most));
    } catch (const http::RequestError&) {
        co_return "";
    }
}

std::string codex_config_model() {
    try {
        const auto text = files::read(codex::codex_dir() / "config.toml");
        const auto model = toml::parse(text).root()["model"].string();
        if (model && !model->empty()) return *model;
    } catch (const Failure&) {
        // Use the default below, because Codex may not be set up yet.
    }
    return "gpt-5.2";
}

}  // namespace desktop_lib::commands::custom_relay
