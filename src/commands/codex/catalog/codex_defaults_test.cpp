/*
 * Runs `update` on a small configuration with several selections, and compares the resulting text
 * or the error message with the expected outcome.
 */
#include "commands/codex/catalog/codex_defaults.h"

#include <doctest/doctest.h>

using namespace desktop_lib;
using namespace commands;

TEST_CASE("only what the menu offers becomes Codex's default") {
    struct Case {
        codex_defaults::Defaults selection;
        std::string outcome;
    };
    // In the second case the blank effort counts as none, so the model is removed and no effort is
    // added. The last case has no model, so its effort is checked against the default model "a",
    // which offers only "low".
    const Case cases[] = {
        {{"b", "high"},
         "model = \"b\"\nmodel_provider = 'mine'\nmodel_reasoning_effort = \"high\"\n"},
        {{std::nullopt, " "}, "model_provider = 'mine'\n"},
        {{"c", std::nullopt}, "请选择当前模型菜单中的模型。"},
        {{"a", "high"}, "该模型不支持所选思考强度，请重新选择。"},
        {{std::nullopt, "high"}, "该模型不支持所选思考强度，请重新选择。"},
    };
    for (const auto& [selection, outcome] : cases) {
        CAPTURE(outcome);
        codex_config::Session session{toml::parse("model = 'a'\nmodel_provider = 'mine'\n")};
        // The expected values match the configuration above, so each case gets past that
        // comparison and reaches the menu check.
        const codex_defaults::Request request = {
            .selection = selection,
            .expected = {"a", std::nullopt},
            .expected_provider = "mine",
            .menu = {{"a", "A", {"low"}, "low", true}, {"b", "B", {"low", "high"}, "low"}},
        };
        std::string result;
        try {
            codex_defaults::update(session, request);
            result = session.document.text();
        } catch (const Failure& failure) {
            result = failure.message();
        }
        CHECK(result == outcome);
    }
}
