#include "commands/codex/configuration/managed_status.h"

#include <doctest/doctest.h>

#include "commands/codex/configuration/applied_snapshot.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace commands::codex;

namespace {

constexpr std::string_view applied_config = R"(model_provider = "custom"
disable_response_storage = true
[model_providers.custom]
name = "Korvel"
base_url = "https://me:pass@a/v1"
wire_api = "responses"
requires_openai_auth = false
experimental_bearer_token = "sk"
)";

struct Applied {
    TestHome home;

    Applied() {
        for (const auto* name : {"OPENAI_API_KEY", "OPENAI_BASE_URL"}) home.set(name, std::nullopt);
        record_applied_config(
            {.base_url = "https://me:pass@a/v1", .api_key = "sk", .provider_name = "Korvel"});
        home.write(".codex/config.toml", applied_config);
        home.write(".codex/auth.json", R"({"OPENAI_API_KEY":"sk","auth_mode":"apikey"})");
    }

    void change(std::string_view from, std::string_view to) const {
        auto config = home.read(".codex/config.toml");
        config.replace(config.find(from), from.size(), to);
        home.write(".codex/config.toml", config);
    }
    void forget(std::string_view key) const {
        auto snapshot = read_snapshot();
        snapshot.object()->erase(key);
        home.write(".codex/.korvel-snapshot/snapshot.json", json::write(snapshot));
    }
};

// Returns the diagnosis as one line: "error snapshot: authModeMismatch(apikey, -)".
std::string found() {
    const auto status = json::encode(config_managed_status());
    auto text = fmt::format("{} {}:", *status["level"].string(), *status["source"].string());
    const auto shown = [](const json::Value& value) {
        return value.is_null() ? std::string("-") : *value.string();
    };
    for (const auto& issue : *status["issues"].array()) {
        text += " " + shown(issue["code"]);
        if (issue["expected"].is_null() && issue["actual"].is_null()) continue;
        text += fmt::format("({}, {})", shown(issue["expected"]), shown(issue["actual"]));
    }
    return text;
}

}  // namespace

TEST_CASE("the diagnosis tells how Codex differs from what was applied") {
    Applied codex;
    auto& home = codex.home;
    CHECK(found() == "ok snapshot:");

    SUBCASE("in every setting") {
        codex.change("\"custom\"\n", "1\n");
        codex.change("= true", "= \"true\"");
        codex.change("\"Korvel\"", "\"Other\"");
        codex.change("pass@a", "word@b");
        codex.change("\"responses\"", "\"chat\"");
        codex.change("requires_openai_auth = false\n", "requires_openai_auth = true\n");
        codex.change("\"sk\"", "\"sk-other\"");
        home.write(".codex/auth.json", R"({"OPENAI_API_KEY":"sk-other"})");
        CHECK(found() ==
              "error snapshot: modelProviderMismatch(custom, -) "
              "disableResponseStorageMismatch(true, -) providerNameMismatch(Korvel, Other) "
              "baseUrlMismatch(https://me:••••@a/v1, https://me:••••@b/v1) "
              "wireApiMismatch(responses, chat) requiresOpenaiAuthMismatch(false, true) "
              "bearerTokenMismatch apiKeyMismatch authModeMismatch(apikey, -)");
    }
    SUBCASE("without the provider's table and a sign-in") {
        home.write(".codex/config.toml", "model_provider = \"custom\"");
        home.write(".codex/auth.json", "{");
        CHECK(found() ==
              "error snapshot: disableResponseStorageMismatch(true, -) providerMissing(custom, -) "
              "apiKeyMissing authModeMismatch(apikey, -)");
    }
    SUBCASE("in the environment") {
        home.set("OPENAI_API_KEY", " ");
        home.set("OPENAI_BASE_URL", "https://relay.example/v1");
        CHECK(found() == "warning snapshot: envOpenaiBaseUrlSet(-, http…e/v1)");
    }
    SUBCASE("when the file is broken or gone") {
        home.write(".codex/config.toml", "api_key = sk-secret");
        CHECK(found().starts_with("error snapshot: configParseFailed(-, 第 1 行第 11 个字符："));
        CHECK_FALSE(found().contains("secret"));
        files::remove_file(home / ".codex/config.toml");
        CHECK(found() == "error snapshot: configReadFailed(-, 文件或文件夹不存在)");
    }
}

TEST_CASE("without a complete record the diagnosis checks what Korvel always writes") {
    Applied codex;
    codex.forget("appliedProviderName");
    codex.change("pass@a", "word@b");
    CHECK(found() == "warning legacy: legacySnapshot");

    codex.change("\"responses\"", "\"chat\"");
    CHECK(found() == "error legacy: legacySnapshot wireApiMismatch(responses, chat)");

    codex.change("\"custom\"\n", "\"mine\"\n");
    CHECK(found() == "error legacy: legacySnapshot providerMissing(mine, -)");

    codex.home.write(".codex/config.toml", "");
    codex.home.write(".codex/auth.json", "{}");
    CHECK(found() == "error legacy: legacySnapshot modelProviderMissing(Korvel, -)");

    forget_applied_config();
    codex.home.set("OPENAI_API_KEY", "sk");
    CHECK(found() == "error none: noSnapshot");
}

TEST_CASE("the environment is shown without its secrets") {
    TestHome home;
    for (const auto& [name, value] :
         std::map<std::string, std::string>{{"OPENAI_API_KEY", "sk-0123456789"},
                                            {"OPENAI_BASE_URL", " "},
                                            {"OPENAI_ORG_ID", "org"},
                                            {"HTTPS_PROXY", "me:pass@proxy:8080"},
                                            {"HTTP_PROXY", "http://me:pass@proxy:8080"},
                                            {"CODEX_A_TOKEN", "short"},
                                            {"CODEX_B", "\xff"}}) {
        home.set(name, value);
    }
    for (const auto* name : {"OPENAI_PROJECT", "ALL_PROXY", "NO_PROXY"}) {
        home.set(name, std::nullopt);
    }
    std::string shown;
    for (const auto& variable : codex_env_preview()) {
        if (variable.key == "CODEX_HOME") continue;
        shown += fmt::format("{}{}={}\n", variable.level ? "!" : "", variable.key,
                             variable.set ? *variable.value : "-");
    }
    CHECK(shown ==
          "ALL_PROXY=-\nCODEX_A_TOKEN=••••\nCODEX_B=-\nHTTPS_PROXY=me:••••@proxy:8080\n"
          "HTTP_PROXY=http://me:••••@proxy:8080\nNO_PROXY=-\n!OPENAI_API_KEY=sk-0…6789\n"
          "OPENAI_BASE_URL= \nOPENAI_ORG_ID=org\nOPENAI_PROJECT=-\n");
}
