#include "commands/codex/catalog/zelvo_models.h"

#include <doctest/doctest.h>

using namespace desktop_lib;
using namespace commands::zelvo_models;

TEST_CASE("an entry of Codex's model list becomes an option when it can be chosen") {
    const std::pair<std::string, std::string> cases[] = {
        {R"({"model":"a","displayName":" ","hidden":false,"isDefault":true})",
         R"({"id":"a","name":"a","efforts":[],"defaultEffort":"medium"})"},
        {R"({"slug":"b","displayName":"B","supportedReasoningEfforts":
             [{"reasoningEffort":"low"},{"effort":"high"},{"reasoningEffort":null,"effort":"x"}]})",
         R"({"id":"b","name":"B","efforts":["low","high"],"defaultEffort":"low"})"},
        {R"({"model":"c","hidden":true})", "null"},
        {R"({"model":null,"slug":"d"})", "null"},
        {R"("e")", "null"},
    };
    for (const auto& [entry, expected] : cases) {
        CAPTURE(entry);
        CHECK(json::to_text(option_of(json::parse(entry))) == expected);
    }
}

TEST_CASE("the defaults of a configuration count only when they say something") {
    const std::pair<std::string, std::string> cases[] = {
        {"model = 'a'\nmodel_reasoning_effort = 'low'", R"({"model":"a","effort":"low"})"},
        {"model = ' '\nmodel_reasoning_effort = 3", R"({"model":null,"effort":null})"},
        {"model = 'a'\nbroken", R"({"model":null,"effort":null})"},
    };
    for (const auto& [config, expected] : cases) {
        CHECK(json::to_text(config_defaults(config)) == expected);
    }
}
