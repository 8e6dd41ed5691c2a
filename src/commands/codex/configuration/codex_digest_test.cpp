#include "commands/codex/configuration/codex_digest.h"

#include <doctest/doctest.h>

using namespace desktop_lib;
using namespace commands::codex_digest;

namespace {

CodexConfigDigest digest(std::string_view config, std::string_view auth = "{}",
                         std::optional<json::Value> catalog = {}) {
    const auto document = toml::parse(config);
    return digest_of({.config = document,
                      .auth = *json::parse(auth).object(),
                      .skills_folder = "/home/me/.agents/skills",
                      .catalog = std::move(catalog)});
}

}  // namespace

TEST_CASE("the digest of a configuration tells all that the page shows") {
    const auto crowded =
        digest(R"(
model = "gpt-5"
model_provider = "relay"
model_context_window = "400000"
service_tier = " fast "
model_catalog_json = "/elsewhere/.korvel-model-catalog.json"
notify = ["/usr/bin/notifier", "-x"]
file_opener = "vscode"
projects."/work/a" = { trust_level = "trusted" }
projects."/work/b" = 1

[model_providers.relay]
name = "Korvel"
base_url = "http://127.0.0.1:43127/v1"
experimental_bearer_token = " "
http_headers = { x-korvel-client = "desktop" }
[model_providers.azure]

[mcp_servers.korvel_hub]
command = "/Applications/Korvel.app/korvel"
[mcp_servers.docs]
enabled = false

[plugins.x]
[features]
memories = true
other = "x"
[tui]
[[hooks]]
[[skills.config]]
path = "/home/me/.agents/skills/../skills/review/SKILL.md"
enabled = false
[[skills.config]]
path = "/home/me/.agents/skills-old/SKILL.md"
)",
               R"({"OPENAI_API_KEY":"","auth_mode":null})", json::parse(R"({"models":[
        {"slug":"work--gpt","display_name":" Work · GPT"},{"slug":"work--o3","display_name":"X · O3"},
        {"slug":"--gpt"},{"slug":"work--"},{"slug":"gpt-5"}]})"));
    const auto expected = json::parse(R"({
        "parsed": true,
        "route": {
            "owner": "desktop", "providerId": "relay", "providerName": "Korvel",
            "baseUrl": "http://127.0.0.1:43127/v1", "target": "localProxy", "localPort": 43127,
            "hasBearerToken": false, "requiresOpenaiAuth": null, "wireApi": null,
            "authMode": null, "hasAuthApiKey": false, "otherProviders": ["azure"], "linkDrift": []
        },
        "model": {
            "model": "gpt-5", "reasoningEffort": null, "contextWindow": null,
            "autoCompactLimit": null, "serviceTier": " fast ", "serviceTierIsFaster": true,
            "disableResponseStorage": null, "approvalPolicy": null, "sandboxMode": null,
            "catalog": {
                "path": "/elsewhere/.korvel-model-catalog.json", "ours": true, "readable": true,
                "total": 5, "injected": 2, "relayLabels": ["Work"]
            },
            "billingThreshold": 272000
        },
        "scope": {
            "trustedProjects": [{"path": "/work/a", "trustLevel": "trusted"},
                                {"path": "/work/b", "trustLevel": null}],
            "mcpServers": [
                {"name": "korvel_hub", "command": "korvel", "enabled": true, "managed": true},
                {"name": "docs", "command": null, "enabled": false, "managed": false}
            ],
            "plugins": [{"name": "x", "enabled": true, "managed": false}],
            "skills": [{"name": "review", "enabled": false, "managed": true},
                       {"name": "skills-old", "enabled": true, "managed": false}],
            "notify": "notifier …",
            "features": [{"name": "memories", "enabled": true, "managed": false}],
            "otherSections": ["tui"], "otherTopKeys": ["file_opener"]
        },
        "reset": {
            "available": true,
            "removes": [
                {"code": "provider", "count": null, "detail": "relay"},
                {"code": "topKeys", "count": null,
                 "detail": "model_provider、model、model_context_window"},
                {"code": "modelCatalog", "count": 2, "detail": null},
                {"code": "authFields", "count": null, "detail": "OPENAI_API_KEY、auth_mode"},
                {"code": "hubMcp", "count": null, "detail": null},
                {"code": "service", "count": null, "detail": null}
            ],
            "keeps": [
                {"code": "trustedProjects", "count": 2, "detail": null},
                {"code": "mcpServers", "count": 1, "detail": null},
                {"code": "plugins", "count": 1, "detail": null},
                {"code": "skills", "count": 2, "detail": null},
                {"code": "otherProviders", "count": 1, "detail": null},
                {"code": "notify", "count": null, "detail": null},
                {"code": "otherSettings", "count": 2, "detail": null},
                {"code": "sessions", "count": null, "detail": null}
            ]
        }
    })");
    CHECK(json::to_text(crowded) == json::write(expected));
}

TEST_CASE("an empty configuration has nothing to reset") {
    const auto empty = digest("");
    CHECK(empty.route.owner == "official");
    CHECK(empty.route.target == "unknown");
    CHECK(json::to_text(empty.reset) ==
          R"({"available":false,"removes":[{"code":"service","count":null,"detail":null}],)"
          R"("keeps":[{"code":"sessions","count":null,"detail":null}]})");
}

TEST_CASE("requests to this machine go to the local proxy") {
    struct Case {
        std::string address, target;
        std::optional<std::uint16_t> port;
    };
    const Case cases[] = {
        {"https://[::1]:8080/v1", "localProxy", 8080}, {"http://[::1]/v1", "localProxy", {}},
        {"http://localhost?x=:1", "localProxy", {}},   {"127.0.0.1:65536", "localProxy", {}},
        {"http://0.0.0.0:+1", "localProxy", 1},        {"http://LOCALHOST:43127", "remote", {}},
        {"https://relay.example:8443", "remote", {}},  {"http:///v1", "unknown", {}},
    };
    for (const auto& [address, target, port] : cases) {
        CAPTURE(address);
        const auto route = digest(fmt::format("model_provider = 'a'\n"
                                              "model_providers.a.base_url = '{}'",
                                              address))
                               .route;
        CHECK(route.target == target);
        CHECK(route.local_port == port);
    }
}

TEST_CASE("a notification command is named by its program") {
    struct Case {
        std::string notify;
        std::optional<std::string> name;
    };
    const Case cases[] = {
        {"' /usr/bin/say --key a '", "say"},
        {"['/']", "/"},
        {"['a/b', 'c']", "b …"},
        {"[]", {}},
        {"[1]", {}},
    };
    for (const auto& [notify, name] : cases) {
        CHECK(digest("notify = " + notify).scope.notify == name);
    }
}
