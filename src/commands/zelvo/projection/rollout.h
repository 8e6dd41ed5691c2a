#pragma once

#include <filesystem>
#include <limits>
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"

// What a conversation's rollout files tell, as items of a timeline: what the user and the assistant
// said, and a titled step for each thing that Codex did.
namespace desktop_lib::commands::zelvo_codex {

// Codex's importer takes nothing but messages: whatever else a conversation from another device
// holds is the text of one, an object with the event's kind and payload under this key.
inline constexpr auto carried_event = "$korvelChatTransferEventV1";

struct ProjectedEvent {
    // "user.message", "codex.assistant-message" or "codex.tool-completed", or what another device
    // has named it.
    std::string kind;
    json::Value payload;     // its keys are sorted
    std::int64_t at_ms = 0;  // 0 when the file doesn't tell
};

// The content of a picture that goes along.
struct ProjectedBlob {
    std::string sha256;
    std::string bytes;
    std::string mime;
    std::string name;
};

enum class MediaMode : std::uint8_t {
    register_handles,  // "media": what zelvo_media knows of each file
    local_paths,       // "mediaLocal": the paths
    blobs,  // `blob_media`: digests; the contents come beside the events, and texts whole
};
inline constexpr auto blob_media = "mediaBlob";
// What an item of a type that nobody knows yet says, in the payload of its step.
inline constexpr auto unknown_item = "record";

// Where the conversation's pictures may lie, and what becomes of them.
struct MediaContext {
    std::string codex_thread_id;
    std::string cwd;
    std::optional<std::filesystem::path> codex_home;
    MediaMode mode = MediaMode::register_handles;
};

struct RolloutProjection {
    std::vector<ProjectedEvent> events;  // oldest first
    std::vector<ProjectedBlob> blobs;    // each content once, in the order of their digests
    bool truncated = false;              // something was left out for its size or number
    bool incomplete = false;             // something that was said is missing
};

inline constexpr auto all_events = std::numeric_limits<std::size_t>::max();

enum class UnknownItems {
    leave_out,
    include,  // as steps that name their type
};

// Keeps the newest `max_events` of the whole conversation that this file ends. Never fails: what
// can't be read is left out.
RolloutProjection project_rollout_full(const std::filesystem::path& rollout,
                                       const std::optional<MediaContext>& media,
                                       std::size_t max_events, UnknownItems unknown);

// The 600 newest events, as timelines begin with them.
RolloutProjection project_rollout(const std::filesystem::path& rollout,
                                  const std::optional<MediaContext>& media);

// What a record of this type, "user_message" or "agent_message", with this text becomes. It finds a
// message again that came to Codex from elsewhere.
std::optional<ProjectedEvent> project_message(std::string_view type, const std::string& text,
                                              const std::optional<MediaContext>& media);

}  // namespace desktop_lib::commands::zelvo_codex
