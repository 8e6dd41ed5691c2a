/*
 * Checks a conversation and its attachments, and throws a Failure at the first rule that is
 * broken. `validate_conversation` first builds an index of the events by id, then uses it to check
 * the graph of parents, and finally recomputes the snapshot id. The order of these steps matters,
 * because later ones rely on what earlier ones have established. `validate_blobs` is separate,
 * because it needs the package's folder.
 */
#include "chat-transfer/validation.h"

#include <unordered_map>
#include <unordered_set>

#include "base/crypto.h"
#include "base/files.h"
#include "base/text.h"
#include "chat-transfer/identity.h"

namespace korvel_chat_transfer {

using korvel::Failure;
namespace files = korvel::files;
namespace text = korvel::text;

namespace {

using Index = std::unordered_map<std::string_view, const PortableEvent*>;

const PortableEvent* find(const Index& events, std::string_view id) {
    const auto found = events.find(id);
    return found == events.end() ? nullptr : found->second;
}

// Returns whether an event has content with which Codex can't continue a conversation. A
// conversation with such an event can only be viewed.
bool is_view_only(const json::Value& payload) {
    const auto* object = payload.object();
    return object && (object->find("native") || object->find("contentBlocks"));
}

// The index holds views and pointers into `conversation`, so it is valid only while the
// conversation lives and its events stay unchanged.
Index checked_events(const PortableConversation& conversation) {
    Index events;
    for (const auto& event : conversation.events) {
        if (text::trim(event.kind).empty()) {
            throw Failure("conversation contains an unsupported event kind");
        }
        if (event.conversation_id != conversation.conversation_id) {
            throw Failure("event belongs to another conversation");
        }
        if (content_hash(event.payload) != event.content_hash) {
            throw Failure("event content hash mismatch");
        }
        // `emplace` keeps the earlier event if the id is taken. Both hashes have been checked
        // against their payloads by then, so comparing them tells a repeated payload from a
        // different one.
        const auto [earlier, is_new] = events.emplace(event.event_id, &event);
        if (!is_new) {
            throw Failure(earlier->second->content_hash == event.content_hash
                              ? "duplicate event id"
                              : "event id collision");
        }
    }
    return events;
}

// Follows the parents depth first. Avoids recursion, because a chain of parents can be as long as
// the conversation.
bool has_cycle(const Index& events) {
    // An event is in progress while it is on `path`. Reaching such an event again closes a cycle,
    // as when an event names itself as its parent. Reaching a finished one is harmless: two
    // branches may share an ancestor.
    enum class Visit { in_progress, finished };
    struct Step {
        const PortableEvent* event;
        std::size_t next_parent = 0;
    };
    std::unordered_map<const PortableEvent*, Visit> visits;
    std::vector<Step> path;
    for (const auto& [id, start] : events) {
        if (visits.emplace(start, Visit::in_progress).second) path.push_back({start});
        while (!path.empty()) {
            // These references point into `path`, so they must not be used after the `push_back`
            // or `pop_back` below.
            auto& [event, next_parent] = path.back();
            if (next_parent == event->parent_event_ids.size()) {
                visits[event] = Visit::finished;
                path.pop_back();
                continue;
            }
            const auto* parent = find(events, event->parent_event_ids[next_parent++]);
            // Unknown parents are skipped here; `validate_conversation` rejects them afterwards.
            if (!parent) continue;
            const auto [visit, is_new] = visits.emplace(parent, Visit::in_progress);
            if (is_new) path.push_back({parent});
            if (!is_new && visit->second == Visit::in_progress) return true;
        }
    }
    return false;
}

// All heads and parents must be in the index, because the result of `find` is used without a
// check. `seen` counts an event once, even if several paths lead to it.
std::size_t count_reachable(const Index& events, const std::vector<std::string>& heads) {
    std::unordered_set<std::string_view> seen;
    std::vector<std::string_view> waiting(heads.begin(), heads.end());
    while (!waiting.empty()) {
        const auto id = waiting.back();
        waiting.pop_back();
        if (!seen.insert(id).second) continue;
        const auto& parents = find(events, id)->parent_event_ids;
        waiting.insert(waiting.end(), parents.begin(), parents.end());
    }
    return seen.size();
}

}  // namespace

void validate_conversation(const PortableConversation& conversation) {
    if (conversation.format != format_name || conversation.version != format_version) {
        throw Failure("unsupported chat transfer format");
    }
    if (text::trim(conversation.conversation_id).empty()) {
        throw Failure("conversation id is missing");
    }
    if (conversation.events.empty() || conversation.heads.empty()) {
        throw Failure("conversation has no events or heads");
    }

    const auto events = checked_events(conversation);
    const auto exists = [&](const std::string& id) { return events.contains(id); };
    if (has_cycle(events)) throw Failure("event graph contains a cycle");
    for (const auto& event : conversation.events) {
        if (!std::ranges::all_of(event.parent_event_ids, exists)) {
            throw Failure("invalid event parent");
        }
    }
    if (!std::ranges::all_of(conversation.heads, exists)) {
        throw Failure("conversation head does not exist");
    }
    // With the events e1, e2 and e3, where e1 is the parent of both others, the head e3 alone
    // reaches two of three events, so e2 would be lost and the conversation is refused.
    if (count_reachable(events, conversation.heads) != events.size()) {
        throw Failure("conversation contains events outside its declared heads");
    }

    // Works in one direction only: a conversation may be marked as view-only without having such
    // events.
    if (conversation.compatibility != Compatibility::view_only &&
        std::ranges::any_of(conversation.events, is_view_only, &PortableEvent::payload)) {
        throw Failure("conversation compatibility is inconsistent with its events");
    }
    // The snapshot id covers only the events' content hashes, which `checked_events` has compared
    // with the payloads.
    if (snapshot_id(conversation.conversation_id, conversation.events, conversation.blobs) !=
        conversation.snapshot_id) {
        throw Failure("snapshot hash mismatch");
    }
}

void validate_blobs(const std::filesystem::path& package,
                    const std::vector<BlobDescriptor>& blobs) {
    std::unordered_set<std::string_view> seen;
    for (const auto& blob : blobs) {
        std::string_view digest = blob.sha256;
        // Removing the prefix first makes a digest with it and the same digest without it count as
        // duplicates.
        if (digest.starts_with("sha256:")) digest.remove_prefix(7);
        const auto is_digit = [](unsigned char c) { return std::isxdigit(c) != 0; };
        // The digest becomes a file name below. Allowing only 64 hexadecimal digits keeps slashes
        // and dots out of the path.
        if (digest.size() != 64 || !std::ranges::all_of(digest, is_digit) ||
            !seen.insert(digest).second) {
            throw Failure("chat transfer blob descriptor is invalid");
        }

        const auto path = package / "blobs" / digest;
        const auto info = files::info(path);
        if (!info) throw Failure("chat transfer blob is missing");
        if (!info->is_file() || info->size != blob.bytes ||
            korvel::crypto::sha256_hex_of_file(path) != digest) {
            throw Failure("chat transfer blob hash mismatch");
        }
    }
}

}  // namespace korvel_chat_transfer
