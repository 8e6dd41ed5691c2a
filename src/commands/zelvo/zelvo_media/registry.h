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

// Returns whether a thread that works in the folder `root` may show this file. Allowed are files in
// `root`, pictures that Codex has drawn, and Codex's own temporary files, but no links that lead
// elsewhere. `root` may be empty.
bool path_allowed(const Path& path, const std::string& root, const std::optional<Path>& codex_home);

// Returns a handle for the file and a description. Returns nothing if the thread may not show the
// file, or if it isn't a media file.
std::optional<CodexMediaRef> register_media(const Path& path, const std::string& root,
                                            const std::optional<Path>& codex_home,
                                            const std::string& codex_thread_id);

// Adds media to the payload of a timeline event, under this key. Returns the payload with sorted
// keys, as all payloads have.
json::Object with_media(json::Object payload, std::string_view key, json::Array media);

struct Delivery {
    Path path;
    CodexMediaRef media;
};
// Returns the file behind a handle. Throws if its thread doesn't belong to these projects. The
// message is for the phone's user.
Delivery resolve_for_delivery(const std::string& handle, const zelvo_codex::Projects& projects,
                              const Path& state_db, const std::optional<Path>& codex_home);

}  // namespace desktop_lib::commands::zelvo_media
