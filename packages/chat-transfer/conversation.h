#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/records.h"

// The format in which a conversation is sent to another device: its events, its attachments and
// where it comes from. The code that exports and imports conversations defines the kinds of events
// and what they contain.
namespace korvel_chat_transfer {

namespace json = korvel::json;

inline constexpr auto format_name = "korvel-chatpack";
inline constexpr std::uint32_t format_version = 1;

// Where an event was created: the device, and the ids of Codex's thread and item on that device.
struct Origin {
    std::string device_id;
    std::optional<std::string> native_thread_id, native_item_id;

    static constexpr auto fields = std::tuple{
        json::required("deviceId", &Origin::device_id),
        json::left_out("nativeThreadId", &Origin::native_thread_id),
        json::left_out("nativeItemId", &Origin::native_item_id),
    };
    bool operator==(const Origin&) const = default;
};

// One item of a conversation.
struct PortableEvent {
    std::string event_id, conversation_id, branch_id;
    std::vector<std::string> parent_event_ids;  // the events that it directly follows
    std::uint64_t sequence = 0;
    std::string created_at;  // RFC 3339
    std::string kind;
    json::Value payload;
    Origin origin;
    std::string content_hash;  // of the payload

    static constexpr auto fields = std::tuple{
        json::required("eventId", &PortableEvent::event_id),
        json::required("conversationId", &PortableEvent::conversation_id),
        json::required("branchId", &PortableEvent::branch_id),
        json::defaulted("parentEventIds", &PortableEvent::parent_event_ids),
        json::required("sequence", &PortableEvent::sequence),
        json::required("createdAt", &PortableEvent::created_at),
        json::required("kind", &PortableEvent::kind),
        json::required("payload", &PortableEvent::payload),
        json::required("origin", &PortableEvent::origin),
        json::required("contentHash", &PortableEvent::content_hash),
    };
    bool operator==(const PortableEvent&) const = default;
};

struct SourceDescriptor {
    std::string device_id, kind, platform;
    std::optional<std::string> codex_version, history_mode;

    static constexpr auto fields = std::tuple{
        json::required("deviceId", &SourceDescriptor::device_id),
        json::required("kind", &SourceDescriptor::kind),
        json::required("platform", &SourceDescriptor::platform),
        json::left_out("codexVersion", &SourceDescriptor::codex_version),
        json::left_out("historyMode", &SourceDescriptor::history_mode),
    };
};

// The project to which a conversation belongs on the device from which it was exported.
struct ProjectDescriptor {
    std::optional<std::string> id;
    std::string name;
    std::vector<std::string> roots;

    static constexpr auto fields = std::tuple{
        json::left_out("id", &ProjectDescriptor::id),
        json::required("name", &ProjectDescriptor::name),
        json::left_out("roots", &ProjectDescriptor::roots),
    };
};

// An attachment of a conversation. Its file in the chat package has the digits of `sha256` as its
// name.
struct BlobDescriptor {
    std::string sha256;  // with "sha256:" in front, or without
    std::uint64_t bytes = 0;
    std::optional<std::string> media_type, file_name;

    static constexpr auto fields = std::tuple{
        json::required("sha256", &BlobDescriptor::sha256),
        json::required("bytes", &BlobDescriptor::bytes),
        json::left_out("mediaType", &BlobDescriptor::media_type),
        json::left_out("fileName", &BlobDescriptor::file_name),
    };
};

// Whether Codex can continue an imported conversation: yes, but parts may be missing; yes, with
// everything; or no.
enum class Compatibility { native_compatible, lossless_converted, view_only };
constexpr auto json_names(Compatibility) {
    return std::array{
        json::named("native-compatible", Compatibility::native_compatible),
        json::named("lossless-converted", Compatibility::lossless_converted),
        json::named("view-only", Compatibility::view_only),
    };
}

// One version of a conversation. Continuing the conversation on any device leads to a new version.
struct PortableConversation {
    std::string format = format_name;
    std::uint32_t version = format_version;
    std::string conversation_id;  // the same on all devices and in all versions
    std::string title;
    std::string snapshot_id;                     // identifies this version's content
    std::vector<std::string> base_snapshot_ids;  // the versions that this one continues
    std::vector<std::string> heads;              // the events that nothing follows
    Compatibility compatibility = Compatibility::lossless_converted;
    SourceDescriptor source;
    std::optional<ProjectDescriptor> project;
    std::vector<PortableEvent> events;
    std::vector<BlobDescriptor> blobs;
    std::string created_at;  // RFC 3339

    static constexpr auto fields = std::tuple{
        json::required("format", &PortableConversation::format),
        json::required("formatVersion", &PortableConversation::version),
        json::required("conversationId", &PortableConversation::conversation_id),
        json::required("title", &PortableConversation::title),
        json::required("snapshotId", &PortableConversation::snapshot_id),
        json::defaulted("baseSnapshotIds", &PortableConversation::base_snapshot_ids),
        json::defaulted("heads", &PortableConversation::heads),
        json::required("compatibility", &PortableConversation::compatibility),
        json::required("source", &PortableConversation::source),
        json::left_out("project", &PortableConversation::project),
        json::defaulted("events", &PortableConversation::events),
        json::defaulted("blobs", &PortableConversation::blobs),
        json::required("createdAt", &PortableConversation::created_at),
    };
};

}  // namespace korvel_chat_transfer
