#include "commands/codex/home.h"

#include "base/codex_environment.h"
#include "base/files.h"
#include "base/paths.h"
#include "base/text.h"

namespace desktop_lib::commands::codex {

Path codex_dir() {
    const auto* chosen = std::getenv("CODEX_HOME");
    return chosen ? Path(chosen) : effective_codex_dir();
}

Path effective_codex_dir() {
    const auto home = codex_environment::home();
    if (!home) throw Failure("无法定位用户主目录");
    return *home;
}

Path user_skills_root() {
    const auto home = paths::home_folder();
    if (!home) throw Failure("无法定位当前用户目录，请检查系统账户设置");
    return *home / ".agents/skills";
}

namespace {

// Returns the number in a name such as "state_5.sqlite".
std::optional<std::uint32_t> generation_of(std::string_view name) {
    constexpr std::string_view start = "state_", end = ".sqlite";
    if (!name.starts_with(start) || !name.ends_with(end)) return {};
    if (name.size() <= start.size() + end.size()) return {};
    return text::to_number<std::uint32_t>(
        name.substr(start.size(), name.size() - start.size() - end.size()));
}

}  // namespace

Path state_db_path(const Path& codex_home) {
    auto newest = codex_home / "state_5.sqlite";
    std::optional<std::uint32_t> highest;
    for (const auto& entry : files::entries_or_none(codex_home)) {
        const auto number = generation_of(entry.filename().native());
        if (!number || (highest && *number < *highest)) continue;
        highest = number;
        newest = entry;
    }
    return newest;
}

Path model_catalog_path() {
    return codex_dir() / ".korvel-model-catalog.json";
}

Path resolve_link(const Path& path) {
    return files::info(path, files::Links::refuse) ? paths::canonical(path) : path;
}

namespace {

constexpr std::size_t most_backups = 10;

// Returns the index of the backup to delete. What only the user can have written (`user_part`) has
// to remain in at least one backup. So this function chooses the oldest backup that contains
// nothing of this kind, or the same as an older backup.
std::size_t most_dispensable(const std::vector<Path>& backups, UserPart user_part) {
    std::set<std::string> kept;
    for (std::size_t i = 0; i + 1 < backups.size(); ++i) {
        const auto part = user_part(files::read_if_exists(backups[i]).value_or(""));
        if (part.empty() || !kept.insert(part).second) return i;
    }
    // Each backup contains something different that the user has written. Keep the first backup,
    // which may be from before Korvel's first change, and delete the second.
    return 1;
}

bool same_content(const Path& a, const Path& b) {
    const auto one = files::info(a), other = files::info(b);
    return one && other && one->size == other->size && files::read(a) == files::read(b);
}

void prune(const Path& folder, const std::string& source_name, UserPart user_part) {
    std::vector<Path> backups;
    for (auto& entry : files::entries(folder)) {
        const auto name = entry.filename().native();
        if (name.starts_with(source_name + ".") && name.ends_with(".bak") &&
            files::is_file(entry)) {
            backups.push_back(std::move(entry));
        }
    }
    // The names contain the time, always with the same number of digits, so this puts the oldest
    // first.
    std::ranges::sort(backups);

    const auto remove = [&](std::size_t index) {
        std::error_code ignored;
        std::filesystem::remove(backups[index], ignored);
        backups.erase(backups.begin() + static_cast<std::ptrdiff_t>(index));
    };
    // Delete older backups with the same content as the newest one. Korvel often makes backups of
    // the same few texts, which would otherwise push out all others.
    for (std::size_t i = backups.size() - 1; i-- > 0;) {
        if (same_content(backups[i], backups.back())) remove(i);
    }
    while (backups.size() > most_backups) remove(most_dispensable(backups, user_part));
}

// Runs `work`. If that fails, throws a Failure with the message `text`, in which the system's
// reason replaces the braces.
template <class F>
void with_text(fmt::format_string<const std::string&> text, F&& work) {
    try {
        work();
    } catch (const SystemFailure& failure) {
        const auto reason = failure.message();
        throw Failure(fmt::format(text, reason));
    }
}

}  // namespace

void backup_file_in(const Path& folder, const Path& source, UserPart user_part) {
    std::error_code missing;
    if (!std::filesystem::exists(source, missing)) return;

    const auto name = paths::text_of(paths::name_of(source).value_or("file"));
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const auto ns = std::chrono::duration_cast<std::chrono::nanoseconds>(now).count();

    with_text("创建备份目录失败: {}", [&] { files::make_private_folder(folder); });
    with_text("备份失败: {}",
              [&] { files::copy(source, folder / fmt::format("{}.{}.bak", name, ns)); });
    with_text("读取备份目录失败: {}", [&] { prune(folder, name, user_part); });
}

void backup_file(const Path& source, UserPart user_part) {
    backup_file_in(codex_dir() / ".korvel-backups", source, user_part);
}

}  // namespace desktop_lib::commands::codex
