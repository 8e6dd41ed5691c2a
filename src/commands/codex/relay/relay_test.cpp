#include "commands/codex/relay/relay.h"

#include <doctest/doctest.h>

#include "commands/codex/configuration/auth.h"
#include "commands/codex/configuration/managed_status.h"
#include "commands/codex/configuration/preview.h"
#include "commands/codex/relay/saved_settings.h"
#include "shell/headless/headless_shell.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace commands::codex;

namespace {

struct Korvel {
    TestHome home;
    shell::HeadlessShell shell{{.data_folder = application_folders().data}, {}};
    App app{shell, application_folders()};
    RelayConfig relay{.base_url = "http://127.0.0.1:43127/v1",
                      .api_key = "local-token",
                      .model = "gpt-5.5",
                      .provider_id = "relay",
                      .provider_name = "Korvel"};

    RelayStatus apply() { return apply_relay_config(app, relay); }
    std::string config() const { return home.read(".codex/config.toml"); }
    void write_config(std::string_view text) const { home.write(".codex/config.toml", text); }
    bool has(std::string_view name) const {
        return files::info(home / ".codex" / name).has_value();
    }
};

constexpr std::string_view our_table = R"([model_providers.custom]
name = "Korvel"
base_url = "http://127.0.0.1:43127/v1"
wire_api = "responses"
supports_websockets = false
requires_openai_auth = false
experimental_bearer_token = "local-token"
http_headers = { x-openai-actor-authorization = "codex-relay", x-korvel-client = "desktop", x-korvel-client-version = "0.41.50", x-korvel-client-channel = "web", x-korvel-client-platform = "macos" }
request_max_retries = 4
stream_max_retries = 5
stream_idle_timeout_ms = 300000
)";

}  // namespace

TEST_CASE("keys go to https addresses and to this machine only") {
    struct Case {
        std::string address;
        bool safe;
    };
    const Case cases[] = {
        {" https://relay.example/v1", true},
        {"https:///v1", false},
        {"https://", false},
        {"HTTPS://relay.example", false},
        {"http://127.0.0.1:43127/v1", true},
        {"http://user:pass@LOCALHOST:1/v1", true},
        {"http://192.168.1.2/v1", false},
        {"http://localhost.example/v1", false},
        {"http://[::1]/v1", false},
        {"http://relay.example\\@127.0.0.1/v1", false},
        {"http://relay.example/@127.0.0.1", false},
    };
    for (const auto& [address, safe] : cases) {
        CAPTURE(address);
        CHECK(is_safe_base_url(address) == safe);
    }
}

TEST_CASE("applying to a new Codex home writes only what is needed") {
    Korvel korvel;
    const auto status = korvel.apply();

    CHECK(korvel.config() ==
          fmt::format("model_provider = \"custom\"\nmodel = \"gpt-5.5\"\n"
                      "disable_response_storage = true\n\n{}\n[features]\nmemories = true\n\n"
                      "[memories]\ngenerate_memories = true\nuse_memories = true\n"
                      "disable_on_external_context = false\n",
                      our_table));
    CHECK(
        json::to_text(status) ==
        fmt::format(R"({{"activeProvider":"custom","baseUrl":"http://127.0.0.1:43127/v1",)"
                    R"("hasApiKey":true,"configPath":"{0}/config.toml","authPath":"{0}/auth.json",)"
                    R"("appliedVia":"direct","configChanges":[],"configOwner":"desktop",)"
                    R"("thirdPartySwitcher":false,"configReadable":true,"linkDrift":[]}})",
                    (korvel.home / ".codex").native()));
    CHECK(relay_currently_applied());
}

TEST_CASE("an empty CODEX_HOME means the working folder") {
    Korvel korvel;
    korvel.home.set("CODEX_HOME", "");
    const auto before = std::filesystem::current_path();
    std::filesystem::current_path(korvel.home.path());
    CHECK(korvel.apply().link_drift.empty());
    std::filesystem::current_path(before);
    CHECK(files::is_file(korvel.home / "config.toml"));
}

