#include "commands/zelvo/zelvo_media/registry.h"

#include <deque>
#include <unordered_map>

#include "base/crypto.h"
#include "base/guarded.h"
#include "base/paths.h"
#include "base/text.h"
#include "commands/zelvo/zelvo_media/probe.h"

namespace desktop_lib::commands::zelvo_media {

namespace {

constexpr std::size_t most_handles = 4096;
constexpr std::size_t handle_length = 32;

struct Entry {
    Path path;
    std::string codex_thread_id;
};

struct Registry {
    std::unordered_map<std::string, Entry> entries;
    std::deque<std::string> oldest_first;
};
// The handles by which phones can request files, protected by a lock. Don't hold the lock while
// reading files or databases, because other requests from phones would have to wait.
Guarded<Registry>& registry() {
    static Guarded<Registry> registry({}, "媒体登记表锁异常");
    return registry;
}

// Returns the handle by which phones can request the file at `path`. The handle is a hash with a
// secret that changes whenever Korvel starts. So nobody can guess the handle of a file, and handles
// from earlier runs are invalid.
std::string handle_of(const Path& path) {
    static const auto secret = crypto::random_bytes(32);
    return crypto::sha256_hex(secret + path.native()).substr(0, handle_length);
}

CodexMediaRef describe(const std::string& handle, const Path& path, const ProbedMedia& media) {
    return {handle,      display_name(path, media.mime), media.mime, media.size, media.width,
            media.height};
}

// The folders in which a thread's media may be.
struct MediaFolders {
    Path root, drawn_by_codex, temporary;

    bool contain(const Path& path) const {
        if (paths::is_inside(path, root) || paths::is_inside(path, drawn_by_codex)) return true;
        const auto folder = paths::parent_of(path);
        const auto name = paths::name_of(path);
        return folder && name && !temporary.empty() && paths::same(*folder, temporary) &&
               name->starts_with("codex-") && text::is_valid_utf8(*name);
    }
};

Path canonical_if_exists(const Path& path) {
    std::error_code missing;
    return std::filesystem::canonical(path, missing);
}

}  // namespace

bool path_allowed(const Path& path, const std::string& root,
                  const std::optional<Path>& codex_home) {
    const auto* temporary = std::getenv("TMPDIR");
    const MediaFolders folders{root, codex_home ? *codex_home / "generated_images" : Path(),
                               temporary ? temporary : "/tmp"};
    const bool goes_up = std::ranges::count(paths::components(path), "..") > 0;
    if (!path.is_absolute() || goes_up || !folders.contain(path)) return false;

    // Also check where links lead, because a repository can contain a link to the user's secrets.
    std::error_code error;
    const auto real_path = std::filesystem::canonical(path, error);
    if (error) return error == std::errc::no_such_file_or_directory;
    return MediaFolders{canonical_if_exists(folders.root),
                        canonical_if_exists(folders.drawn_by_codex),
                        canonical_if_exists(folders.temporary)}
        .contain(real_path);
}

std::optional<CodexMediaRef> register_media(const Path& path, const std::string& root,
                                            const std::optional<Path>& codex_home,
                                            const std::string& codex_thread_id) {
    if (!path_allowed(path, root, codex_home)) return {};
    const auto media = probe(path);
    if (!media) return {};

    const auto handle = handle_of(path);
    try {
        registry().with([&](Registry& registry) {
            const bool is_new =
                registry.entries.insert_or_assign(handle, Entry{path, codex_thread_id}).second;
            if (!is_new) return;
            registry.oldest_first.push_back(handle);
            if (registry.oldest_first.size() > most_handles) {
                registry.entries.erase(registry.oldest_first.front());
                registry.oldest_first.pop_front();
            }
        });
    } catch (const Failure&) {
        return {};
    }
    return describe(handle, path, *media);
}

json::Object with_media(json::Object payload, std::string_view key, json::Array media) {
    if (media.empty()) return payload;
    payload.set(key, std::move(media));
    return *json::parse(json::write(std::move(payload), json::Keys::sorted)).object();
}

Delivery resolve_for_delivery(const std::string& handle, const zelvo_codex::Projects& projects,
                              const Path& state_db, const std::optional<Path>& codex_home) {
    constexpr std::string_view digits = "0123456789abcdefABCDEF";
    if (handle.size() != handle_length || handle.find_first_not_of(digits) != handle.npos) {
        throw Failure("媒体标识非法");
    }
    const auto entry = registry().with([&](const Registry& registry) {
        const auto found = registry.entries.find(handle);
        if (found == registry.entries.end()) throw Failure("这个文件已经不可用");
        return found->second;
    });

    // Check again whether phones may get this file. The user's projects and the file may have
    // changed since the handle was created.
    const auto scope = zelvo_codex::codex_thread_scope(state_db, projects, entry.codex_thread_id);
    if (!scope || !path_allowed(entry.path, std::string(text::trim(scope->cwd)), codex_home)) {
        throw Failure("这个文件当前无法访问");
    }
    const auto media = probe(entry.path);
    if (!media) throw Failure("这个文件已经不可用");
    // Return the path with all links resolved. If the caller finds a link at this path, the file
    // was replaced after these checks, so the caller refuses to read it.
    return {canonical_if_exists(entry.path), describe(handle, entry.path, *media)};
}

}  // namespace desktop_lib::commands::zelvo_media
