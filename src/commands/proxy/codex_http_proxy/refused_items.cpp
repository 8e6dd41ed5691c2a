#include "commands/proxy/codex_http_proxy/refused_items.h"

#include "base/sqlite.h"
#include "base/text.h"
#include "commands/codex/home.h"
#include "commands/codex/rollout/history.h"
#include "commands/codex/rollout/sealed_items.h"
#include "commands/proxy/codex_http_proxy/peeking.h"
#include "commands/proxy/codex_http_proxy/shared.h"

namespace desktop_lib::commands::codex_http_proxy {

using namespace std::chrono_literals;

namespace {

// Returns a number that identifies an item of a conversation at the service with this API key.
// Calculates it from the item's id and encrypted content if possible, because Codex sends these
// unchanged with every request.
std::size_t name_of(const std::string& key, const json::Outline::Place& item) {
    const auto names = fmt::format("{}{}", item["id"].text(), item["encrypted_content"].text());
    return std::hash<std::string>()(
        fmt::format("{} {}", key, names.empty() ? item.text() : std::string_view(names)));
}

bool every_service_may_read(const json::Outline::Place& item) {
    std::string room;
    const auto content = item["encrypted_content"].string_in(room);
    return content && content->starts_with(codex_rollout::summary_start);
}

}  // namespace

std::vector<json::Outline::Change> RefusedItems::changes_for(const std::string& key,
                                                             const json::Outline& request) const {
    std::vector<json::Outline::Change> changes;
    for (const auto& item : request.root()["input"].items()) {
        // `readable_` is empty until a service refuses an item, which is rare. Until then, don't
        // call `name_of` for each item, because long threads have thousands of them.
        const auto refused =
            readable_.empty() ? readable_.end() : readable_.find(name_of(key, item));
        if (refused != readable_.end()) {
            changes.push_back({item, refused->second});
        } else if (every_service_may_read(item)) {
            changes.push_back({item, *codex_rollout::readable(item, {})});
        }
    }
    return changes;
}

bool RefusedItems::learn(const std::string& key, const json::Outline& request,
                         const std::deque<std::string>& answers) {
    constexpr std::size_t many = 100'000;
    if (readable_.size() > many) readable_.clear();
    const auto take = [&](bool compact_forms) {
        bool any = false;
        for (const auto& item : request.root()["input"].items()) {
            if (codex_rollout::is_compact_form(item) != compact_forms) continue;
            auto readable = codex_rollout::readable(item, answers);
            if (!readable) continue;
            // If another request has added the item meanwhile, `emplace` keeps that entry.
            readable_.emplace(name_of(key, item), std::move(*readable));
            any = true;
        }
        return any;
    };
    // A compact form stands for the older part of a long thread, which is nowhere else in the
    // request, and the service may be able to read it. So replace compact forms only if the service
    // still refuses the request after all other items have been replaced.
    return take(false) || take(true);
}

namespace {

// Returns whether a service has refused a request because of an item that it can't read or find.
// Such errors contain the words below. Search the whole text, because some relay services pass on
// the message without its error code.
bool is_about_items(int status, std::string_view body) {
    constexpr std::string_view words[] = {"encrypted_content", "encrypted content", "Item with id"};
    // The message of a temporary error may mention a "compaction" for other reasons.
    const bool is_passing = status >= 500 || status == 429;
    return std::ranges::any_of(words, [&](auto word) { return body.contains(word); }) ||
           (!is_passing && body.contains("compaction"));
}

std::deque<std::string> answers_before_compaction(const std::optional<std::string>& thread_id) {
    if (!thread_id) return {};
    try {
        const auto threads =
            sqlite::Database::open_read_only(codex::state_db_path(codex::codex_dir()), 1500ms);
        const auto rollout = threads.first<std::string>(
            "select rollout_path from threads where id = ?1", {*thread_id});
        return codex_rollout::history_of(rollout.value_or("")).answers_before;
    } catch (const Failure&) {
        // Ignore the failure: the text that replaces the compacted part of the thread then doesn't
        // quote the assistant's last answers.
        return {};
    }
}

}  // namespace

Task<void> make_readable(ProxyShared& proxy, const std::string& key, Content& conversation) {
    if (!conversation.json) co_return;
    const auto changes = proxy.refused_items.with(
        [&](const RefusedItems& items) { return items.changes_for(key, *conversation.json); });
    if (changes.empty()) co_return;
    conversation = co_await work_on(conversation.bytes->size(),
                                    [&] { return changed(conversation, changes); });
}

Task<bool> learn_from_refusal(ProxyShared& proxy, const TurnMetadata& turn, const std::string& key,
                              const http::Body& conversation,
                              std::unique_ptr<http::Stream>& response) {
    // Accept every error status, because relay services may replace the original status.
    if (response->status < 400) co_return false;
    const auto refusal = co_await peek(response);
    if (!refusal || !is_about_items(response->status, *refusal)) co_return false;
    co_return co_await blocking([&] {
        const auto outline = json::Outline::of(*conversation);
        if (!outline) return false;
        std::deque<std::string> answers;
        if (text::contains(*conversation, "compaction")) {
            answers = answers_before_compaction(turn.thread_id);
        }
        return proxy.refused_items.with(
            [&](auto& items) { return items.learn(key, *outline, answers); });
    });
}

}  // namespace desktop_lib::commands::codex_http_proxy
