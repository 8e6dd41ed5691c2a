/*
 * Decides how a received conversation relates to threads already on this computer. For each
 * registered thread that is still active, the code reads its events from disk, aligns them with
 * the record of the last transfer, and compares the two histories as graphs in which events name
 * their parents by id. The closest relation wins. Nothing is changed here, and a failure while
 * reading one thread ends the whole comparison.
 */
#include "commands/transfer/codex_transfer/merge.h"

#include <unordered_map>
#include <unordered_set>

#include "base/files.h"
#include "commands/transfer/codex_transfer/friendly.h"

namespace desktop_lib::commands::codex_transfer {

namespace merge {

namespace {

using Ids = std::unordered_set<std::string_view>;
using Index = std::unordered_map<std::string_view, const PortableEvent*>;

// Returns the ids of the heads and of all events before them.
Ids ancestors(const std::vector<std::string>& heads, const Index& events) {
    Ids seen;
    std::vector<std::string_view> waiting(heads.begin(), heads.end());
    while (!waiting.empty()) {
        const auto id = waiting.back();
        waiting.pop_back();
        const auto event = events.find(id);
        // The id goes into the set even if its event is unknown; there are just no parents to
        // follow. Skipping ids already seen also ends the loop if parents form a cycle.
        if (!seen.insert(id).second || event == events.end()) continue;
        const auto& parents = event->second->parent_event_ids;
        waiting.insert(waiting.end(), parents.begin(), parents.end());
    }
    return seen;
}

bool is_same_event(const PortableEvent& a, const PortableEvent& b) {
    // The hashes count only if both events have one. The other fields must match in either case.
    const bool hashed = !a.content_hash.empty() && !b.content_hash.empty();
    return (!hashed || a.content_hash == b.content_hash) && a.kind == b.kind &&
           a.payload == b.payload && a.parent_event_ids == b.parent_event_ids;
}

bool contains_all(const auto& ids, const std::vector<std::string>& wanted) {
    return std::ranges::all_of(
        wanted, [&](const auto& id) { return std::ranges::find(ids, id) != ids.end(); });
}

}  // namespace

Relation compare(const std::string& conversation_id, const std::vector<std::string>& local_heads,
                 const std::vector<PortableEvent>& local_events,
                 const PortableConversation& received) {
    if (conversation_id != received.conversation_id) return Relation::unrelated;
    // Holds views and pointers into both event lists, so it copies no events, but the lists must
    // outlive it.
    Index events;
    for (const auto* list : {&local_events, &received.events}) {
        for (const auto& event : *list) {
            const auto [known, is_new] = events.try_emplace(event.event_id, &event);
            // One id with two different contents means that the histories can't be matched by id,
            // so nothing after this could be relied on.
            if (!is_new && !is_same_event(*known->second, event)) return Relation::unrelated;
        }
    }

    // Heads are compared as sets, so their order doesn't matter.
    if (local_heads.size() == received.heads.size() && contains_all(received.heads, local_heads)) {
        return Relation::same;
    }
    const auto here = ancestors(local_heads, events), there = ancestors(received.heads, events);
    // With e1, e2 here and e1, e2, e3 there, the local head e2 is among the received ancestors, so
    // the result is newer_there. If e3 here faces x3 there, neither head is found on the other
    // side, but e1 is shared: branched. Without local heads, this check passes for any received
    // heads.
    if (contains_all(there, local_heads)) return Relation::newer_there;
    if (contains_all(here, received.heads)) return Relation::newer_here;
    const bool share = std::ranges::any_of(here, [&](auto id) { return there.contains(id); });
    return share ? Relation::branched : Relation::unrelated;
}

}  // namespace merge

namespace {

bool is_active(const Path& codex_home, const std::string& thread_id) {
    const auto database = open_state_db(codex_home);
    return friendly("compare_active_thread", "暂时无法比较电脑上的聊天记录，请稍后重试。", [&] {
        return database
            .first<bool>("SELECT EXISTS(SELECT 1 FROM threads WHERE id = ?1 AND archived = 0)",
                         {thread_id})
            .value();
    });
}

Relation relation_of(const Path& codex_home, const std::string& device_id,
                     const std::string& thread_id, const RegistryThread& entry,
                     const PortableConversation& received) {
    const auto thread = query_thread(codex_home, thread_id);
    // Taken before parsing and compared again afterwards, so that a thread which changes meanwhile
    // isn't judged by outdated events.
    const auto before = friendly("compare_metadata", "暂时无法读取电脑上的聊天记录，请稍后重试。",
                                 [&] { return rollout_state(thread); });
    auto parsed = parse_rollout(thread, entry.conversation_id, device_id, codex_home);
    const auto events = align_imported_prefix(std::move(parsed.events), &entry, thread, codex_home);
    constexpr auto changed = "电脑上的聊天记录刚刚发生变化，请重新导入。";
    if (friendly("compare_recheck", changed, [&] { return rollout_state(thread); }) != before) {
        throw Failure(changed);
    }

    std::vector<std::string> heads;
    // The last event is the only head, because a thread is read as a single line of events.
    if (!events.empty()) heads.push_back(events.back().event_id);
    return merge::compare(entry.conversation_id, heads, events, received);
}

}  // namespace

std::optional<RelatedThread> compare_registered_threads(const Path& codex_home,
                                                        const TransferRegistry& carriers,
                                                        const PortableConversation& received) {
    std::optional<RelatedThread> closest;
    for (const auto& [thread_id, entry] : carriers.threads) {
        if (!is_active(codex_home, thread_id)) continue;
        const auto relation =
            relation_of(codex_home, carriers.device_id, thread_id, entry, received);
        // Relies on the order of the enum's values. On a tie, the thread found first stays.
        if (!closest || relation < closest->relation) closest = {thread_id, relation};
    }
    return closest;
}

}  // namespace desktop_lib::commands::codex_transfer
