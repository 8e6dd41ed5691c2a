#include "commands/codex/configuration/codex_merge.h"

#include <doctest/doctest.h>

#include "support/failure_of.h"

using namespace desktop_lib;
using namespace commands::codex_merge;

namespace {

std::string verdict(const auto&... arguments) {
    return failure_of([&] { verify_preserved(arguments...); });
}

}  // namespace

TEST_CASE("an edit may not lose what is not its own") {
    struct Case {
        std::string before, after, verdict;
    };
    const Case cases[] = {
        {"[ tui ]\nx = 1\n", "[tui]\nx = 1\n", ""},
        {"# [tui]\n# x = 1\n", "", ""},
        {"[tui]\n[a]\n", "[a]\n", "有 1 个配置段没能保留下来"},
        {"[[tui]]\n", "[tui]\n", "有 1 个配置段没能保留下来"},
        {"approval_policy = 'never'\n", "", "有 1 个顶层配置项没能保留下来"},
        {"\"a b\" = 1\n[t]\n", "[t]\n'a b' = 1\n", "有 1 个顶层配置项没能保留下来"},
        {"model = 'a'\nprofile = 'b'\n", "", ""},
        {"\ufeffmodel = 'a'\nx = 1\n", "\ufeffx = 1\n", ""},
        {"", "[a]\n[a]\n[a]\n", "有 2 个重复的表头"},
        {"", "[[a]]\n[[a]]\n", ""},
        {"x = '''\n[gone]\ny = \"\"\"\n'''\nz = 1", "x = 0\nz = 1", ""},
        {"", "a = \n",
         "生成的配置无法解析：第 1 行第 5 个字符：这里应当是一个值；文字需要加英文引号"},
        {"[model_providers.custom.http_headers]\n", "", ""},
        {"model_providers.custom.env_key = 'X'\n", "", ""},
        {"[model_providers.custom]\n", "", "有 1 个配置段没能保留下来"},
    };
    for (const auto& [before, after, expected] : cases) {
        CAPTURE(before);
        CAPTURE(after);
        CHECK(verdict(before, after, "custom") == expected);
    }
}

TEST_CASE("lines that a valid file repeats may stay repeated") {
    const std::string text = "grid = [\n[1, 2],\n[1, 2],\n]\n[[x]]\n[x.sub]\n[[x]]\n[x.sub]\n[a]\n";
    CHECK(verdict(text, text, "custom") == "");
    CHECK(verdict(text, text + "[a]\n", "custom") == "有 1 个重复的表头");
}

TEST_CASE("a removal takes the named providers and keys only") {
    const std::string text =
        "old = 1\n[model_providers]\n[model_providers.custom]\n[model_providers.custom.query]\n"
        "[model_providers.customer]\n";
    const Removals removals{.provider_ids = {"custom"}, .top_keys = {"old"}};
    CHECK(verdict(text, "[model_providers.customer]", removals) == "");
    CHECK(verdict(text, "", removals) == "有 1 个配置段没能保留下来");
}

TEST_CASE("a provider table tells who wrote it") {
    const auto config = toml::parse(
        "[model_providers.a.http_headers]\nx-korvel-client = 'desktop'\n"
        "[model_providers.b]\nhttp_headers = { x-korvel-client = 'desktop-x' }\n"
        "[model_providers.c]\nhttp_headers = { x-korvel-client = 1 }\n");
    CHECK(config_written_by(config, "a") == "desktop");
    CHECK(config_written_by(config, "b") == "desktop-x");
    CHECK(config_written_by(config, "c") == std::nullopt);
    CHECK(config_written_by(config, "d") == std::nullopt);
}
