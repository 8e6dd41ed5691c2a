/*
 * Takes one thread through several changes of provider and checks which items remain in its
 * history after each. The test writes a rollout file record by record, changes it with
 * make_history_readable and restore_history, and reads it back through history_of. Each step
 * builds on the file that the steps before it have left, so their order matters.
 */
#include "commands/codex/rollout/readable_history.h"

#include <doctest/doctest.h>

#include "commands/codex/rollout/history.h"
#include "support/test_home.h"

namespace desktop_lib::codex_rollout {

TEST_CASE("a conversation leaves a provider without what only that one can read") {
    const TestHome home;
    const auto rollout = home / "rollout.jsonl";
    // The ordinal of the next record. It goes up with each call of `add`, so the last record has
    // `number - 1`.
    int number = 0;
    const auto add = [&](std::string_view type, std::string_view payload) {
        files::append(rollout,
                      fmt::format(R"({{"timestamp":"t","ordinal":{},"type":"{}","payload":{}}})"
                                  "\n",
                                  number++, type, payload));
    };
    // Later records belong to this provider, until the next call.
    const auto use = [&](std::string_view provider) {
        add("event_msg",
            fmt::format(
                R"({{"type":"thread_settings_applied","thread_settings":{{"model_provider_id":"{}"}}}})",
                provider));
    };
    // Joins the types in order, each with a space after it, so an item too many or in the wrong
    // place fails the comparison.
    const auto types = [&] {
        std::string all;
        for (const auto& item : history_of(rollout).items) {
            all += json::parse(item.text)["type"].text() + " ";
        }
        return all;
    };
    constexpr auto thought = R"({"type":"reasoning","encrypted_content":"x"})";
    constexpr auto compacted =
        R"({"replacement_history":[{"type":"compaction","encrypted_content":"x"}]})";

    use("own");
    add("response_item", thought);
    use("korvel");
    add("response_item", thought);
    add("response_item", R"({"type":"reasoning","encrypted_content":null})");
    add("response_item", R"({"type":"message"})");
    const auto size = std::filesystem::file_size(rollout);
    make_history_readable(rollout, "korvel");
    // One of three reasoning items is left. The one without encrypted content has to go too.
    CHECK(types() == "reasoning message ");
    CHECK(std::filesystem::file_size(rollout) == size);

    add("compacted", compacted);
    // The replacement history takes the place of all items before it.
    CHECK(types() == "compaction ");
    make_history_readable(rollout, "korvel");
    // "x" isn't a summary that Korvel has sealed, so a message with a note replaces it.
    CHECK(types() == "message ");
    CHECK(history_of(rollout).number == number - 1);

    // Returning to the provider and leaving it again doesn't make the file longer.
    const auto readable = home.read("rollout.jsonl");
    restore_history(rollout);
    CHECK(types() == "compaction ");
    make_history_readable(rollout, "korvel");
    CHECK(home.read("rollout.jsonl") == readable);

    use("own");
    add("response_item", thought);
    restore_history(rollout);
    make_history_readable(rollout, "korvel");
    CHECK(types() == "message reasoning ");

    // The reasoning that the service of "own" has encrypted stays, even if the thread leaves
    // "korvel" several times.
    for (int i = 0; i < 2; ++i) {
        use("korvel");
        // Unlike reasoning, a tool call stays and loses only its encrypted member.
        add("response_item", R"({"type":"function_call","encrypted_function_args":"x"})");
        make_history_readable(rollout, "korvel");
    }
    CHECK(types() == "message reasoning function_call function_call ");
    CHECK_FALSE(history_of(rollout).items.back().text.contains("encrypted"));
}

}  // namespace desktop_lib::codex_rollout