TEST_CASE("a full configuration keeps its lines when Korvel comes, and is whole when it goes") {
    Korvel korvel;
    korvel.write_config(R"(# My settings
profile = "work"   # since spring
approval_policy = 'on-request'
model_context_window = 1000000
notify = [
  "notify-send", # desktop
  "Codex",
]
model_catalog_json = "/home/me/models.json"

[ profiles . work ]
model = "o3"

[model_providers.mine] # old
name = "Mine"
wire_api = "chat"

[model_providers.custom]
env_key = "OLD"
wire_api = "chat" # old

[model_providers.custom.query_params]
a = "b"

[mcp_servers.docs]
command = "docs"
)");
    const auto status = korvel.apply();
    const auto expected = [](std::string_view top, std::string_view provider) {
        return fmt::format(R"(# My settings
approval_policy = 'on-request'
notify = [
  "notify-send", # desktop
  "Codex",
]
{}
[ profiles . work ]
model = "o3"

[model_providers.mine] # old
name = "Mine"
wire_api = "responses"

{}
[mcp_servers.docs]
command = "docs"

[features]
memories = true

[memories]
generate_memories = true
use_memories = true
disable_on_external_context = false
)",
                           top, provider);
    };
    CHECK(korvel.config() == expected("model_provider = \"custom\"\nmodel = \"gpt-5.5\"\n"
                                      "disable_response_storage = true\n",
                                      our_table));
    std::string changes;
    for (const auto& change : status.config_changes) changes += change.detail + "\n";
    CHECK(changes ==
          "已移除配置档案选择 profile = \"work\"（该档案本身已保留）\n"
          "已将服务商 mine 的 wire_api 由 \"chat\" 更正为 \"responses\"\n"
          "已将服务商 custom 的 wire_api 由 \"chat\" 更正为 \"responses\"\n"
          "已解除原有自定义模型列表的引用，原目录文件已保留\n");

    clear_relay_config(std::nullopt);
    CHECK(korvel.config() ==
          expected("disable_response_storage = true\nmodel_context_window = 1000000\n",
                   "[model_providers.custom]\nenv_key = \"OLD\"\n"
                   "wire_api = \"responses\" # old\n\n"
                   "[model_providers.custom.query_params]\na = \"b\"\n"));
    CHECK_FALSE(korvel.has(".korvel-snapshot"));
}

TEST_CASE("applying again keeps the model chosen in Codex, unless something else was in force") {
    struct Case {
        std::string replaced, by, model;
    };
    const Case cases[] = {
        {"", "", "mine"},
        {"model = \"mine\"", "model = \" \"", "gpt-5.5"},
        {"model = \"mine\"", "model = \"mine\"\nprofile = \"work\"", "gpt-5.5"},
        {"model = \"mine\"", "model = \"mine\"\nmodel_catalog_json = \"/else.json\"", "gpt-5.5"},
        {"model = \"mine\"",
         "model = \"mine\"\nmodel_catalog_json = \"/x/.korvel-model-catalog.json\"", "mine"},
        {"x-korvel-client = \"desktop\"", "x-korvel-client = \"else\"", "gpt-5.5"},
        {"model_provider = \"custom\"", "model_provider = \"openai\"", "gpt-5.5"},
    };
    Korvel korvel;
    for (const auto& [replaced, by, model] : cases) {
        CAPTURE(by);
        korvel.write_config("");
        korvel.relay.model = "mine";
        korvel.apply();
        auto text = korvel.config();
        text.replace(text.find(replaced), replaced.size(), by);
        korvel.write_config(text);

        korvel.relay.model = "gpt-5.5";
        korvel.apply();
        CHECK(toml::parse(korvel.config()).root()["model"].string() == model);
    }
}

