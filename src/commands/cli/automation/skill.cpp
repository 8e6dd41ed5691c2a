#include "commands/cli/automation/skill.h"

#include <mutex>

#include "base/failure.h"
#include "base/log.h"
#include "bridge/embedded.h"
#include "commands/cli/automation/launcher.h"
#include "commands/skills/skill_hub/switching.h"

namespace desktop_lib::commands::automation {

namespace {

std::mutex& skill_write() {
    static std::mutex mutex;
    return mutex;
}

OwnedFile skill_in(const std::string& folder) {
    return {user_home() / ".agents/skills" / folder / "SKILL.md",
            {.marker_lines = {"<!-- Managed by korvel-desktop-cli-v1. -->",
                              "<!-- Managed by korvel-desktop-dev-cli-v1. -->"},
             .has_own_folder = true,
             .is_link = "Skill 安装位置是已有链接，已保留原文件。",
             .is_foreign = "该 Skill 不是本应用安装的文件，已保留原文件。"}};
}

void replace_all(std::string& text, std::string_view old, std::string_view now) {
    for (std::size_t at = 0; (at = text.find(old, at)) != text.npos; at += now.size()) {
        text.replace(at, old.size(), now);
    }
}

bool is_installed(const SkillInstallation& installation, const OwnedFile& file) {
    return std::ranges::count(installation.installed_paths, file.path()) > 0;
}

}  // namespace

OwnedFile skill() {
    return skill_in(launcher_name());
}

namespace {

// Returns the skill file that earlier versions of Korvel installed under another name.
OwnedFile old_skill() {
    return skill_in(launcher_name() == "korvel" ? "korvel-desktop" : "korvel-desktop-dev");
}

}  // namespace

std::string skill_text(const std::string& launcher_name) {
    std::string text(embedded_file("korvel-skill.md"));
    // Replace the name of the skill and of the command, but not "Korvel", the name of the product.
    replace_all(text, "name: korvel\n", fmt::format("name: {}\n", launcher_name));
    replace_all(text, "korvel ", launcher_name + " ");
    return text;
}

SkillInstallation skill_installation() {
    SkillInstallation result;
    const auto current = skill(), old = old_skill();
    if (const auto text = current.read()) {
        if (current.owns(*text)) {
            result.installed_paths.push_back(current.path());
            result.update_available = *text != skill_text(launcher_name());
        } else {
            result.conflict = true;
        }
    }
    if (const auto text = old.read(); text && old.owns(*text)) {
        result.installed_paths.push_back(old.path());
        result.update_available = true;
    }
    return result;
}

void install_skill() {
    const std::scoped_lock lock(skill_write());
    const auto current = skill(), old = old_skill();
    const auto before = skill_installation();
    if (before.conflict) throw Failure("目标位置已有其他文件，已保留原文件。");

    // If the user has disabled the old skill in Codex, the renamed one has to stay disabled.
    if (is_installed(before, old) && !is_installed(before, current)) {
        skill_hub::preserve_renamed_skill_disabled(old.path(), current.path());
    }
    current.write(skill_text(launcher_name()));
    if (!is_installed(before, old)) return;
    try {
        old.remove();
    } catch (const Failure& failure) {
        log_line("[desktop-cli] legacy skill cleanup failed: {}", failure.message());
        throw Failure("新 Skill 已安装，但旧 Skill 未能移除。请检查文件访问权限后重试更新。");
    }
}

void uninstall_skill() {
    const std::scoped_lock lock(skill_write());
    const auto installation = skill_installation();
    // If Korvel's skill isn't installed but another file has its path, let `remove` throw the
    // Failure that says so.
    if (installation.installed_paths.empty()) return skill().remove();
    for (const auto& file : {skill(), old_skill()}) {
        if (is_installed(installation, file)) file.remove();
    }
}

}  // namespace desktop_lib::commands::automation
