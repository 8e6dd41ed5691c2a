/*
 * Works out the state of each installed skill from its folder, its owner record and the
 * marketplace's offer. `status_for` looks at the folder first, then reads the marker, and hashes
 * the folder's files only once the marker has proved usable. The same checksum class serves
 * packages in memory and folders on disk, so a checksum recorded at installation can be compared
 * with the folder later. The functions that write or delete don't take `mutation_lock` themselves,
 * so their callers have to hold it.
 */
#include "commands/skills/skill_hub/store.h"

#include "base/crypto.h"
#include "base/files.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/text.h"
#include "base/version.h"
#include "commands/codex/home.h"
#include "commands/skills/skill_hub/names.h"

namespace desktop_lib::commands::skill_hub {

// ---- Places

Path user_state_root() {
    return codex::user_skills_root().parent_path() / ".korvel-skill-hub";
}

Path staging_root(const Path& state_root) {
    return state_root / "staging";
}

Guarded<std::monostate>& mutation_lock() {
    // The lock holds no data, because the state is on the disk. It protects that state only if all
    // code that changes it takes the lock.
    static Guarded<std::monostate> lock({}, "技能安装服务暂时不可用，请重启 Korvel 后重试");
    return lock;
}

void log_io(std::string_view operation, const Path& path, const Failure& error) {
    log_line("skill_hub {} failed ({}): {}", operation, paths::text_of(path), error.message());
}

// ---- Owner records

namespace {

constexpr std::size_t most_marker_bytes = 16 << 10;

// The id becomes a file name: "code-review" gives "installs/code-review.json". It has to be
// validated before it gets here, as `check` does for `status_for`.
Path owner_record_path(const Path& state_root, std::string_view id) {
    return state_root / "installs" / fmt::format("{}.json", id);
}

}  // namespace

std::optional<OwnerMarker> read_marker_file(const Path& path) {
    constexpr auto unreadable = "无法读取本机 Skill 状态，请稍后重试";
    const auto info = io_step("read marker metadata", path, unreadable,
                              [&] { return files::info(path, files::Links::refuse); });
    // A missing, oversized or irregular file counts as no marker, so that `read_marker` can try
    // the other place. The size is checked before the text is loaded.
    if (!info || !info->is_file() || info->size > most_marker_bytes) return {};
    // Unlike invalid content, a failed read is thrown. Otherwise a skill that Korvel installed
    // would be reported as a path conflict.
    const auto text =
        io_step("read marker", path, unreadable, [&] { return files::read_text(path); });
    try {
        return json::read<OwnerMarker>(text);
    } catch (const Failure&) {
        return {};  // Ignore the file: Korvel didn't write it.
    }
}

std::optional<OwnerMarker> read_marker(const Path& state_root, const Path& folder,
                                       std::string_view id) {
    // The marker file is also used if the owner record exists but can't be parsed. A record that
    // parses wins, even if it holds another id.
    const auto marker = read_marker_file(owner_record_path(state_root, id));
    return marker ? marker : read_marker_file(folder / marker_file);
}

std::string marker_text(const OwnerMarker& marker) {
    return json::write(json::encode(marker), json::Keys::as_given, json::Layout::indented);
}

void write_owner_record(const Path& state_root, const OwnerMarker& marker) {
    constexpr auto not_saved = "无法保存 Skill 管理状态，请检查目录权限";
    const auto path = owner_record_path(state_root, marker.id);
    io_step("create install record root", path.parent_path(), not_saved,
            [&] { files::make_folders(path.parent_path()); });
    try {
        files::write_atomic(path, marker_text(marker));
    } catch (const Failure& failure) {
        log_line("skill_hub owner record write failed ({}): {}", marker.id, failure.message());
        throw Failure(not_saved);
    }
}

void remove_owner_record(const Path& state_root, std::string_view id) {
    const auto path = owner_record_path(state_root, id);
    io_step("remove install record", path, "无法更新 Skill 管理状态，请检查目录权限",
            [&] { files::remove_file(path); });
}

void remove_marker_file(const Path& folder) {
    const auto path = folder / marker_file;
    std::error_code ignored;  // The file may stay: it says the same as the owner record.
    if (files::is_file(path)) std::filesystem::remove(path, ignored);
}

// ---- Files

void discard(const Path& state_root, const Path& folder) {
    // A fresh name keeps this folder apart from others that are waiting in the staging folder.
    const auto waste = staging_root(state_root) / crypto::new_uuid();
    files::make_folders(waste.parent_path());
    files::rename(folder, waste);
    // If deleting fails, what is left goes back to its old place. An error while moving it back is
    // ignored, so that the caller gets the failure that came first.
    try {
        files::remove_tree(waste);
    } catch (const Failure&) {
        std::error_code ignored;
        std::filesystem::rename(waste, folder, ignored);
        throw;
    }
}

namespace {

// Computes the checksum of a package. The files have to be added in the order of their paths.
class PackageChecksum {
 public:
    // A file "SKILL.md" with the content "hi" is hashed as "SKILL.md\n2\nhi\n". The size marks
    // where the content ends, so content can't pass for the header of a next file. If this format
    // changes, recorded checksums no longer match and unchanged skills show as modified.
    void add(std::string_view path, std::string_view bytes) {
        hash_.add(fmt::format("{}\n{}\n", path, bytes.size()));
        hash_.add(bytes);
        hash_.add("\n");
    }
    std::string finish() { return "sha256:" + crypto::hex(hash_.finish()); }

