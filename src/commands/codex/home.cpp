#include "commands/codex/home.h"

#include "base/files.h"
#include "base/paths.h"
#include "base/text.h"

namespace desktop_lib::commands::codex {

Path codex_dir() {
    if (const auto* chosen = std::getenv("CODEX_HOME")) return chosen;
    const auto home = paths::home_folder();
    if (!home) throw Failure("无法定位用户主目录");
    return *home / ".codex";
}

namespace {

// The number in "state_5.sqlite".
std::optional<std::uint32_t> generation_of(std::string_view name) {
    constexpr std::string_view start = "state_", end = ".sqlite";
    if (!name.starts_with(start) || !name.ends_with(end)) return {};
    if (name.size() <= start.size() + end.size()) return {};
    return text::to_number<std::uint32_t>(
        name.substr(start.size(), name.size() - start.size() - end.size()));
}

std::vector<Path> entries_or_none(const Path& folder) {
    try {
        return files::entries(folder);
    } catch (const SystemFailure&) {
        return {};
    }
}

}  // namespace

Path state_db_path(const Path& codex_home) {
    auto newest = codex_home / "state_5.sqlite";
    std::optional<std::uint32_t> highest;
    for (const auto& entry : entries_or_none(codex_home)) {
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

namespace {

constexpr std::size_t most_backups = 10;

void prune(const Path& folder, const std::string& source_name) {
    std::vector<Path> backups;
    for (auto& entry : files::entries(folder)) {
        const auto name = entry.filename().native();
        if (name.starts_with(source_name + ".") && name.ends_with(".bak")) {
            backups.push_back(std::move(entry));
        }
    }
    // The time in their names has the same number of digits, so the oldest come first.
    std::ranges::sort(backups);
    for (std::size_t i = 0; i + most_backups < backups.size(); ++i) {
        std::error_code ignored;
        std::filesystem::remove(backups[i], ignored);
    }
}

void copy_privately(const Path& source, const Path& copy) {
    std::error_code error;
    if (std::filesystem::copy_file(source, copy, error)) return files::make_private(copy);

    std::error_code ignored;
    if (error != std::errc::file_exists) std::filesystem::remove(copy, ignored);
    throw SystemFailure(error.value());
}

// Puts a sentence around the system's reason.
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

void backup_file_in(const Path& folder, const Path& source) {
    std::error_code missing;
    if (!std::filesystem::exists(source, missing)) return;

    const auto name = paths::text_of(paths::name_of(source).value_or("file"));
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const auto ns = std::chrono::duration_cast<std::chrono::nanoseconds>(now).count();

    with_text("创建备份目录失败: {}", [&] { files::make_private_folder(folder); });
    with_text("备份失败: {}",
              [&] { copy_privately(source, folder / fmt::format("{}.{}.bak", name, ns)); });
    with_text("读取备份目录失败: {}", [&] { prune(folder, name); });
}

void backup_file(const Path& source) {
    backup_file_in(codex_dir() / ".korvel-backups", source);
}

}  // namespace desktop_lib::commands::codex
