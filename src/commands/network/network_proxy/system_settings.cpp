#include "commands/network/network_proxy/system_settings.h"

#include <gio/gio.h>

#include "base/guarded.h"
#include "base/text.h"
#include "base/times.h"
#include "base/url.h"
#include "shell/gobject.h"

namespace desktop_lib::commands::network_proxy {

using namespace std::chrono_literals;

namespace {

constexpr auto schema_name = "org.gnome.system.proxy";

using Settings = shell::Reference<GSettings>;

std::string text_of(GSettings* settings, const char* key) {
    return shell::GText(g_settings_get_string(settings, key)).get();
}

std::vector<std::string> texts_of(GSettings* settings, const char* key) {
    const shell::GTexts texts(g_settings_get_strv(settings, key));
    std::vector<std::string> result;
    for (auto** text = texts.get(); *text; ++text) result.emplace_back(*text);
    return result;
}

struct Place {
    std::string host;  // Empty if there is no such proxy.
    int port = 0;

    std::string address(std::string_view scheme, std::string_view user = "") const {
        return host.empty() ? "" : fmt::format("{}://{}{}:{}", scheme, user, host, port);
    }
    bool operator==(const Place&) const = default;
};

Place place_in(GSettings* settings, const char* child) {
    const Settings part(g_settings_get_child(settings, child));
    return {text_of(part.get(), "host"), g_settings_get_int(part.get(), "port")};
}

// Returns "name:password@", or nothing if the proxy needs no password.
std::string user_of_http_proxy(GSettings* settings) {
    const Settings part(g_settings_get_child(settings, "http"));
    if (!g_settings_get_boolean(part.get(), "use-authentication")) return {};
    const auto encoded = [&](const char* key) {
        const shell::GText text(
            g_uri_escape_string(text_of(part.get(), key).c_str(), nullptr, false));
        return std::string(text.get());
    };
    return fmt::format("{}:{}@", encoded("authentication-user"),
                       encoded("authentication-password"));
}

void read_fixed_proxies(GSettings* settings, SystemSettings& result) {
    const auto http = place_in(settings, "http"), socks = place_in(settings, "socks");
    auto https = place_in(settings, "https");
    // If only the HTTP proxy is set, it serves all requests.
    if (https.host.empty() && socks.host.empty()) https = http;

    // The settings contain only one user and password. They belong to the HTTP proxy.
    const auto user = user_of_http_proxy(settings);
    result.http = http.address("http", user);
    result.https = https.address("http", https == http ? user : "");
    result.socks = socks.address("socks5h");
}

// Reads the settings of KDE Plasma. GLib finds them only with an add-on that few systems have.
void read_plasma_proxies(SystemSettings& result) {
    const shell::Reference<GKeyFile, g_key_file_unref> file(g_key_file_new());
    const auto path = std::filesystem::path(g_get_user_config_dir()) / "kioslaverc";
    if (!g_key_file_load_from_file(file.get(), path.c_str(), G_KEY_FILE_NONE, nullptr)) return;
    const auto value = [&](const char* key) {
        const shell::GText text(g_key_file_get_string(file.get(), "Proxy Settings", key, nullptr));
        return std::string(text ? text.get() : "");
    };
    // Turns Plasma's "http://host 3128" into "http://host:3128", with the given scheme.
    const auto address = [&](const char* key, std::string_view scheme) {
        auto text = value(key);
        if (const auto start = text.find("://"); start != text.npos) text.erase(0, start + 3);
        if (text.empty()) return text;
        std::ranges::replace(text, ' ', ':');
        return fmt::format("{}://{}", scheme, text);
    };

    const auto type = value("ProxyType");
    if (type == "1") {
        result.http = address("httpProxy", "http");
        result.https = address("httpsProxy", "http");
        result.socks = address("socksProxy", "socks5h");
        if (result.https.empty() && result.socks.empty()) result.https = result.http;
        result.exceptions = hosts_in(value("NoProxyFor"));
    } else if (type == "2") {
        result.pac_url = value("Proxy Config Script");
    }
}

bool is_plasma() {
    const auto* desktop = std::getenv("XDG_CURRENT_DESKTOP");
    return desktop && std::string_view(desktop) == "KDE";
}

SystemSettings read_settings() {
    // Look for the schema first: if it isn't installed, `g_settings_new` ends the process.
    auto* installed = g_settings_schema_source_get_default();
    const shell::Reference<GSettingsSchema, g_settings_schema_unref> schema(
        installed ? g_settings_schema_source_lookup(installed, schema_name, true) : nullptr);
    if (!schema) return {};

    const Settings settings(g_settings_new(schema_name));
    SystemSettings result{.known = true};
    const auto mode = text_of(settings.get(), "mode");
    if (mode == "auto") {
        result.pac_url = text_of(settings.get(), "autoconfig-url");
    } else if (mode == "manual") {
        read_fixed_proxies(settings.get(), result);
        result.exceptions = texts_of(settings.get(), "ignore-hosts");
    } else if (is_plasma()) {
        read_plasma_proxies(result);
    }
    return result;
}

}  // namespace

SystemSettings system_settings() {
    struct Read {
        SystemSettings settings;
        times::Steady at;
    };
    static Guarded<std::optional<Read>> last;
    return last.with([](std::optional<Read>& last) {
        // Read the settings at most once a second, because every request needs them.
        const auto now = times::steady_now();
        if (!last || now - last->at > 1s) last = {read_settings(), now};
        return last->settings;
    });
}

std::vector<std::string> hosts_in(std::string_view list) {
    std::vector<std::string> hosts;
    for (const auto part : text::split(list, ",")) {
        if (const auto host = text::trim(part); !host.empty()) hosts.emplace_back(host);
    }
    return hosts;
}

bool is_excepted(const std::string& url, const std::vector<std::string>& exceptions) {
    const auto address = Url::parse(url);
    if (exceptions.empty() || !address || !address->is_http()) return false;
    std::vector<char*> hosts;
    for (const auto& host : exceptions) hosts.push_back(const_cast<char*>(host.c_str()));
    hosts.push_back(nullptr);

    const shell::Reference<GProxyResolver> resolver(
        g_simple_proxy_resolver_new("http://proxy", hosts.data()));
    const shell::GTexts proxies(
        g_proxy_resolver_lookup(resolver.get(), address->origin().c_str(), nullptr, nullptr));
    return proxies && *proxies && std::string_view(*proxies.get()) == "direct://";
}

SystemProxyInfo system_proxy_info() {
    const auto settings = read_settings();
    const bool fixed = !settings.http.empty() || !settings.https.empty() || !settings.socks.empty();
    SystemProxyInfo info{.probed = settings.known, .fixed = fixed};
    if (settings.pac_url.empty()) return info;
    const auto address = Url::parse(settings.pac_url);
    info.pac = true;
    info.pac_url = settings.pac_url;
    info.ours = address && address->host == "127.0.0.1" && address->path == "/korvel-proxy.pac";
    return info;
}

}  // namespace desktop_lib::commands::network_proxy
