#include "commands/desktop/client_profile.h"

#include <sys/utsname.h>

#include "base/files.h"
#include "base/guarded.h"
#include "base/paths.h"
#include "base/text.h"
#include "commands/codex/app/codex_app.h"
#include "commands/codex/tool/dev_tools.h"
#include "commands/codex/tool/program.h"
#include "commands/network/network_proxy/system_settings.h"
#include "deployment.h"

namespace desktop_lib::commands::client_profile {

namespace {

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

// Reads the version from a line such as VERSION_ID="12".
std::optional<std::string> system_version() {
    try {
        const auto release = files::read("/etc/os-release");
        for (auto line : text::lines(release)) {
            constexpr std::string_view key = "VERSION_ID=";
            if (!line.starts_with(key)) continue;
            line.remove_prefix(key.size());
            if (line.size() >= 2 && line.front() == '"') line = line.substr(1, line.size() - 2);
            return std::string(line);
        }
    } catch (const Failure&) {
        // Ignore the failure: some systems don't have this file.
    }
    return std::nullopt;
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
        .codex_version = tool ? codex::probe_version_cached(*tool) : std::nullopt,
        .proxy_mode = proxy_mode(),
        .codex_app_executable = app ? std::optional(paths::text_of(*app)) : std::nullopt,
    };
}

}  // namespace

std::string processor() {
    utsname system;
    return uname(&system) == 0 ? system.machine : "";
}

void add_commands(Commands& commands) {
    commands.in_background("client_profile_env", client_profile_env);
}

}  // namespace desktop_lib::commands::client_profile
