/*
 * Turns values into canonical JSON text and hashes that text. `snapshot_id` copies the fields that
 * count into the private structs below, encodes them and passes the result to `content_hash`,
 * which hashes what `canonical_json` returns. An event takes part through its stored content hash,
 * not its payload, so a snapshot id covers the payloads only if each event's hash has been checked
 * as well.
 */
#include "chat-transfer/identity.h"

#include "base/crypto.h"

namespace korvel_chat_transfer {

namespace {

struct EventIdentity {
    std::string event_id;
    std::vector<std::string> parent_event_ids;
    std::string content_hash;

    static constexpr auto fields = std::tuple{
        json::required("eventId", &EventIdentity::event_id),
        json::required("parentEventIds", &EventIdentity::parent_event_ids),
        json::required("contentHash", &EventIdentity::content_hash),
    };
};

struct BlobIdentity {
    std::string sha256;
    std::uint64_t bytes = 0;

    static constexpr auto fields = std::tuple{
        json::required("sha256", &BlobIdentity::sha256),
        json::required("bytes", &BlobIdentity::bytes),
    };
};

// The key names and the version are part of the hashed text. Renaming a key or adding a field
// changes the snapshot ids, so that ids stored earlier no longer match.
struct LogicalIdentity {
    std::uint32_t version = 1;
    std::string conversation_id;
    std::vector<EventIdentity> events;
    std::vector<BlobIdentity> blobs;

    static constexpr auto fields = std::tuple{
        json::required("formatVersion", &LogicalIdentity::version),
        json::required("conversationId", &LogicalIdentity::conversation_id),
        json::required("events", &LogicalIdentity::events),
        json::required("blobs", &LogicalIdentity::blobs),
    };
};

}  // namespace

std::string canonical_json(const json::Value& value) {
    return json::write(value, json::Keys::sorted);
}

std::string content_hash(const json::Value& value) {
    return "sha256:" + korvel::crypto::sha256_hex(canonical_json(value));
}

std::string snapshot_id(const std::string& conversation_id,
                        const std::vector<PortableEvent>& events,
                        const std::vector<BlobDescriptor>& blobs) {
    LogicalIdentity identity{.conversation_id = conversation_id};
    for (const auto& event : events) {
        identity.events.push_back({event.event_id, event.parent_event_ids, event.content_hash});
    }
    // Sort the attachments by digest, so that their order doesn't change the returned hash.
    std::multimap<std::string_view, std::uint64_t> sorted;
    // A multimap keeps equal digests, so a digest that is listed twice also counts twice. The keys
    // are views into `blobs`, which outlives the map.
    for (const auto& blob : blobs) sorted.emplace(blob.sha256, blob.bytes);
    for (const auto& [sha256, bytes] : sorted) {
        identity.blobs.push_back({std::string(sha256), bytes});
    }
    return content_hash(json::encode(identity));
}

}  // namespace korvel_chat_transfer
