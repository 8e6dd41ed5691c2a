#pragma once

#include <filesystem>
#include <limits>
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"

// Turns a thread's rollout files into timeline events: what the user and the assistant said, and a
// step with a title for each thing that Codex did.
namespace desktop_lib::commands::zelvo_codex {

// Codex imports nothing but messages. So when a chat package is imported, every other event becomes
// the text of a message: a JSON object with the event's kind and payload under this key.
inline constexpr auto carried_event = "$korvelChatTransferEventV1";

struct ProjectedEvent {
    // "user.message", "codex.assistant-message" or "codex.tool-completed". Events from another
    // device may have other kinds.
    std::string kind;
    json::Value payload;     // its keys are sorted
    std::int64_t at_ms = 0;  // 0 if the file contains no time
};

// The content of a picture, for a chat package.
struct ProjectedBlob {
    std::string sha256;
    std::string bytes;
    std::string mime;
    std::string name;
};

enum class MediaMode : std::uint8_t {
    register_handles,  // In "media": a handle and a description of each file.
    local_paths,       // In "mediaLocal": the paths of the files.
    blobs,  // For chat packages: digests in "mediaBlob", contents in `blobs`, and texts in full.
};
inline constexpr auto blob_media = "mediaBlob";
// The key for an item of unknown type, in the payload of its step.
inline constexpr auto unknown_item = "record";

// Where the pictures of a thread may be, and how events refer to them.
struct MediaContext {
    std::string codex_thread_id;
    std::string cwd;
    std::optional<std::filesystem::path> codex_home;
    MediaMode mode = MediaMode::register_handles;
};

struct RolloutProjection {
    std::vector<ProjectedEvent> events;  // oldest first
    std::vector<ProjectedBlob> blobs;    // Each content once, sorted by digest.
    bool truncated = false;              // Something was left out because of its size or number.
    bool incomplete = false;             // A part of the conversation is missing.
};

inline constexpr auto all_events = std::numeric_limits<std::size_t>::max();

enum class UnknownItems {
    leave_out,
    include,  // As steps with the type in their titles.
};

// Returns the newest `max_events` events of a thread. `rollout` is the last of the thread's files.
// Never throws: leaves out what can't be read.
RolloutProjection project_rollout_full(const std::filesystem::path& rollout,
                                       const std::optional<MediaContext>& media,
                                       std::size_t max_events, UnknownItems unknown);

// Returns the 600 newest events, for the start of a timeline.
RolloutProjection project_rollout(const std::filesystem::path& rollout,
                                  const std::optional<MediaContext>& media);

// Returns the event for a single "user_message" or "agent_message" in Codex's files. Used to
// recognize messages that Codex has imported.
std::optional<ProjectedEvent> event_of_message(std::string_view type, const std::string& text,
                                               const std::optional<MediaContext>& media);

}  // namespace desktop_lib::commands::zelvo_codex
