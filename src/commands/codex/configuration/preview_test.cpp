#include "commands/codex/configuration/preview.h"

#include <doctest/doctest.h>

#include <ctime>

#include "base/text.h"
#include "commands/codex/configuration/applied_snapshot.h"
#include "commands/codex/configuration/hidden_config.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace commands::codex;

namespace {

CodexConfigFilePreview preview_of(std::string_view text) {
    const TestHome home;
    home.write("file", text);
    return read_preview_file(home / "file");
}

std::string shown(std::string_view text) {
    return preview_of(text).content;
}

constexpr std::string_view secret = "open-sesame-door";

// Returns the text with `secret` in place of each "$".
std::string with_secret(std::string_view text) {
    std::string result;
    for (const char c : text) (c == '$') ? result += secret : result += c;
    return result;
}

}  // namespace

TEST_CASE("a preview shows the beginning and end of long secrets and keeps their lines") {
    struct Case {
        std::string text, shown;
    };
    const Case cases[] = {
        {"api_key = \"sk-0123456789\"\r\nmodel = 'a'\r\n", "api_key = \"sk-0…6789\"\nmodel = 'a'"},
        {"a.'ID_Token'  =   'sk-0123456789'", "a.'ID_Token'  =   'sk-0…6789'"},
        {"password = \"  密码密码密码密码密  \"", "password = \"密码密码…码密码密\""},
        {"password = \"12345678\"", "password = \"••••\""},
        {"password = \"123\" # a long comment", "password = \"••••\""},
        {"password = \"\"", "password = \"\""},
        {"access_key = 1234567890 # work", "access_key = 1234…work"},
        {"#   token = \"sk-0123456789\"", "#   token = \"sk-0…6789\""},
        {"env = { A_TOKEN = 'sk-0123456789', B = 'b' } # c",
         "env = { A_TOKEN = 'sk-0…6789', B = 'b' } # c"},
        {"tokens = 1\nx-api-key = 2\nurl = \"pg://me:123@db/x\"",
         "tokens = 1\nx-api-key = ••••\nurl = \"pg://me:••••@db/x\""},
        {"url = \"https://a/mcp?x=1&api_key=abc#y\" # https://b/?key=abc\n"
         "args = [\"-y\", \"--api-key\", \"abc\", '--token=abc', \"-H\",\n"
         "  \"Authorization: Bearer abc\",\n  \"A_TOKEN=abc\", \"--region=eu\"]",
         "url = \"https://a/mcp?x=1&api_key=••••#y\" # https://b/?key=••••\n"
         "args = [\"-y\", \"--api-key\", \"••••\", '--token=••••', \"-H\",\n"
         "  \"Authorization: ••••\",\n  \"A_TOKEN=••••\", \"--region=eu\"]"},
        {"url = \"https://a/mcp/Xq7Lw0pZr9Vb3Nt5/sse\" # or sk-Xq7Lw0pZr9Vb3Nt5",
         "url = \"https://a/mcp/Xq7L…3Nt5/sse\" # or sk-X…3Nt5"},
        {R"({"tokens":{"id_token":"0123456789","n":1.50},"secret":[1],"apikey":null,"a":[{"token":5}]})",
         "{\n  \"a\": [\n    {\n      \"token\": \"••••\"\n    }\n  ],\n  \"apikey\": null,\n"
         "  \"secret\": \"••••\",\n  \"tokens\": {\n    \"id_token\": \"0123…6789\",\n    \"n\": "
         "1.5\n"
         "  }\n}"},
    };
    for (const auto& [text, expected] : cases) CHECK(shown(text) == expected);
}

