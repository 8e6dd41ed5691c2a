#include "commands/cli/automation/owned_file.h"

#include "base/files.h"
#include "base/paths.h"
#include "base/text.h"
#include "commands/cli/automation/control.h"

namespace desktop_lib::commands::automation {

namespace {

bool is_link(const Path& path) {
    const auto info = files::info(path, files::Links::refuse);
    return info && info->type == std::filesystem::file_type::symlink;
}

std::optional<std::string> read_text(const Path& path) {
    auto text = files::read_if_exists(path);
    if (text && !text::is_valid_utf8(*text)) throw Failure("文件不是 UTF-8 编码的文本");
    return text;
}

}  // namespace

bool OwnedFile::owns(std::string_view text) const {
    return std::ranges::any_of(text::lines(text), [&](std::string_view line) {
        return std::ranges::count(rules_.marker_lines, text::trim(line)) > 0;
    });
}

std::optional<std::string> OwnedFile::read() const {
    const bool leads_elsewhere = with_general_error(
        [&] { return is_link(path_) || (rules_.has_own_folder && is_link(path_.parent_path())); });
    if (leads_elsewhere) throw Failure(rules_.is_link);
    return with_general_error([&] { return read_text(path_); });
}

std::optional<std::string> OwnedFile::obstacle() const {
    if (is_link(path_)) return "目标位置是已有链接，已保留原文件。";
    try {
        const auto text = read_text(path_);
        if (!text || owns(*text)) return std::nullopt;
        return "目标位置已有其他文件，已保留原文件。";
    } catch (const Failure&) {
        return "无法读取目标位置，已保留原文件。";
    }
}

void OwnedFile::write(const std::string& text) const {
    read();
    auto obstacle = this->obstacle();
    if (!obstacle) {
        with_general_error([&] {
            files::make_folders(path_.parent_path());
            // Check again just before writing, because another program may have created the file
            // since the first check.
            files::write_atomic_if(path_, text, [&] { return !(obstacle = this->obstacle()); });
        });
    }
    if (obstacle) throw Failure(*obstacle);
}

void OwnedFile::remove() const {
    const auto text = read();
    if (!text) return;
    if (!owns(*text)) throw Failure(rules_.is_foreign);
    with_general_error([&] { files::remove_file(path_); });
    std::error_code not_empty;
    if (rules_.has_own_folder) std::filesystem::remove(path_.parent_path(), not_empty);
}

Path user_home() {
    const auto home = paths::home_folder();
    if (!home) throw Failure("无法定位用户目录");
    return *home;
}

}  // namespace desktop_lib::commands::automation
