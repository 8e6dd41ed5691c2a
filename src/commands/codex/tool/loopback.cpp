#include "commands/codex/tool/loopback.h"

#include "base/codex_environment.h"
#include "base/paths.h"
#include "base/processes.h"
#include "commands/codex/home.h"
#include "commands/network/network_proxy/system_settings.h"

namespace desktop_lib::commands::codex {

namespace {

constexpr std::string_view address = "127.0.0.1", name = "localhost";

using processes::Variables;

Variables our_environment() {
    Variables variables;
    for (const auto* key :
         {"http_proxy", "HTTP_PROXY", "all_proxy", "ALL_PROXY", "no_proxy", "NO_PROXY"}) {
        if (const auto* value = std::getenv(key)) variables[key] = value;
    }
    return variables;
}

// Returns the environments of all running Codex programs that use the same Codex home as Korvel.
// They may name proxies that Korvel's own environment doesn't name.
std::vector<Variables> running_environments() {
    std::vector<Variables> found;
    for (const auto process : processes::all()) {
        if (processes::program_of(process).filename() != "codex") continue;
        auto variables = processes::environment_of(process);
        Path home = variables["CODEX_HOME"];
        if (home.empty()) home = Path(variables["HOME"]) / ".codex";
        if (paths::same(home, effective_codex_dir())) found.push_back(std::move(variables));
    }
    return found;
}

// Returns the hosts that Codex contacts without a proxy: those in NO_PROXY, or in no_proxy if there
// is no NO_PROXY.
std::vector<std::string> exceptions(const Variables& variables) {
    for (const auto* key : {"NO_PROXY", "no_proxy"}) {
        const auto found = variables.find(key);
        if (found != variables.end()) return network_proxy::hosts_in(found->second);
    }
    return {};
}

std::string with_loopback(std::vector<std::string> hosts) {
    for (const auto own : {address, name}) {
        if (std::ranges::find(hosts, own) == hosts.end()) hosts.emplace_back(own);
    }
    return fmt::format("{}", fmt::join(hosts, ","));
}

bool bypasses_proxy(const Variables& variables) {
    const bool has_proxy = std::ranges::any_of(
        std::array{"http_proxy", "HTTP_PROXY", "all_proxy", "ALL_PROXY"}, [&](auto* key) {
            const auto found = variables.find(key);
            return found != variables.end() && !found->second.empty();
        });
    auto addresses = exceptions(variables);
    // Ignore exceptions with "*", because Codex applies them only to names, not to addresses.
    std::erase_if(addresses, [](const auto& host) { return host.contains('*'); });
    return !has_proxy || network_proxy::is_excepted("http://127.0.0.1/", addresses);
}

}  // namespace

std::map<std::string, std::optional<std::string>> loopback_variables() {
    const auto variables = our_environment();
    const auto all = with_loopback(exceptions(variables));
    const auto small = variables.find("no_proxy");
    // Codex prefers NO_PROXY, but programs that it starts prefer no_proxy. Keep the user's
    // exceptions in each.
    return {{"NO_PROXY", all},
            {"no_proxy", small == variables.end()
                             ? all
                             : with_loopback(exceptions({{"no_proxy", small->second}}))}};
}

const std::string_view loopback_script =
    "all=${NO_PROXY-$no_proxy} small=${no_proxy-$NO_PROXY}\n"
    "export NO_PROXY=\"${all:+$all,}127.0.0.1,localhost\"\n"
    "export no_proxy=\"${small:+$small,}127.0.0.1,localhost\"\n";

std::optional<CodexDetour> codex_detour() {
    auto environments = running_environments();
    environments.push_back(our_environment());
    const auto settings = codex_environment::dotenv_variables();
    for (auto& variables : environments) {
        for (const auto& [name, value] : settings) variables[name] = value;
        if (bypasses_proxy(variables)) continue;
        return CodexDetour{paths::text_of(effective_codex_dir() / ".env"),
                           "NO_PROXY=" + with_loopback(exceptions(variables))};
    }
    return {};
}

}  // namespace desktop_lib::commands::codex