TEST_CASE("no secret is shown, in whatever form it is written") {
    const std::string toml[] = {
        "[p.x]\nexperimental_bearer_token = \"$\" # not \"$\"",
        "[p.x]\nhttp_headers = { b = { \"Authorization\" = 'Bearer $' } }",
        "[s.x]\nenv = {\n  # the \"old\" one: A_TOKEN = '$'\n  A_TOKEN = \"$\",\n}",
        "api_key = \"\"\"\n$\n$\"\"\"\nx = 1",
        "api_key = '''\n$'''",
        "api_keys = [\n  \"$\", # $\n  { x = \"$\" },\n]\nx = 1",
        "api_key.value = \"$\"",
        "[a.secrets]\nvalue = \"$\"\n[a.secrets.more]\nvalue = \"$\"",
        "[[a.secrets]]\nvalue = \"$\"\n[[a.secrets]]\nvalue = \"$\"",
        "\"api\\u005fkey\" = \"$\"",
        "\"a = b.api_key\" = \"$\"",
        "'x' . \"p\\u0061ssword\" . y = [[\"$\"]]",
        "list = [ { x = [ { api_key = \"$\" } ] } ]",
        "\xef\xbb\xbf"
        "api_key = \"$\"",
        "# env = { A_TOKEN = \"$\", B = 1 } # secret: $",
        "x = \"#\" # {\"api_key\": \"$\"}",
        "[p.x]\nhttp_headers = { \"api-key\" = \"$\", \"x-api-key\" = \"$\" }",
        "args = [\n  \"--api-key\", # the \"old\" one\n  '$',\n  \"--api-key=$\",\n]",
        "args = [\"--header\", \"Authorization: Bearer $\", \"-e\", \"A_TOKEN=$\"]",
        "url = \"https://me:$@a/?x=1&apiKey=$\"",
        "args = [\"--header=Authorization: Bearer $\"]",
        "args = [\"-c\", \"A=b server --verbose --api-key $\", \"-c\", \"A=b DB_PASS=$ server\"]",
        "args = ['-c', 'curl -H \"Cookie: a=$\" https://a']",
        "[p.x.http_headers]\nCookie = \"a=$\"\nOcp-Apim-Subscription-Key = \"$\"",
        "[s.x]\nenv = { STRIPE_KEY = \"$\", GITHUB_PAT = \"$\", OTHER = \"$\" }",
        "args = [\"-u\", \"me:$\", \"--user=me:$\", \"--pin\", \"$\"]",
        "args = [\"https://$@a/\", \"-e\", \"NOTION=$\", \"-H\", \"X-Access: $\"]",
        "args = [\"sesame-6405C-Y1J6F-V067R-X060K-door\", \"sesamefbzbchrbrfdgngdoor\"]",
        "[s.x.env]\nDB_PASS = \"$\"\nOTHER = \"$\"",
        "[s.x.env]\n# OTHER = \"$\"\nA = \"b\"",
        "args = [\"-c\", \"OTHER=$ server\", \"-c\", \"export OTHER='$'; server\"]",
        "args = [\"-d\", \"{\\\"apiKey\\\":\\\"$\\\"}\"]",
    };
    for (const auto& form : toml) {
        const auto text = with_secret(form);
        CAPTURE(text);
        CHECK_FALSE(shown(text).contains("sesame"));
        CHECK_FALSE(HiddenConfig(toml::parse(text)).text().contains("sesame"));
        // The secret stays hidden if the file is broken before or after it, or cut off within it.
        const auto second_line = std::min(text.find('\n'), text.size());
        CHECK_FALSE(shown(std::string(text).insert(second_line, "\n[x")).contains("sesame"));
        CHECK_FALSE(shown(text + "\n= broken").contains("sesame"));
        CHECK_FALSE(shown("broken = \"\n" + text).contains("sesame"));
        CHECK_FALSE(shown(text.substr(0, text.rfind("door"))).contains("sesame"));
    }

    const std::string json[] = {
        R"({"OPENAI_API_KEY":"$","tokens":{"id_token":"$"}})",
        "{\n  \"OPENAI_API_KEY\"\n:\n\"$\",\n  \"auth_mode\": \"apikey\"\n}",
        R"({"api\u005fkey": {"x": ["$", {"y": "$"}]}, "b": 1})",
        R"([{"secret": ["\"]", "$"]}])",
    };
    for (const auto& form : json) {
        const auto text = with_secret(form);
        CAPTURE(text);
        CHECK_FALSE(shown(text).contains("sesame"));
        CHECK_FALSE(shown(text + ",").contains("sesame"));
        CHECK_FALSE(shown(text.substr(0, text.rfind("door"))).contains("sesame"));
    }
}

TEST_CASE("what is known to be harmless stays readable") {
    constexpr auto text = R"(model = "gpt-5.1-codex-max-2025-11-19"
preferred_auth_method = "apikey"
developer_instructions = "The primary key: id. Never write a password: ask."
# See https://host/docs for auth: it is "one" page. NOTE: not if x == production
[model_providers.custom]
env_key = "OPENAI_API_KEY"
requires_openai_auth = false
http_headers = { x-korvel-client = "desktop" }
env_http_headers = { X-Key = "MY_KEY" }
[mcp_servers.x]
args = ["-y", "@scope/mcp-server@1.2.3", "--port", "8080", "-e", "GITHUB_TOKEN", "ghcr.io/a/b",
  "HOST=https://a/b", "git+ssh://git@a/b", "qwen3-235b-a22b-instruct", "status == active",
  "mcp-server-git==2025.1.14"]
env = { HOME = "/home/me", HOST = "https://a/b", LEVEL = "info" })";
    CHECK(shown(text) == text);
}

