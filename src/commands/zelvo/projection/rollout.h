#pragma once

#include <filesystem>
#include <limits>
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"

// Reads the files in which Codex records a thread, and returns the thread as a list of events: one
// for each message of the user or the assistant, and one with a title for each step that Codex
// took.
namespace desktop_lib::commands::zelvo_codex {

// Codex can import only messages. So when Korvel imports a thread from another device, it turns
// every other event into a message whose text is a JSON object. The object contains the event's
// kind and payload under this key.
inline constexpr auto carried_event = "$korvelChatTransferEventV1";

struct ProjectedEvent {
    // "user.message", "codex.assistant-message" or "codex.tool-completed". Threads that were
    // imported from another device may contain other kinds.
    std::string kind;
    json::Value payload;     // its keys are sorted
    std::int64_t at_ms = 0;  // 0 if the file contains no time
};

// A picture of a thread that is being exported to another device.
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
// If Korvel doesn't know the type of an item in Codex's files, the event's payload contains the
// item itself under this key.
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

// Returns the newest `max_events` events of a thread. `rollout` is the newest of the files in which
// Codex has recorded the thread. Leaves out what can't be read, and never throws.
RolloutProjection project_rollout_full(const std::filesystem::path& rollout,
                                       const std::optional<MediaContext>& media,
                                       std::size_t max_events, UnknownItems unknown);

// Returns only the 600 newest events of a thread, which is enough for showing the thread on a
// phone.
RolloutProjection project_rollout(const std::filesystem::path& rollout,
                                  const std::optional<MediaContext>& media);

// Returns the event for a single message in Codex's files. `type` is "user_message" or
// "agent_message". With this function, Korvel recognizes messages that were imported from another
// device.
std::optional<ProjectedEvent> event_of_message(std::string_view type, const std::string& text,
                                               const std::optional<MediaContext>& media);

}  // namespace desktop_lib::commands::zelvo_codex
