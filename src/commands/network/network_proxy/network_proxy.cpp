#include "commands/network/network_proxy/network_proxy.h"

#include <cstdlib>

#include "base/codex_environment.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "base/url.h"
#include "bridge/cli_requests.h"
#include "commands/network/network_proxy/pac_bridge.h"
#include "commands/network/network_proxy/system_settings.h"
#include "commands/network/state_path.h"
#include "net/known_servers.h"

namespace desktop_lib::commands::network_proxy {

// ---- The preference

namespace {

constexpr auto unreadable_text = "无法读取网络连接设置";
constexpr auto unwritable_text = "无法保存网络连接设置";

enum class Mode { direct, system };
constexpr auto json_names(Mode) {
    return std::array{json::named("direct", Mode::direct), json::named("system", Mode::system)};
}

struct ProxyPreference {
    Mode mode = Mode::direct;

    static constexpr auto fields = std::tuple{json::required("mode", &ProxyPreference::mode)};
};

constexpr Event<ProxyPreference> proxy_changed{"network-proxy-changed"};

// Returns the path of the file with the user's preference. Take `preference_lock` before using the
// file.
std::filesystem::path path() {
    return network_route::state_path().replace_filename("network-proxy.json");
}

std::mutex& preference_lock() {
    static std::mutex lock;
    return lock;
}

// Returns the default if the file is missing.
ProxyPreference read_preference() {
    try {
        const auto text = files::read_if_exists(path(), 64 << 10);
        return text ? json::read<ProxyPreference>(*text) : ProxyPreference();
    } catch (const Failure&) {
        throw Failure(unreadable_text);
    }
}

void save_preference(const ProxyPreference& preference) {
    try {
        files::make_folders(path().parent_path());
        files::write_atomic(path(), json::to_text(preference));
    } catch (const Failure&) {
        throw Failure(unwritable_text);
    }
}

constexpr auto variable_names = std::array{"http_proxy", "HTTP_PROXY", "https_proxy", "HTTPS_PROXY",
                                           "all_proxy",  "ALL_PROXY",  "no_proxy",    "NO_PROXY"};

// Returns the path of the file with the application's proxy variables. They may contain passwords,
// so only the user can read the file. Without variables, it is deleted.
std::filesystem::path environment_path() {
    return path().replace_filename("network-environment.json");
}

void save_environment() {
    json::Object variables;
    for (const auto* name : variable_names) {
        if (const auto value = codex_environment::variable(name)) variables.add(name, *value);
    }
    if (variables.empty()) {
        files::remove_file(environment_path());
        return;
    }
    const auto text = json::write(variables);
    if (files::read_if_exists(environment_path()) == text) return;
    files::write_atomic(environment_path(), text);
}

}  // namespace

void load_environment() {
    try {
        const auto text = files::read_if_exists(environment_path());
        const auto variables = text ? json::try_parse(*text) : std::nullopt;
        for (const auto* name : variable_names) {
            const auto* value = variables ? (*variables)[name].string() : nullptr;
            if (value) setenv(name, value->c_str(), 0);
        }
    } catch (const Failure& failure) {
        log_line("[network-proxy] the application's environment is unknown: {}", failure.message());
    }
}

void on_start(App& app) {
    known_servers::keep_in(app.folders().data / "known-servers.json");
    try {
        const std::scoped_lock lock(preference_lock());
        if (!files::info(path())) save_preference(read_preference());
        save_environment();
    } catch (const Failure& failure) {
        log_line("[network-proxy] initialization failed: {}", failure.message());
    }
}

namespace {

ProxyPreference preference() {
    const std::scoped_lock lock(preference_lock());
    return read_preference();
}

ProxyPreference set_mode(App& app, Mode mode, const std::optional<std::string>& cli_request_id) {
    const ProxyPreference preference{mode};
    {
        const std::scoped_lock lock(preference_lock());
        cli_requests::with_request_write(cli_request_id, [&] { save_preference(preference); });
    }
    app.emit(proxy_changed, preference);
    return preference;
}

}  // namespace

// ---- The choice for an address

namespace {

// Returns the value of an environment variable such as HTTP_PROXY. If it isn't set, looks for the
// same name in lower case, as Codex does. A variable with an empty value counts as set.
std::string variable(const std::string& name) {
    if (const auto value = codex_environment::variable(name)) return *value;
    return codex_environment::variable(text::lower_ascii(name)).value_or("");
}

std::string proxy_of_environment(bool secure) {
    auto proxy = variable(secure ? "HTTPS_PROXY" : "HTTP_PROXY");
    if (proxy.empty()) proxy = variable("ALL_PROXY");
    // On desktops, "socks:" stands for any version of SOCKS, but libcurl would use version 4.
    if (proxy.starts_with("socks:")) proxy.replace(0, 5, "socks5h");
    return proxy;
}

std::string system_proxy(const std::string& url) {
    const auto excepted = hosts_in(variable("NO_PROXY"));
    if (std::ranges::find(excepted, "*") != excepted.end() || is_excepted(url, excepted)) return {};
    const bool secure = url.starts_with("https:");
    if (auto proxy = proxy_of_environment(secure); !proxy.empty()) return proxy;

    const auto settings = system_settings();
    if (is_excepted(url, settings.exceptions)) return {};
    const auto& fixed = secure ? settings.https : settings.http;
    if (!fixed.empty()) return fixed;
    if (!settings.socks.empty()) return settings.socks;
    if (settings.pac_url.empty()) return {};
    // Never destroyed, because requests may use it until the process ends.
    static const auto* bridge = new PacBridge([] { return system_settings().pac_url; });
    return bridge->address();
}

}  // namespace

http::ProxyChoice proxy_for(const std::string& url) {
    return {preference().mode == Mode::direct ? "" : system_proxy(url)};
}

http::ClientOptions builder() {
    return {.proxy_for = proxy_for};
}

void add_commands(Commands& commands) {
    commands.event(proxy_changed);
    commands.in_background("network_proxy_preference", preference);
    commands.in_background("set_network_proxy_mode", set_mode, "mode", "cliRequestId");
    commands.in_background("system_proxy_info", system_proxy_info);
    // The page's connection check needs this, because a proxy in environment variables takes
    // precedence over the desktop's settings.
    commands.in_background("environment_names_proxy",
                           [] { return !proxy_of_environment(true).empty(); });
}

}  // namespace desktop_lib::commands::network_proxy