TEST_CASE("a preview tells what can't be read and cuts long files off") {
    const TestHome home;
    CHECK(json::to_text(read_preview_file(home / "no")) ==
          fmt::format(R"({{"path":"{}/no","exists":false,"readable":false,"content":"",)"
                      R"("error":null,"truncated":false,"lineMarks":[]}})",
                      home.path().native()));

    const auto folder = read_preview_file(home.path());
    CHECK(folder.exists);
    CHECK_FALSE(folder.readable);
    CHECK(folder.error == "读取失败: 这是一个文件夹，不是文件");

    const auto cut = preview_of("x = 1\n" + std::string(200 * 1024, '#'));
    CHECK(cut.truncated);
    CHECK(cut.content.size() == 128 * 1024 + std::string_view("\n\n…").size());
    CHECK(cut.content.ends_with("#\n\n…"));
}

TEST_CASE("broken files can't stall the preview") {
    const auto repeated = [](std::string_view part) {
        std::string text = "=\n";
        while (text.size() < 128 * 1024) text += part;
        return text;
    };
    const auto start = std::clock();
    for (const auto* part : {"a:[", "a:\"b", "[a]\nb=", "api_key:{", "\n", "a:\"\"\"", "\\u=\"",
                             "'=", "\"", "\n[\n", "\n[a", "a=1\n"}) {
        CAPTURE(part);
        CHECK(shown(repeated(part)).size() > 0);
    }
    // This counts only the processor time of this test, so other programs don't slow it down.
    CHECK(std::clock() - start < 5 * CLOCKS_PER_SEC);
}

namespace {

// Puts each mark in front of its line: "+" for expected, "-" for mismatch.
std::string marked(std::string_view content, const std::vector<CodexConfigLineMark>& marks) {
    std::vector<std::string> lines;
    for (const auto line : text::lines(content)) lines.push_back(fmt::format(" {}", line));
    for (const auto& mark : marks) {
        lines[mark.line - 1][0] = mark.level == MarkLevel::expected ? '+' : '-';
    }
    return fmt::format("{}", fmt::join(lines, "\n"));
}

std::string marked_config(std::string_view content) {
    return marked(content, config_line_marks(content));
}

}  // namespace

TEST_CASE("lines of config.toml are marked by what Korvel takes care of") {
    const TestHome home;
    CHECK(marked_config(R"(model_provider = "relay"
disable_response_storage = "true"
[model_providers."relay"]
name = "Mine"
base_url = "https://a"
wire_api = "chat"
requires_openai_auth = true
experimental_bearer_token = "••••"
[model_providers.relay.http_headers]
name = "x"
[profiles.x]
name = "x"
model_provider = "other")") == R"(+model_provider = "relay"
-disable_response_storage = "true"
+[model_providers."relay"]
+name = "Mine"
+base_url = "https://a"
-wire_api = "chat"
-requires_openai_auth = true
 experimental_bearer_token = "••••"
 [model_providers.relay.http_headers]
 name = "x"
 [profiles.x]
 name = "x"
+model_provider = "other")");

    // Another program has written this provider, so its lines have no marks. They get marks once
    // Korvel has recorded that it wrote a provider with the same id, "custom".
    constexpr auto config = R"(model_provider = "custom"
[model_providers.custom]
name = "Other"
base_url = "https://me:••••@relay.example/v1"
requires_openai_auth = false)";
    CHECK(config_line_marks(config).empty());
    record_applied_config({.base_url = "https://me:pass@relay.example/v1",
                           .api_key = "sk",
                           .provider_name = "Korvel"});
    CHECK(marked_config(config) == R"(+model_provider = "custom"
+[model_providers.custom]
-name = "Other"
+base_url = "https://me:••••@relay.example/v1"
+requires_openai_auth = false)");
    CHECK(config_line_marks("model_provider = \"custom\"\n\n…").empty());
}

TEST_CASE("lines of auth.json are marked by the key that was applied") {
    const TestHome home;
    constexpr auto auth = R"({
  "OPENAI_API_KEY": "sk",
  "auth_mode": "chatgpt"
})";
    const auto marks = [&] { return marked(auth, auth_line_marks(auth)); };
    constexpr auto unfit = R"( {
-  "OPENAI_API_KEY": "sk",
-  "auth_mode": "chatgpt"
 })";

    CHECK(marks() == unfit);
    home.write(".codex/auth.json", auth);
    CHECK(marks() == R"( {
+  "OPENAI_API_KEY": "sk",
-  "auth_mode": "chatgpt"
 })");
    record_applied_config({.base_url = "https://a", .api_key = "another"});
    CHECK(marks() == unfit);
}