 private:
    crypto::Sha256 hash_;
};

// Collects the paths of the files below `folder`.
void walk(const Path& root, const Path& folder, std::vector<std::string>& found) {
    const auto entries =
        io_step("scan installed directory", folder, "installed directory is not readable",
                [&] { return files::entries(folder); });
    for (const auto& entry : entries) {
        const auto info = files::info(entry, files::Links::refuse);
        if (!info) throw Failure("installed file metadata is not readable");
        if (info->is_folder()) {
            // Folders themselves aren't recorded, so adding or removing an empty one doesn't
            // change the checksum.
            walk(root, entry, found);
            continue;
        }
        // Cuts off the root and the slash after it: with the root "/s/a", "/s/a/docs/x.md" becomes
        // "docs/x.md". The root must not end in a slash.
        const auto path = entry.native().substr(root.native().size() + 1);
        // The marker file isn't part of the package, so hashing it would make the folder differ
        // from what was installed.
        if (path == marker_file) continue;
        if (!info->is_file() || info->size > most_file_bytes || !text::is_valid_utf8(path) ||
            !safe_package_path(path)) {
            throw Failure("installed package contains an unexpected file");
        }
        found.push_back(path);
        // 2048 files pass, and the 2049th stops the walk.
        if (found.size() > most_package_files) {
            throw Failure("installed package has too many files");
        }
    }
}

}  // namespace

std::string checksum_files(const std::vector<SkillPackageFile>& files) {
    std::vector<const SkillPackageFile*> sorted;
    for (const auto& file : files) sorted.push_back(&file);
    // Both checksum functions sort whole paths by their bytes, so "a-b" comes before "a/b".
    // Visiting folder by folder could give another order, and so another checksum.
    std::ranges::sort(sorted, {}, &SkillPackageFile::path);
    PackageChecksum checksum;
    for (const auto* file : sorted) checksum.add(file->path, file->bytes);
    return checksum.finish();
}

std::string checksum_folder(const Path& folder) {
    std::vector<std::string> found;
    walk(folder, folder, found);
    std::ranges::sort(found);
    if (!std::ranges::binary_search(found, "SKILL.md")) {
        throw Failure("installed package has no SKILL.md");
    }

    PackageChecksum checksum;
    std::uint64_t size = 0;
    for (const auto& path : found) {
        // Applies the limit and the refusal of links again, because the file may have changed
        // since the walk. Only one file's content is held at a time.
        const auto bytes = files::read(folder / path, most_file_bytes, files::Links::refuse);
        size += bytes.size();
        if (size > most_package_bytes) throw Failure("installed package is too large");
        checksum.add(path, bytes);
    }
    return checksum.finish();
}

bool is_intact(const Path& folder, const OwnerMarker& marker) {
    try {
        return checksum_folder(folder) == marker.checksum;
    } catch (const Failure&) {
        return false;
    }
}

// ---- Status

namespace {

// Has to run before the id is used in a path and before `state_of` dereferences the parsed
// version.
void check(const SkillCatalogIdentity& identity) {
    const bool is_valid = valid_id(identity.id) && valid_id(identity.skill_name) &&
                          Version::parse(identity.version) &&
                          (!identity.checksum || valid_checksum(*identity.checksum));
    if (!is_valid) throw Failure("技能目录数据无效，请稍后重试");
}

SkillState state_of(const Path& folder, const OwnerMarker& marker, const Version& installed,
                    const SkillCatalogIdentity& offered) {
    const auto name = marker.skill_name.value_or(marker.id);
    // The names are compared only if the offer has a checksum. The intact check comes last because
    // it reads all the files.
    if (!valid_id(name) || (offered.checksum && name != offered.skill_name) ||
        !is_intact(folder, marker)) {
        return SkillState::modified;
    }
    const bool same_package = !offered.checksum || offered.checksum == marker.checksum;
    if (same_package && marker.version == offered.version) return SkillState::current;
    // With 1.2.0 installed, an offer of 1.1.0 gives `newer_local`. An offer of 1.2.0 with another
    // checksum gives `update_available`, since neither version is greater.
    return installed > *Version::parse(offered.version) ? SkillState::newer_local
                                                        : SkillState::update_available;
}

}  // namespace

SkillInstallStatus status_for(const Path& skills_root, const Path& state_root,
                              const SkillCatalogIdentity& identity) {
    check(identity);
    const auto folder = skills_root / identity.id;
    // Starts as a conflict, so that each early return below reports a folder that can't be shown
    // to be Korvel's.
    SkillInstallStatus status{
        .id = identity.id,
        .state = SkillState::path_conflict,
        .install_path = paths::text_of(folder),
    };

    const auto info = io_step("read install target", folder, "无法检查本机 Skill，请稍后重试",
                              [&] { return files::info(folder, files::Links::refuse); });
    if (!info) status.state = SkillState::not_installed;
    if (!info || !info->is_folder()) return status;

    const auto marker = read_marker(state_root, folder, identity.id);
    if (!marker || marker->id != identity.id || !valid_checksum(marker->checksum)) return status;
    const auto installed = Version::parse(marker->version);
    if (!installed) return status;

    status.installed_version = marker->version;
    status.state = state_of(folder, *marker, *installed, identity);
    return status;
}

std::vector<SkillInstallStatus> skill_hub_status(const std::vector<SkillCatalogIdentity>& catalog) {
    const auto skills_root = codex::user_skills_root(), state_root = user_state_root();
    std::vector<SkillInstallStatus> statuses;
    // One invalid identity makes the whole call throw, without a partial list.
    for (const auto& identity : catalog) {
        statuses.push_back(status_for(skills_root, state_root, identity));
    }
    return statuses;
}

}  // namespace desktop_lib::commands::skill_hub
