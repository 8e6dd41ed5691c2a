#include "commands/codex/tool/loopback.h"

#include <doctest/doctest.h>

#include "base/process.h"
#include "base/processes.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace desktop_lib::commands::codex;

TEST_CASE("a Codex that would send our requests to a proxy is found, and the line that mends it") {
    struct Case {
        std::map<std::string, std::string> environment;
        std::string settings;  // Codex's ".env" file.
        std::string expected;  // Empty if Codex reaches our port directly.
    };
    const std::map<std::string, std::string> proxy{{"http_proxy", "http://proxy:3128"}};
    const auto with = [&](std::string name, std::string value) {
        auto variables = proxy;
        variables[name] = value;
        return variables;
    };
    const std::string usual = "NO_PROXY=127.0.0.1,localhost";
    const auto clear = [](TestHome& home) {
        for (const auto* name : {"http_proxy", "https_proxy", "all_proxy", "no_proxy", "HTTP_PROXY",
                                 "HTTPS_PROXY", "ALL_PROXY", "NO_PROXY"}) {
            home.set(name, std::nullopt);
        }
    };
    const Case cases[] = {
        {{}, "", ""},
        {{{"https_proxy", "http://proxy:3128"}}, "", ""},
        {proxy, "", usual},
        {{{"ALL_PROXY", "socks5://proxy"}}, "", usual},
        {{}, "# office\nexport HTTP_PROXY='http://proxy:3128' # ours\n", usual},
        {proxy, "http_proxy=\n", ""},
        {with("NO_PROXY", "*, localhost"), "", "NO_PROXY=*,localhost,127.0.0.1"},
        {with("NO_PROXY", "corp,127.0.0.0/8"), "", ""},
        {with("no_proxy", "127.0.0.1"), "", ""},
        {with("no_proxy", "127.0.0.1"), "NO_PROXY=\"corp, 10.0.0.0/8\"",
         "NO_PROXY=corp,10.0.0.0/8,127.0.0.1,localhost"},
    };
    for (const auto& [environment, settings, expected] : cases) {
        TestHome home;
        clear(home);
        for (const auto& [name, value] : environment) home.set(name, value);
        if (!settings.empty()) home.write(".codex/.env", settings);
        CAPTURE(json::to_text(environment) + settings);

        const auto detour = codex_detour();
        CHECK((detour ? detour->line : "") == expected);
        // With these variables, a Codex that we start always reaches Korvel's port.
        for (const auto& [name, value] : loopback_variables()) home.set(name, value);
        if (settings.empty()) CHECK(codex_detour() == std::nullopt);
    }

    // Here, only the terminal in which Codex runs names the proxy.
    TestHome home;
    clear(home);
    std::filesystem::copy_file("/bin/sleep", home / "codex");
    process::Child running({home / "codex", {"60"}, {{"http_proxy", "http://proxy:3128"}}},
                           process::Stdio::null, process::Stdio::null, process::Stdio::null);
    // The system shows a program's variables only a moment after its start.
    while (processes::environment_of(running.id()).empty()) std::this_thread::yield();
    // Codex ignores an empty CODEX_HOME.
    for (const auto& codex_home : {(home / ".codex").native(), std::string()}) {
        home.set("CODEX_HOME", codex_home);
        const auto detour = codex_detour();
        REQUIRE(detour);
        CHECK(detour->line == usual);
        CHECK(detour->file == (home / ".codex/.env").native());
    }
}
