/*
 * Replays a thread's records, oldest first, into the list of items that stand after the last one,
 * each with the provider that was in use when it was added. One callback updates all the state:
 * the current provider, the items and the newest answers. A compaction replaces the items gathered
 * so far, so the result depends on the order of the records. Long records are read unshortened,
 * because the items' JSON is copied out as it stands.
 */
#include "commands/codex/rollout/history.h"

#include "base/text.h"
#include "commands/codex/rollout/conversation.h"

namespace desktop_lib::codex_rollout {

namespace {

constexpr std::size_t many_bytes = 16 << 10;

// Collects the assistant's newest messages.
class Answers {
 public:
    void take(const json::Outline::Place& item) {
        if (item["type"].string() != "message" || item["role"].string() != "assistant") return;
        std::string text;
        for (const auto& part : item["content"].items()) text += part["text"].string().value_or("");
        all.push_back(text::clamp_text(text, many_bytes));
        size_ += all.back().size();
        // The newest message stays, however long it is. Messages of 10, 5 and 4 KiB exceed the
        // limit together, so the first is dropped and 9 KiB remain.
        while (all.size() > 1 && size_ > many_bytes) {
            size_ -= all.front().size();
            all.pop_front();
        }
    }

    std::deque<std::string> all;

 private:
    std::size_t size_ = 0;
};

}  // namespace

std::optional<std::string> provider_from(const json::Outline& record) {
    if (record.string({"payload", "type"}) != "thread_settings_applied") return {};
    return record.string({"payload", "thread_settings", "model_provider_id"});
}

History history_of(const std::filesystem::path& rollout) {
    History history;
    Answers answers;
    std::string provider;
    const auto take = [&](const json::Outline& record) {
        history.time = record.string({"timestamp"}).value_or("");
        history.number = record.value({"ordinal"}).value_or(nullptr).unsigned_integer();
        // This must come before items are added. Items already in the list keep their former
        // provider.
        if (auto next = provider_from(record)) provider = std::move(*next);

        const auto type = record.string({"type"});
        const auto content = record.root()["payload"];
        const auto add = [&](const json::Outline::Place& item) {
            history.items.push_back({std::string(item.text()), provider});
        };
        if (type == "response_item" && content["type"].string() != hidden_reasoning) {
            add(content);
            answers.take(content);
        }
        const auto replacement = content["replacement_history"];
        if (type == "compacted" && replacement.is_array()) {
            const auto former = std::exchange(history.items, {});
            for (const auto& item : replacement.items()) {
                // When Codex compacts a thread, some items stay unchanged. They still come from
                // their original provider, which may not be the current one.
                const auto kept = std::ranges::find(former, item.text(), &History::Item::text);
                if (kept != former.end()) {
                    history.items.push_back(*kept);
                } else {
                    add(item);
                }
            }
            // Copies the answers without clearing them, so a later compaction can still include
            // older ones when it replaces this copy.
            history.answers_before = answers.all;
        }
    };
    history.extent = read_conversation(rollout, take, LongRecords::keep);
    return history;
}

}  // namespace desktop_lib::codex_rollout
