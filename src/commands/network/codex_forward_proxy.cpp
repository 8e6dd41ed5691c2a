#include "commands/network/codex_forward_proxy.h"

#include "base/guarded.h"
#include "base/log.h"
#include "base/text.h"
#include "base/url.h"
#include "commands/network/system_proxy.h"
#include "net/tunnel.h"

namespace desktop_lib::commands::codex_forward_proxy {

using namespace std::chrono_literals;

namespace {

constexpr std::uint16_t usual_port = 43128;
constexpr std::array tunnel_domains = {"chatgpt.com", "openai.com"};

// Returns whether connections to this host go through one of Korvel's servers on the Internet.
bool is_tunnel_host(std::string_view host) {
    const auto name = text::lower_ascii(host);
    return std::ranges::any_of(tunnel_domains, [&](const std::string domain) {
        return name == domain || name.ends_with("." + domain);
    });
}

std::string script(std::uint16_t port) {
    std::string hosts;
    for (const auto* domain : tunnel_domains) {
        hosts += fmt::format(R"({}host === "{}" || dnsDomainIs(host, ".{}"))",
                             hosts.empty() ? "" : " || ", domain, domain);
    }
    return fmt::format(
        "function FindProxyForURL(url, host) {{\n"
        "  return {} ? \"PROXY 127.0.0.1:{}\" : \"DIRECT\";\n}}\n",
        hosts, port);
}

class ForwardProxy {
 public:
    ForwardProxy(TunnelConfig config, std::uint16_t port)
        : config_(std::move(config)),
          server_({.thread_name = "codex-forward-proxy", .port = port},
                  [this](http::Exchange& exchange) { return serve(exchange); }) {}

    std::uint16_t port() const { return server_.port(); }
    void stop() { server_.stop(300ms); }

    std::atomic<std::uint64_t> tunnels = 0;

 private:
    Task<void> serve(http::Exchange& exchange) {
        if (exchange.method() == "CONNECT") co_return co_await connect(exchange);
        if (exchange.method() != "GET" || exchange.path() != "/korvel-proxy.pac") {
            co_return co_await exchange.respond(404);
        }
        co_await exchange.respond(200, {{"content-type", "application/x-ns-proxy-autoconfig"}},
                                  script(port()));
    }

    Task<void> connect(http::Exchange& exchange) {
        const std::string target = exchange.target();
        const auto colon = target.rfind(':');
        const auto host = target.substr(0, colon);
        if (colon == target.npos || target.substr(colon) != ":443" || !is_tunnel_host(host)) {
            co_return co_await exchange.respond(403);
        }
        std::unique_ptr<http::WebSocket> server;
        try {
            server = co_await open_tunnel(host);
        } catch (const Failure& failure) {
            log_line("[forward-proxy] {}: {}", host, failure.message());
        }
        if (!server) co_return co_await exchange.respond(502);
        ++tunnels;
        co_await http::carry_tunnel(exchange, *server);
    }

    // Connects to the host through one of Korvel's servers. Returns null if that server doesn't
    // answer in time.
    Task<std::unique_ptr<http::WebSocket>> open_tunnel(std::string host) {
        auto tunnel = co_await within(
            15s,
            http::connect_websocket(fmt::format("{}/tunnel?{}", config_.ws_base,
                                                form_encoded({{"host", host}, {"port", "443"}})),
                                    {{"authorization", "Bearer " + config_.auth_token},
                                     {"x-korvel-device-id", config_.device_id}},
                                    1 << 20));
        co_return tunnel ? std::move(*tunnel) : nullptr;
    }

    const TunnelConfig config_;
    http::Server server_;
};

Guarded<std::unique_ptr<ForwardProxy>>& running() {
    static Guarded<std::unique_ptr<ForwardProxy>> running;
    return running;
}

std::unique_ptr<ForwardProxy> start(const TunnelConfig& config, std::uint16_t port) {
    for (int attempt = 0; attempt < 3; ++attempt) {
        try {
            return std::make_unique<ForwardProxy>(config, port);
        } catch (const Failure&) {
            std::this_thread::sleep_for(300ms);
        }
    }
    return std::make_unique<ForwardProxy>(config, 0);
}

}  // namespace

std::uint16_t start_forward_proxy(const TunnelConfig& config, std::optional<std::uint16_t> port) {
    return running().with([&](std::unique_ptr<ForwardProxy>& proxy) {
        if (proxy) proxy->stop();
        proxy.reset();
        proxy = start(config, port.value_or(usual_port));
        return proxy->port();
    });
}

bool stop_forward_proxy() {
    // Restore the desktop's proxy setting first: otherwise, applications would send requests to a
    // proxy that has stopped.
    const auto problem = system_proxy::release();
    running().with([](std::unique_ptr<ForwardProxy>& proxy) {
        if (proxy) proxy->stop();
        proxy.reset();
    });
    return !problem;
}

std::uint64_t tunnel_count() {
    return running().with([](const std::unique_ptr<ForwardProxy>& proxy) -> std::uint64_t {
        return proxy ? proxy->tunnels.load() : 0;
    });
}

void on_exit(App&) {
    stop_forward_proxy();
}

}  // namespace desktop_lib::commands::codex_forward_proxy
