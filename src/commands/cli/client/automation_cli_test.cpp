#include "commands/cli/client/automation_cli.h"

#include <doctest/doctest.h>

using namespace desktop_lib;
using automation_cli::management_request;
using json::Object;

TEST_CASE("the words of the command line name one method and its parameters") {
    struct Case {
        automation_cli::Words words;
        std::string method;
        json::Value params;
    };
    const Case cases[] = {
        {{"status"}, "desktop.status", Object()},
        {{"--json", "access", "disable", "--json"}, "desktop.access.disable", Object()},
        {{"providers", "use", "korvel"}, "desktop.providers.use", Object{{"id", "korvel"}}},
        {{"settings", "set", "networkProxy", "\"direct\""},
         "desktop.settings.set",
         Object{{"key", "networkProxy"}, {"value", "\"direct\""}}},
        {{"settings", "set", "contextWindow", " {\"mode\":\"global\"} "},
         "desktop.settings.set",
         Object{{"key", "contextWindow"}, {"value", Object{{"mode", "global"}}}}},
        {{"open", "usage"}, "desktop.open", Object{{"page", "usage"}}},
    };
    for (const auto& [words, method, params] : cases) {
        CAPTURE(method);
        CHECK(management_request(words) == automation_cli::ManagementRequest{method, params});
    }

    constexpr auto unknown = "命令无效，请运行 korvel --help 查看 Desktop 管理命令。";
    for (const automation_cli::Words& words : {automation_cli::Words{},
                                               {"--json"},
                                               {"--help"},
                                               {"status", "all"},
                                               {"providers", "use"}}) {
        CHECK_THROWS_WITH(management_request(words), unknown);
    }
    CHECK_THROWS_WITH(management_request({"settings", "set", "codexDefaults", "{"}),
                      "设置值必须是有效 JSON");
}
