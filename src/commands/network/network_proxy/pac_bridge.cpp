#include "commands/network/network_proxy/pac_bridge.h"

#include "base/crypto.h"
#include "base/files.h"
#include "base/log.h"
#include "base/url.h"
#include "net/tunnel.h"

namespace desktop_lib::commands::network_proxy {

using namespace std::chrono_literals;

// ---- The script

namespace {

Task<std::string> read_source(std::string url) {
    constexpr std::size_t most = 1 << 20;
    const auto address = Url::parse(url);
    if (address && address->scheme == "file") {
        const auto path = percent_decoded(address->path);
        co_return co_await blocking([&] { return files::read(path, most); });
    }
    const auto follow = [](const Url&, const Url& to) {
        return to.is_http() ? std::optional(to.text()) : std::nullopt;
    };
    // Requests wait for the script and give up after 10 to 15 seconds, so don't wait long for it.
    const auto response =
        co_await http::Client().fetch({.url = url, .timeout = 5s, .follow = follow}, most);
    if (!response.ok()) {
        throw Failure(fmt::format("the proxy script's server says {}", response.status));
    }
    co_return response.body;
}

constexpr auto no_script = "what lies at the proxy script's address is no script";

}  // namespace

// Returns the proxy script, and reads it again if it is older than ten minutes. If that fails, for
// example because the user has left the office, the old script stays in use. If the address returns
// something other than a script, such as the login page of a guest network, tries again after a
// minute.
Task<std::shared_ptr<PacScript>> PacBridge::current_script() {
    const auto held = co_await mutex_.lock();
    const auto url = script_url_();
    if (url.empty()) throw Failure("there is no proxy script any more");
    if (loaded_.url == url && times::steady_now() < loaded_.good_until) {
        if (!loaded_.script) throw Failure(no_script);
        co_return loaded_.script;
    }
    const bool known = loaded_.script && loaded_.url == url;
    try {
        const auto source = co_await read_source(url);
        if (!known) loaded_ = {url, nullptr, times::steady_now() + 1min};
        auto script = co_await blocking([&] { return std::make_shared<PacScript>(source); });
        loaded_ = {url, std::move(script), times::steady_now() + 10min};
    } catch (const Failure& failure) {
        if (!known) throw;
        log_line("[system-pac-proxy] going on with the old script: {}", failure.message());
        loaded_.good_until = times::steady_now() + 1min;
    }
    co_return loaded_.script;
}

Task<std::vector<http::ProxyChoice>> PacBridge::proxies_for(std::string url) {
    const auto address = Url::parse(url);
    if (!address || !address->host) throw Failure("not an address");
    const auto script = co_await current_script();
    co_return co_await blocking(
        [&] { return script->proxies_for(address->text(), *address->host); });
}

void PacBridge::sort(std::vector<http::ProxyChoice>& proxies) {
    unresponsive_.with([&](auto& unresponsive) {
        const auto now = times::steady_now();
        std::erase_if(unresponsive, [&](const auto& entry) { return now - entry.second > 5min; });
        std::vector<http::ProxyChoice> first, last;
        for (auto& proxy : proxies) {
            (unresponsive.contains(proxy.url) ? last : first).push_back(std::move(proxy));
        }
        std::ranges::move(last, std::back_inserter(first));
        proxies = std::move(first);
    });
}

// ---- The proxy

namespace {

// Returns whether a header concerns only the connection to the client, and is not forwarded.
bool belongs_to_connection(const std::string& name) {
    constexpr std::string_view names[] = {
        "connection", "keep-alive",        "proxy-connection", "proxy-authorization",
        "te",         "transfer-encoding", "upgrade",          "content-length",
        "host",
    };
    return std::ranges::any_of(names, [&](auto other) { return http::same_name(name, other); });
}

http::Headers passed_on(const http::Headers& headers) {
    http::Headers result;
    for (const auto& [name, value] : headers) {
        if (!belongs_to_connection(name)) result.add(name, value);
    }
    return result;
}

Task<void> pass_on(http::Exchange& exchange, http::Stream& stream) {
    co_await exchange.begin_response(stream.status, passed_on(stream.headers));
    try {
        while (const auto piece = co_await stream.read()) co_await exchange.write(*piece);
    } catch (const http::RequestError&) {
        co_return exchange.cut();
    }
    co_await exchange.finish();
}

Task<bool> try_request(http::Exchange& exchange, http::Body body, http::ProxyChoice proxy,
                       std::chrono::milliseconds connect_timeout) {
    const http::Client client(
        {.proxy_for = [proxy](const auto&) { return proxy; }, .connect_timeout = connect_timeout});
    std::unique_ptr<http::Stream> stream;
    try {
        stream = co_await client.open({.method = exchange.method(),
                                       .url = exchange.target(),
                                       .headers = passed_on(exchange.headers()),
                                       .body = std::move(body)});
    } catch (const http::RequestError& error) {
        // Try another proxy only if no connection was made. Otherwise, the request could be sent
        // twice.
        if (!error.connecting) throw;
        co_return false;
    }
    co_await pass_on(exchange, *stream);
    co_return true;
}

}  // namespace

Task<bool> PacBridge::serve_by_script(http::Exchange& exchange) {
    const bool tunnel = exchange.method() == "CONNECT";
    auto proxies = co_await proxies_for(tunnel ? fmt::format("https://{}/", exchange.target())
                                               : exchange.target());
    sort(proxies);
    http::Body body;
    if (!tunnel) {
        body = (co_await exchange.read_body(256 << 20)).data;
        if (!body) throw Failure("the request's body is incomplete or too large");
    }
    for (const auto& proxy : proxies) {
        // Clients wait 10 to 15 seconds, so a proxy that doesn't respond must leave time for the
        // next.
        const auto limit = &proxy == &proxies.back() ? 15s : 4s;
        const auto start = times::steady_now();
        const bool done = tunnel ? co_await http::carry_tunnel(exchange, proxy, limit)
                                 : co_await try_request(exchange, body, proxy, limit);
        if (done) co_return true;
        const auto end = times::steady_now();
        if (end - start >= limit)
            unresponsive_.with([&](auto& unresponsive) { unresponsive[proxy.url] = end; });
    }
    co_return false;
}

Task<void> PacBridge::serve(http::Exchange& exchange) {
    if (!crypto::same_secret(exchange.headers().get("proxy-authorization"),
                             "Basic " + crypto::to_base64(user_))) {
        co_return co_await exchange.respond(407, {{"proxy-authenticate", "Basic"}});
    }
    try {
        if (co_await serve_by_script(exchange)) co_return;
    } catch (const Failure& failure) {
        log_line("[system-pac-proxy] {}", failure.message());
    }
    co_await exchange.respond(502);
}

PacBridge::PacBridge(std::function<std::string()> script_url)
    : script_url_(std::move(script_url)),
      user_("korvel:" + crypto::new_token()),
      server_({.thread_name = "system-pac-proxy"},
              [this](http::Exchange& exchange) { return serve(exchange); }) {}

std::string PacBridge::address() const {
    return fmt::format("http://{}@127.0.0.1:{}", user_, server_.port());
}

}  // namespace desktop_lib::commands::network_proxy
