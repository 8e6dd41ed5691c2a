#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/json/records.h"
#include "commands/zelvo/zelvo_codex/threads.h"

// The pictures and files of threads that phones may request. Instead of paths, phones get handles,
// which are valid only while this process runs.
namespace desktop_lib::commands::zelvo_media {

using Path = std::filesystem::path;

struct CodexMediaRef {
    std::string handle;
    std::string name;
    std::string mime;
    std::uint64_t size = 0;
    std::optional<std::uint32_t> width, height;

    static constexpr auto fields = std::tuple{
        json::required("handle", &CodexMediaRef::handle),
        json::required("name", &CodexMediaRef::name),
        json::required("mime", &CodexMediaRef::mime),
        json::required("size", &CodexMediaRef::size),
        json::left_out("width", &CodexMediaRef::width),
        json::left_out("height", &CodexMediaRef::height),
    };
};

// Returns whether phones may get this file from a thread with the working folder `root`. Allowed
// are files in `root`, pictures that Codex has drawn, and Codex's own temporary files, but no links
// that lead elsewhere. `root` may be empty.
bool path_allowed(const Path& path, const std::string& root, const std::optional<Path>& codex_home);

// Returns a handle for the file and a description. Returns nothing if the thread may not show the
// file, or if it isn't a media file.
std::optional<CodexMediaRef> register_media(const Path& path, const std::string& root,
                                            const std::optional<Path>& codex_home,
                                            const std::string& codex_thread_id);

// Adds a list of media files to the payload of a timeline event, as the value of `key`. The keys of
// the returned payload are sorted, as in all events.
json::Object with_media(json::Object payload, std::string_view key, json::Array media);

struct Delivery {
    Path path;
    CodexMediaRef media;
};
// Returns the file that a phone has requested by its handle. Throws if the file belongs to a thread
// outside of these projects. The failure's message is written for the phone's user.
Delivery resolve_for_delivery(const std::string& handle, const zelvo_codex::Projects& projects,
                              const Path& state_db, const std::optional<Path>& codex_home);

}  // namespace desktop_lib::commands::zelvo_media
