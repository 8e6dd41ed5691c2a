#include "commands/codex/rollout/history.h"

#include "base/text.h"
#include "commands/codex/rollout/conversation.h"

namespace desktop_lib::codex_rollout {

namespace {

constexpr std::size_t many_bytes = 16 << 10;

// The newest answers.
class Answers {
 public:
    void take(const json::Outline::Place& item) {
        if (item["type"].string() != "message" || item["role"].string() != "assistant") return;
        std::string text;
        for (const auto& part : item["content"].items()) text += part["text"].string().value_or("");
        all.push_back(text::clamp_text(text, many_bytes));
        size_ += all.back().size();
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

History history_of(const std::filesystem::path& rollout) {
    History history;
    Answers answers;
    read_conversation(rollout, [&](const json::Outline& record) {
        const auto type = record.string({"type"});
        const auto content = record.root()["payload"];
        if (type == "response_item") {
            history.items.emplace_back(content.text());
            answers.take(content);
        }
        const auto replacement = content["replacement_history"];
        if (type == "compacted" && replacement.is_array()) {
            history.items.clear();
            for (const auto& item : replacement.items()) history.items.emplace_back(item.text());
            history.answers_before = answers.all;
        }
    });
    return history;
}

}  // namespace desktop_lib::codex_rollout
