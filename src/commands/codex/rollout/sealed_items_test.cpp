/*
 * Checks `readable` on single items, first against the exact JSON expected for each, then on a
 * compact form with answers to quote.
 */
#include "commands/codex/rollout/sealed_items.h"

#include <doctest/doctest.h>

namespace desktop_lib::codex_rollout {

TEST_CASE("what only one service can read leaves a conversation, the rest stays") {
    struct Case {
        std::string item;
        // Nothing means that the item can stay, and an empty text that it has to be left out.
        std::optional<std::string> expected;
    };
    // The first three only mention encryption in a text, a longer type name or an array, so they
    // stay. The expected objects have sorted keys.
    const Case cases[] = {
        {R"({"type":"message","content":[{"type":"input_text","text":"\"encrypted_content\""}]})",
         {}},
        {R"({"type":"compaction_trigger"})", {}},
        {R"(["encrypted_content"])", {}},
        {R"({"type":"reasoning","encrypted_content":null,"summary":[]})", ""},
        {R"({"type":"function_call","name":"f","encrypted_content":"x"})",
         R"({"name":"f","type":"function_call"})"},
        {R"({"output":[{"type":"encrypted_content","encrypted_content":"x"},{"type":"input_image"}]})",
         R"({"output":[{"text":"Only another service can read this part.","type":"input_text"},)"
         R"({"type":"input_image"}]})"},
    };
    for (const auto& [item, expected] : cases) {
        CAPTURE(item);
        CHECK(readable(json::Outline::of(item)->root(), {}) == expected);
    }

    const auto compaction = R"({"type":"compaction","encrypted_content":"x"})";
    const auto note = readable(json::Outline::of(compaction)->root(), {"one", "two"});
    CHECK(json::parse(*note)["role"] == "user");
    // The line feeds are still escaped, because `note` is JSON text.
    CHECK(note->contains("The assistant's last answers from that time:\\n\\none\\n\\ntwo"));
}

}  // namespace desktop_lib::codex_rollout
