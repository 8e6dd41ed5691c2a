#include "commands/network/codex_forward_proxy.h"

#include <doctest/doctest.h>
#include <gio/gio.h>

#include "base/process.h"
#include "commands/network/network_proxy/system_settings.h"
#include "commands/network/system_proxy.h"
#include "net/http_server.h"
#include "net/websocket.h"
#include "shell/gobject.h"
#include "support/patience.h"
#include "support/raw_client.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace desktop_lib::commands;
using namespace std::chrono_literals;

TEST_CASE("the relay service's hosts are reached through its tunnel, others not at all") {
    std::string asked;
    http::Server service({.thread_name = "tunnel"}, [&](http::Exchange& exchange) -> Task<void> {
        asked = exchange.target() + " " + std::string(exchange.headers().get("authorization"));
        const auto socket = co_await http::accept_websocket(exchange, 1 << 20);
        while (const auto message = co_await socket->read()) {
            co_await socket->write("<" + message->data + ">", true);
        }
    });
    const auto port = codex_forward_proxy::start_forward_proxy(
        {fmt::format("ws://127.0.0.1:{}/remote-ws", service.port()), "token", "device"}, 0);

    RawClient client(port);
    client.send("CONNECT auth.openai.com:443 HTTP/1.1\r\nhost: auth.openai.com\r\n\r\n");
    CHECK(client.read_until("\r\n\r\n").starts_with("HTTP/1.1 200"));
    client.send("hello");
    CHECK(client.read_until(">") == "<hello>");
    CHECK(asked == "/remote-ws/tunnel?host=auth.openai.com&port=443 Bearer token");
    CHECK(codex_forward_proxy::tunnel_count() == 1);

    for (const auto* target :
         {"openai.com.evil.example:443", "openai.com:22", "notopenai.com:443"}) {
        RawClient stranger(port);
        stranger.send(fmt::format("CONNECT {} HTTP/1.1\r\nhost: x\r\n\r\n", target));
        CHECK(stranger.read_until("\r\n\r\n").starts_with("HTTP/1.1 403"));
    }
    if (geteuid() == 0) {
        // The proxy must refuse programs of other users. This program connects from another
        // address, but with the same port number as the client above, so the proxy can't tell the
        // two apart by their port numbers. Only root can start a program as another user.
        const auto script = fmt::format(
            "import socket\n"
            "s = socket.create_connection(('127.0.0.1', {}), 9, ('127.0.0.2', {}))\n"
            "s.sendall(b'CONNECT openai.com:443 HTTP/1.1\\r\\n\\r\\n')\n"
            "print(s.recv(12).decode(), end='')",
            port, client.own_port());
        const auto result = process::run(
            {"setpriv", {"--reuid=65534", "--clear-groups", "/usr/bin/python3", "-c", script}},
            patience);
        CHECK(result.output == "HTTP/1.1 403");
    }
    CHECK(codex_forward_proxy::stop_forward_proxy());
}

TEST_CASE(
    "the desktop's own proxy comes back, after a crash too, unless the user has chosen anew") {
    TestHome home;
    home.set("GSETTINGS_BACKEND", "memory");
    const auto journal = home / ".korvel/system-proxy-v2.json";
    const shell::Reference<GSettings> desktop(g_settings_new("org.gnome.system.proxy"));
    const auto set = [&](const char* mode, const char* url) {
        g_settings_set_string(desktop.get(), "autoconfig-url", url);
        g_settings_set_string(desktop.get(), "mode", mode);
    };
    const auto setting = [&] {
        const auto text = [&](const char* key) {
            return std::string(shell::GText(g_settings_get_string(desktop.get(), key)).get());
        };
        return text("mode") + " " + text("autoconfig-url");
    };
    constexpr auto ours = "http://127.0.0.1:1/korvel-proxy.pac", old = "http://old.example/x.pac";

    set("none", old);
    CHECK(system_proxy::lease(ours) == std::nullopt);
    CHECK(setting() == fmt::format("auto {}", ours));
    CHECK(network_proxy::system_proxy_info().ours);
    CHECK(system_proxy::lease(ours) == "busy");
    CHECK(system_proxy::release() == std::nullopt);
    CHECK(setting() == fmt::format("none {}", old));
    CHECK(!network_proxy::system_proxy_info().ours);  // Read anew: the user may try again at once.
    CHECK(!files::is_file(journal));

    set("auto", "http://company.example/proxy.pac");
    CHECK(system_proxy::lease(ours) == "foreign_proxy");

    // `mode` and `url` are the desktop's proxy setting after a crash of Korvel. `expected` is the
    // setting that Korvel's next start must leave.
    struct Case {
        const char *mode, *url;
        std::string expected;
    };
    const Case cases[] = {
        {"auto", ours, fmt::format("none {}", old)},
        {"auto", "http://new.example/", "auto http://new.example/"},
        {"none", ours, fmt::format("none {}", old)},
        {"manual", ours, fmt::format("manual {}", old)},
        {"none", old, fmt::format("none {}", old)},
    };
    for (const auto& [mode, url, expected] : cases) {
        home.write(
            ".korvel/system-proxy-v2.json",
            fmt::format(
                R"({{"pac_url":"{}","foreign_enabled":false,"foreign_mode":"none","foreign_url":"{}"}})",
                ours, old));
        set(mode, url);
        system_proxy::undo_leftover();
        CHECK(setting() == expected);
        CHECK(!files::is_file(journal));
    }
    home.write(".korvel/system-proxy-v2.json", "damaged");
    set("auto", ours);
    system_proxy::undo_leftover();
    CHECK(setting() == "none ");

    set("auto", ours);  // Left by an earlier run, without a journal.
    CHECK(system_proxy::lease(ours) == std::nullopt);
    CHECK(system_proxy::release() == std::nullopt);
    CHECK(setting() == "none ");
}