TEST_CASE("a chosen context window is written from 272,000 on") {
    struct Case {
        std::string_view setting;
        std::optional<std::int64_t> written;
    };
    const Case cases[] = {
        {"272000", 272'000},
        {"271999", std::nullopt},
        {R"({"mode":"global","global":400000,"perModel":{}})", 400'000},
        {R"({"mode":"perModel","global":400000,"perModel":{"gpt-5.5":300000}})", std::nullopt},
        {R"({"mode":"else"})", std::nullopt},
    };
    Korvel korvel;
    for (const auto& [setting, written] : cases) {
        CAPTURE(setting);
        korvel.write_config("model_context_window = 1\nmodel_auto_compact_token_limit = 2\n");
        korvel.shell.settings()
            .file("settings.json")
            .set("codex.contextWindowOverride", json::parse(setting));
        korvel.apply();
        const auto config = toml::parse(korvel.config());
        CHECK(config.root()["model_context_window"].integer() == written);
        CHECK_FALSE(config.root()["model_auto_compact_token_limit"].exists());
    }
}

TEST_CASE("a provider list that can't be edited is refused, and nothing is written") {
    struct Case {
        std::string_view config, message;
    };
    const Case cases[] = {
        {"model_providers = { custom = {} }", "config.toml 中 model_providers 不是表"},
        {"[model_providers]\ncustom = {}", "config.toml 中 provider 节点不是表"},
    };
    for (const auto& [config, message] : cases) {
        Korvel korvel;
        korvel.write_config(config);
        CHECK_THROWS_WITH(korvel.apply(), std::string(message).c_str());
        CHECK(korvel.config() == config);
        CHECK_FALSE(korvel.has("auth.json"));
    }
}

TEST_CASE("clearing takes our providers and leaves those of others") {
    struct Case {
        std::string_view before, after;
    };
    const Case cases[] = {
        // The user has chosen another provider in Codex while Korvel's service was on.
        {"model_provider = 'mine'\nmodel = 'a'\nmodel_catalog_json = "
         "'/x/.korvel-model-catalog.json'\n"
         "[model_providers.mine]\n[model_providers.custom.http_headers]\nx-korvel-client = 'old'\n",
         "model_provider = 'mine'\nmodel = 'a'\n[model_providers.mine]\n"},
        {"model_provider = 'relay'\nmodel = 'a'\nmodel_context_window = 1\n[model_providers]\n"
         "[model_providers.relay]\nname = 'x'\n",
         ""},
        {"model_provider = 'custom'\n[model_providers.\"custom\"]\n"
         "[model_providers.'custom'.http_headers]\nx-korvel-client = 'desktop'\n",
         ""},
        {"model_provider = 'custom'\nmodel_catalog_json = '/mine.json'\n[model_providers.custom]\n",
         "model_provider = 'custom'\nmodel_catalog_json = "
         "'/mine.json'\n[model_providers.custom]\n"},
    };
    for (const auto& [before, after] : cases) {
        Korvel korvel;
        korvel.write_config(before);
        clear_relay_config(std::nullopt);
        CHECK(korvel.config() == after);
    }
}

TEST_CASE("the list of models goes only when nothing names it any more") {
    struct Case {
        std::string_view config;
        bool stays;
    };
    const Case cases[] = {
        {"model_catalog_json = '/x/.korvel-model-catalog.json'", false},
        {"[profiles.work]\nmodel_catalog_json = '/x/.korvel-model-catalog.json'", true},
        {"model_catalog_json = '/x/.korvel-model-catalog.json'\nbroken", true},
    };
    for (const auto& [config, stays] : cases) {
        Korvel korvel;
        korvel.write_config(config);
        korvel.home.write(".codex/.korvel-model-catalog.json", "{}");
        // A file that isn't valid TOML can't be changed, and the user gets an error.
        if (config.ends_with("broken")) {
            CHECK_THROWS_AS(clear_relay_config(std::nullopt), Failure);
        } else {
            clear_relay_config(std::nullopt);
        }
        CHECK(korvel.has(".korvel-model-catalog.json") == stays);
        CHECK(korvel.config().contains("model_catalog_json") == stays);
    }
}

TEST_CASE("a sign-in in auth.json outlives our key") {
    Korvel korvel;
    korvel.home.write(".codex/auth.json",
                      R"({"tokens":{"b":1.50,"a":18446744073709551615},"auth_mode":"chatgpt"})");
    korvel.apply();
    CHECK(korvel.home.read(".codex/auth.json") == R"({
  "OPENAI_API_KEY": "local-token",
  "auth_mode": "apikey",
  "tokens": {
    "a": 18446744073709551615,
    "b": 1.5
  }
})");
    clear_relay_config(std::nullopt);
    CHECK(json::parse(korvel.home.read(".codex/auth.json")) ==
          json::parse(R"({"tokens":{"b":1.5,"a":18446744073709551615},"auth_mode":"chatgpt"})"));

    korvel.home.write(".codex/auth.json", "{broken");
    clear_relay_config("relay");
    CHECK(korvel.home.read(".codex/auth.json") == "{broken");
    korvel.apply();
    CHECK(auth_field("OPENAI_API_KEY") == "local-token");
}

TEST_CASE("a sign-in stays as it is where Codex allows only ChatGPT accounts") {
    constexpr std::string_view sign_in = R"({"tokens":{"a":1},"auth_mode":"chatgpt"})";
    for (const std::string file : {".codex/config.toml", ".codex/work.config.toml"}) {
        CAPTURE(file);
        Korvel korvel;
        const auto auth = [&] { return korvel.home.read(".codex/auth.json"); };
        const auto require_chatgpt = [&] {
            const auto text = files::read_if_exists(korvel.home / file).value_or("");
            korvel.home.write(file, "forced_login_method = 'chatgpt'\n" + text);
        };
        korvel.home.write(".codex/auth.json", sign_in);
        require_chatgpt();
        CHECK(korvel.apply().has_api_key);
        CHECK(config_managed_status().level != StatusLevel::error);
        CHECK(auth_line_marks(auth()).empty());
        clear_relay_config(std::nullopt);
        CHECK(auth() == sign_in);

        // The user changes the setting while Korvel's service is on.
        files::remove_file(korvel.home / file);
        korvel.apply();
        CHECK(auth_field("OPENAI_API_KEY") == "local-token");
        require_chatgpt();
        korvel.apply();
        CHECK(json::parse(auth()) == json::parse(sign_in));
    }
}

TEST_CASE("what is the user's own stays among the backups, however often Korvel starts") {
    for (const auto* config :
         {"model_provider = 'custom'\n[model_providers.custom]\nenv_key = 'MINE'\n",
          "profile = 'MINE'\n", "model_catalog_json = '/MINE.json'\n"}) {
        Korvel korvel;
        korvel.home.write(".codex/auth.json", R"({"OPENAI_API_KEY":"sk-mine"})");
        korvel.write_config(config);
        for (int start = 0; start < 12; ++start) {
            korvel.relay.api_key = fmt::format("qozlocal-{}", start);
            korvel.apply();
            clear_relay_config(std::nullopt);
        }
        std::string kept;
        for (const auto& backup : files::entries(korvel.home / ".codex/.korvel-backups")) {
            kept += files::read(backup);
        }
        CHECK(kept.contains("sk-mine"));
        CHECK(kept.contains("MINE"));
    }
}

TEST_CASE("the user's own key and provider are back after clearing, also when it was cut short") {
    const auto again = [] { clear_relay_config(std::nullopt); };
    for (const std::function<void()>& finish :
         {std::function<void()>(again), std::function<void()>(finish_clearing)}) {
        Korvel korvel;
        const auto model = [&] { return toml::parse(korvel.config()).root()["model"].string(); };
        const auto provider = [&] { return read_status().active_provider; };
        korvel.home.write(".codex/auth.json", R"({"OPENAI_API_KEY":"sk-own"})");
        korvel.write_config(
            "model_provider = 'mine'\nmodel = 'm-1'\n[model_providers.mine]\n"
            "[model_providers.other]\n");
        for (int start = 0; start < 2; ++start) korvel.apply();
        finish_clearing();
        CHECK(auth_field("OPENAI_API_KEY") == "local-token");

        // Switching Korvel's service off is interrupted after the change of "config.toml". The
        // user's provider is already active again. There is also a provider "custom", with which
        // Codex can open the threads that it had through Korvel.
        korvel.home.write(".codex/state_5.sqlite", "");
        save_user_settings(Before::clearing);
        cleanup_config_to_official();
        CHECK(provider() == "mine");
        CHECK(toml::parse(korvel.config()).root()["model_providers"]["custom"].exists());
        finish();
        CHECK(provider() == "mine");
        CHECK(model() == "m-1");
        CHECK(auth_field("OPENAI_API_KEY") == "sk-own");
        CHECK_FALSE(korvel.has(".korvel-snapshot"));
        CHECK_FALSE(korvel.has(".korvel-own-setup.json"));
        finish();
        CHECK(auth_field("OPENAI_API_KEY") == "sk-own");

        // Settings that the user has changed or removed while Korvel's service was on aren't
        // restored.
        korvel.apply();
        korvel.home.write(".codex/auth.json", "{}");
        korvel.write_config("model_provider = 'other'\n[model_providers.other]\n");
        clear_relay_config(std::nullopt);
        CHECK(provider() == "other");
        CHECK_FALSE(model());
        CHECK_FALSE(auth_field("OPENAI_API_KEY"));

        // Korvel has emptied "auth.json", but ended before deleting it. The next start must delete
        // it.
        korvel.home.write(".codex/auth.json", "");
        finish_clearing();
        CHECK_FALSE(korvel.has("auth.json"));
    }
}

TEST_CASE("the user's key is back after \"config.toml\" was replaced while Korvel was closed") {
    const std::optional<std::string> replacements[] = {std::nullopt, "model = 'm-1'\n"};
    for (const auto& replacement : replacements) {
        CAPTURE(replacement.value_or("deleted"));
        Korvel korvel;
        korvel.home.write(".codex/auth.json", R"({"OPENAI_API_KEY":"sk-own"})");
        korvel.apply();
        files::remove_file(korvel.home / ".codex/config.toml");
        if (replacement) korvel.write_config(*replacement);

        finish_clearing();
        CHECK(auth_field("OPENAI_API_KEY") == "sk-own");
        CHECK(files::read_if_exists(korvel.home / ".codex/config.toml") == replacement);
        korvel.apply();
        clear_relay_config(std::nullopt);
        CHECK(auth_field("OPENAI_API_KEY") == "sk-own");
    }
}

TEST_CASE("Korvel's key goes when the user takes only its provider's name out of \"config.toml\"") {
    struct Case {
        std::function<void()> clear;
        std::string written_since, left;
    };
    const auto clear = [] { clear_relay_config("custom"); };
    const Case cases[] = {
        {clear, "", "sk-own"},
        {clear, "sk-other", "sk-other"},
        {[] { clear_relay_config(std::nullopt); }, "sk-other", "sk-other"},
        {finish_clearing, "", "sk-own"},
        {finish_clearing, "sk-other", "sk-other"},
    };
    for (const auto& [clear, written_since, left] : cases) {
        Korvel korvel;
        korvel.home.write(".codex/auth.json", R"({"OPENAI_API_KEY":"sk-own"})");
        korvel.write_config("[model_providers.custom]\nname = \"the user's\"\n");
        korvel.apply();
        const auto config = korvel.config();
        korvel.write_config(config.substr(config.find('\n') + 1));
        if (!written_since.empty()) write_auth_json(written_since);

        clear();
        CHECK(auth_field("OPENAI_API_KEY") == left);
        CHECK_FALSE(read_status().active_provider);
        CHECK_FALSE(korvel.config().contains("local-token"));
        CHECK(korvel.config().contains("the user's"));
    }
}

TEST_CASE("the service can be switched off after the user has deleted Codex's folder") {
    Korvel korvel;
    korvel.apply();
    files::remove_tree(korvel.home / ".codex");
    CHECK_NOTHROW(clear_relay_config("custom"));
}

TEST_CASE("what is meant for a model on this computer never goes to OpenAI") {
    Korvel korvel;
    korvel.write_config("model_provider = 'ollama'\n");
    korvel.apply();
    korvel.home.write(".codex/state_5.sqlite", "");
    clear_relay_config(std::nullopt);
    const auto config = toml::parse(korvel.config());
    CHECK(config.root()["model_provider"].string() == "ollama");
    CHECK_FALSE(config.root()["model_providers"]["custom"].exists());
}

TEST_CASE("the user's key is kept as long as nobody can read Codex's file") {
    Korvel korvel;
    korvel.home.write(".codex/auth.json", R"({"OPENAI_API_KEY":"sk-own"})");
    korvel.apply();
    korvel.home.write(".codex/auth.json", "{broken");
    clear_relay_config(std::nullopt);
    korvel.home.write(".codex/auth.json", "{}");
    finish_clearing();
    CHECK(auth_field("OPENAI_API_KEY") == "sk-own");

    korvel.apply();
    files::remove_file(korvel.home / ".codex/auth.json");
    korvel.home.write(".codex/auth.json/in the way", "");
    clear_relay_config(std::nullopt);
    files::remove_tree(korvel.home / ".codex/auth.json");
    finish_clearing();
    CHECK(auth_field("OPENAI_API_KEY") == "sk-own");
}

TEST_CASE("a linked auth.json stays a link") {
    Korvel korvel;
    korvel.home.write("dotfiles/auth.json", "{}");
    files::make_folders(korvel.home / ".codex");
    std::filesystem::create_symlink(korvel.home / "dotfiles/auth.json",
                                    korvel.home / ".codex/auth.json");
    korvel.apply();
    CHECK(korvel.home.read("dotfiles/auth.json").contains("local-token"));
    clear_relay_config(std::nullopt);
    CHECK(korvel.home.read("dotfiles/auth.json") == "");
    CHECK(korvel.apply().has_api_key);
}

TEST_CASE("the status names what has drifted since the service was applied") {
    struct Case {
        std::string replaced, by, drift;
    };
    const Case cases[] = {
        {"provider = \"custom\"", "provider = 7", R"(["modelProviderMismatch"])"},
        {"[model_providers.custom]", "[model_providers.else]", R"(["providerMissing"])"},
        {"/v1", "/v1/", R"(["baseUrlMismatch"])"},
        {"local-token", "", R"(["bearerTokenMismatch"])"},
        {"local-token", "other", R"(["bearerTokenMismatch"])"},
        {"wire_api = ", "wire_api ", "[]"},
    };
    Korvel korvel;
    for (const auto& [replaced, by, drift] : cases) {
        CAPTURE(by);
        korvel.write_config("");
        korvel.apply();
        auto text = korvel.config();
        text.replace(text.find(replaced), replaced.size(), by);
        korvel.write_config(text);

        const auto status = read_status();
        CHECK(json::to_text(status.link_drift) == drift);
        CHECK(status.applied_via == "direct");
        CHECK(status.config_readable == (drift != "[]"));
    }
}

TEST_CASE("limits of an earlier version leave a configuration that is ours") {
    constexpr std::string_view ours =
        "model_provider = 'custom'\n[model_providers.custom.http_headers]\nx-korvel-client = 'x'\n";
    struct Case {
        std::string_view limits;
        std::optional<std::uint64_t> chosen;
        bool leave;
    };
    const Case cases[] = {
        {"model_context_window = 1000000\nmodel_auto_compact_token_limit = 900000\n", {}, true},
        {"model_context_window = 1000001\nmodel_auto_compact_token_limit = '900000'\n", {}, false},
        {"model_context_window = 1000000\n", 300'000, false},
    };
    for (const auto& [limits, chosen, leave] : cases) {
        Korvel korvel;
        if (chosen) {
            korvel.shell.settings()
                .file("settings.json")
                .set("codex.contextWindowOverride", *chosen);
        }
        const auto before = std::string(limits) + std::string(ours);
        korvel.write_config(before);
        retire_stale_top_keys_on_startup(korvel.app);
        CHECK(korvel.config() == (leave ? ours : before));
    }
}
