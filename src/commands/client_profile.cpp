#include "commands/client_profile.h"

#include <sys/utsname.h>

#include <ranges>

#include "base/files.h"
#include "base/guarded.h"
#include "base/paths.h"
#include "base/process.h"
#include "commands/codex_app.h"
#include "commands/dev_tools.h"
#include "commands/network_proxy/system_settings.h"
#include "deployment.h"

namespace desktop_lib::commands::client_profile {

namespace {

struct Probed {
    std::int64_t modified_ns;
    std::string version;
};
Guarded<std::map<std::filesystem::path, Probed>>& probed() {
    static Guarded<std::map<std::filesystem::path, Probed>> probed;
    return probed;
}

// The first word such as "0.177.3".
std::optional<std::string> version_in(std::string_view output) {
    std::string word;
    for (const char c : fmt::format("{} ", output)) {
        if (!std::isspace(static_cast<unsigned char>(c))) {
            word += c;
            continue;
        }
        if (!word.empty() && word[0] >= '0' && word[0] <= '9' && word.contains('.')) return word;
        word.clear();
    }
    return std::nullopt;
}

std::optional<std::string> ask_version(const std::filesystem::path& program) {
    using namespace std::chrono_literals;
    try {
        const auto result = process::run({program, {"--version"}}, 10s);
        return result.exit.succeeded() ? version_in(result.output) : std::nullopt;
    } catch (const Failure&) {
        return std::nullopt;
    }
}

struct ClientProfileEnv {
    std::string os;
    std::optional<std::string> os_version;
    std::string arch;
    std::string app_version;
    std::optional<std::string> codex_version;
    std::string proxy_mode;  // "none", "fixed", "pac" or "ours"
    std::optional<std::string> codex_app_executable;

    static constexpr auto fields = std::tuple{
        json::required("os", &ClientProfileEnv::os),
        json::optional("osVersion", &ClientProfileEnv::os_version),
        json::required("arch", &ClientProfileEnv::arch),
        json::required("appVersion", &ClientProfileEnv::app_version),
        json::optional("codexVersion", &ClientProfileEnv::codex_version),
        json::required("proxyMode", &ClientProfileEnv::proxy_mode),
        json::optional("codexAppExecutable", &ClientProfileEnv::codex_app_executable),
    };
};

// VERSION_ID="12"
std::optional<std::string> system_version() {
    try {
        const auto text = files::read("/etc/os-release");
        for (const auto part : std::views::split(std::string_view(text), '\n')) {
            constexpr std::string_view key = "VERSION_ID=";
            std::string_view line(part);
            if (!line.starts_with(key)) continue;
            line.remove_prefix(key.size());
            if (line.size() >= 2 && line.front() == '"') line = line.substr(1, line.size() - 2);
            return std::string(line);
        }
    } catch (const Failure&) {
        // Not every system says it.
    }
    return std::nullopt;
}

std::string processor() {
    utsname system;
    return uname(&system) == 0 ? system.machine : "";
}

std::string proxy_mode() {
    const auto info = network_proxy::system_proxy_info();
    if (info.ours) return "ours";
    if (info.pac) return "pac";
    return info.fixed ? "fixed" : "none";
}

ClientProfileEnv client_profile_env() {
    const auto tool = dev_tools::codex_cli_path();
    const auto app = codex_app::executable();
    return {
        .os = "linux",
        .os_version = system_version(),
        .arch = processor(),
        .app_version = deployment::version,
        .codex_version = tool ? probe_version_cached(*tool) : std::nullopt,
        .proxy_mode = proxy_mode(),
        .codex_app_executable = app ? std::optional(paths::text_of(*app)) : std::nullopt,
    };
}

}  // namespace

std::optional<std::string> probe_version_cached(const std::filesystem::path& program) {
    const auto modified_ns = [&]() -> std::optional<std::int64_t> {
        try {
            const auto info = files::info(program);
            return info ? std::optional(info->modified_ns) : std::nullopt;
        } catch (const Failure&) {
            return std::nullopt;
        }
    }();
    if (!modified_ns) return std::nullopt;

    const auto known = probed().with([&](const auto& all) -> std::optional<std::string> {
        const auto found = all.find(program);
        if (found == all.end() || found->second.modified_ns != modified_ns) return std::nullopt;
        return found->second.version;
    });
    if (known) return known;

    auto version = ask_version(program);
    if (version) {
        probed().with([&](auto& all) { all[program] = {*modified_ns, *version}; });
    }
    return version;
}

void add_commands(Commands& commands) {
    commands.in_background("client_profile_env", client_profile_env);
}

}  // namespace desktop_lib::commands::client_profile
