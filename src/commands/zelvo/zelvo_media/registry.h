#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/json/records.h"
#include "commands/zelvo/zelvo_codex/threads.h"

// The pictures and files of conversations that phones may fetch. A phone never sees a path: it asks
// by a handle that means something in this process only.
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

// Whether a conversation that works in the folder `root` may show this file: one below that folder,
// a picture that Codex has drawn, or one of Codex's own in the folder for temporary files. Links
// that lead elsewhere don't count. `root` may be empty.
bool path_allowed(const Path& path, const std::string& root, const std::optional<Path>& codex_home);

// Gives the file a handle. Nothing when the file is not allowed or no media.
std::optional<CodexMediaRef> register_media(const Path& path, const std::string& root,
                                            const std::optional<Path>& codex_home,
                                            const std::string& codex_thread_id);

// The payload of a timeline's event with its media under this key. Its keys come out sorted, as
// they are in all payloads.
json::Object with_media(json::Object payload, std::string_view key, json::Array media);

struct Delivery {
    Path path;
    CodexMediaRef media;
};
// The file behind a handle, if its conversation still belongs to the projects. Fails with the
// sentence that the phone shows.
Delivery resolve_for_delivery(const std::string& handle, const zelvo_codex::Projects& projects,
                              const Path& state_db, const std::optional<Path>& codex_home);

}  // namespace desktop_lib::commands::zelvo_media
