/*
 * Looks up and edits the entries in Codex's configuration that switch skills off.
 * `Skill::is_named_by` decides whether an entry means a skill, and lookups, edits and the
 * stripping of the configuration all rely on it. An edit gives `codex_config::edit` two functions:
 * one changes the document, the other reduces a text to the part that the edit must not touch.
 * These two have to agree, since an entry that the edit removes must also be missing from the
 * reduced text.
 */
#include "commands/skills/skill_hub/switching.h"

#include <ranges>

#include "base/files.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/text.h"
#include "commands/codex/configuration/codex_config.h"
#include "commands/codex/home.h"
#include "commands/skills/skill_hub/front_matter.h"
#include "commands/skills/skill_hub/names.h"

namespace desktop_lib::commands::skill_hub {

namespace {

constexpr auto not_toml = "本机配置文件格式无效，暂时无法管理 Skill 启用状态";
constexpr auto not_read = "无法读取 Skill 配置，请稍后重试";

std::optional<Path> real_path(const Path& path) {
    try {
        return paths::canonical(path);
    } catch (const Failure&) {
        return {};  // The path doesn't exist, so it has no real path.
    }
}

// The path of a skill as it was written, and with its links resolved. Codex's configuration may
// name a skill through a link, so two paths are equal if either form matches.
struct SkillPath {
    explicit SkillPath(const Path& path)
        : components(paths::components(path)), real(real_path(path)) {}

    std::vector<std::string> components;
    std::optional<Path> real;

    // Comparing components makes "skills//./alpha/" equal to "skills/alpha". The test of `real` is
    // needed because two paths that don't exist both have no real path, which would make them
    // equal.
    bool operator==(const SkillPath& other) const {
        return components == other.components || (real && real == other.real);
    }
};

}  // namespace

// Holds a path or a name, not both: the name is read only if there is no path. An entry with
// neither refers to no skill.
struct SkillEntry {
    // Without a boolean `enabled` the entry means on, so `enabled = 'false'`, which is a string,
    // doesn't switch a skill off.
    explicit SkillEntry(const toml::Item& item)
        : enabled(item["enabled"].boolean().value_or(true)) {
        if (const auto written = item["path"].string()) {
            path.emplace(*written);
        } else if (const auto text = item["name"].string()) {
            name = text::trim(*text);
        }
    }

    std::optional<SkillPath> path;
    std::optional<std::string> name;
    bool enabled;
};

namespace {

// A skill, with the paths and the name by which entries in Codex's configuration refer to it.
struct Skill {
    // The name in the front matter replaces the folder's name. If the folder "alpha" calls itself
    // "first-skill", an entry with `name = "alpha"` no longer refers to it.
    explicit Skill(const Path& folder)
        : folder(folder), file(folder / "SKILL.md"), name(paths::text_of(folder.filename())) {
        if (const auto about = read_frontmatter(folder)) name = text::trim(about->name);
    }

    SkillPath folder, file;
    std::string name;

    bool is_named_by(const SkillEntry& entry) const {
        // The path may name the folder or its "SKILL.md". An entry without a name doesn't match
        // here, because an empty optional differs from any string.
        return entry.path ? entry.path == folder || entry.path == file : entry.name == name;
    }
    bool is_named_by(const toml::Item& entry) const { return is_named_by(SkillEntry(entry)); }
};

const toml::Item& skill_entries(const toml::Document& config) {
    // Gives the function something to refer to when there are no usable entries. Readers then
    // treat all skills as on, while `set_skill_enabled_in_doc` throws for a wrong type.
    static const toml::Item none;
    const auto& entries = config.root()["skills"]["config"];
    return entries.kind() == toml::Kind::array_of_tables ? entries : none;
}

// Returns the part of Codex's configuration that must stay the same when this skill is switched on
// or off. Leaves out all entries for skills in the user's skills folder, and entries that refer to
// this skill by its name or through a link.
std::string stripped_skill_config(const std::string& text, const Path& folder) {
    const auto root = codex::user_skills_root();
    const Skill skill(folder);
    const auto is_managed = [&](const toml::Item& entry) {
        const auto path = entry["path"].string();
        return skill.is_named_by(entry) ||
               (path && (paths::is_inside(*path, root) || paths::leads_inside(*path, root)));
    };

    auto config = [&] {
        try {
            return toml::parse(text);
        } catch (const toml::ParseError&) {
            throw Failure(not_toml);
        }
    }();
    auto& skills = config.root()["skills"];
    if (!skills.is_table_or_inline()) return config.text();
    if (auto& entries = skills["config"]; entries.kind() == toml::Kind::array_of_tables) {
        entries.remove_if(is_managed);
        // Removes containers that have become empty. Switching off the first skill creates them,
        // and without this step the reduced texts before and after would differ. `entries` refers
        // to a removed item afterwards.
        if (entries.size() == 0) skills.remove("config");
    }
    if (skills.size() == 0) config.root().remove("skills");
    return config.text();
}

codex_config::Intent switch_as(std::string who, const Path& folder) {
    // Copies `folder`, because the function is used after `switch_as` has returned.
    const auto strip = [folder](const std::string& text) {
        return stripped_skill_config(text, folder);
    };
    return {.scope = codex_config::Projected{strip}, .who = std::move(who), .create_home = true};
}

[[noreturn]] void fail_for_user(const codex_config::EditError& error) {
    using enum codex_config::Step;
    switch (error.step) {
        case prepare:
            throw Failure("无法准备本机配置目录，请检查目录权限");
        case read:
            throw Failure(not_read);
        case parse:
            throw Failure(not_toml);
        case backup:
        case write:
            log_line("skill_hub Codex config write failed: {}", error.cause);
            throw Failure("无法更新 Skill 配置，请检查目录权限");
        case locked:
        case mutate:
        case verify:
            // These steps pass on the editor's own message instead of replacing it.
            throw Failure(error.message());
    }
}

void set_skill_enabled_in_doc(toml::Document& config, const Path& folder, bool enabled) {
    // An inline table such as `skills = {}` stays as it is and is refused by the next line.
    auto& skills = config.root().ensure_table("skills");
    if (!skills.is_table()) throw Failure("本机配置中的 skills 不是表，暂时无法修改");
    auto& entries = skills.ensure_array_of_tables("config");
    if (entries.kind() != toml::Kind::array_of_tables) {
        throw Failure("本机配置中的 skills.config 格式无效，暂时无法修改");
    }

    const Skill skill(folder);
    // Removes all entries for the skill, not just the last, so that an older one can't take effect
    // and repeated calls don't pile up entries.
    entries.remove_if([&](const toml::Item& entry) { return skill.is_named_by(entry); });
    if (enabled) return;
    auto& entry = entries.append_table();
    entry.set("path", paths::text_of(folder / "SKILL.md"));
    entry.set("enabled", false);
}

void inherit_renamed_skill_disabled(toml::Document& config, const Path& old_file,
                                    const Path& new_file) {
    const auto old_folder = paths::parent_of(old_file);
    if (!old_folder) throw Failure("无法定位旧 Skill 目录");
    const auto new_folder = paths::parent_of(new_file);
    if (!new_folder) throw Failure("无法定位新 Skill 目录");

    // Looks at the old folder on the disk for its name and links, so the folder must still be
    // there.
    if (skill_enabled(config, *old_folder)) return;
    const Skill skill(*new_folder);
    const bool is_decided =
        std::ranges::any_of(skill_entries(config).items(),
                            [&](const toml::Item& entry) { return skill.is_named_by(entry); });
    // Any entry for the new skill counts as a decision, even `enabled = true`. The old skill's
    // entry stays.
    if (!is_decided) set_skill_enabled_in_doc(config, *new_folder, false);
}

}  // namespace

toml::Document read_codex_config() {
    const auto path = codex::codex_dir() / "config.toml";
    try {
        // A missing file gives an empty document, in which all skills are on.
        return codex_config::read().value_or(toml::Document());
    } catch (const toml::ParseError& error) {
        log_line("skill_hub Codex config parse failed: {}", error.message());
        throw Failure(not_toml);
    } catch (const Failure& failure) {
        log_io("read Codex config", path, failure);
        throw Failure(not_read);
    }
}

SkillSwitches::SkillSwitches(const toml::Document& config) {
    // Resolves the links in the entries' paths now, so later changes to those links aren't
    // noticed.
    for (const auto& entry : skill_entries(config).items()) entries_.emplace_back(entry);
}
// Defined here because `SkillEntry` is incomplete in the header, and destroying the vector needs
// the whole type.
SkillSwitches::~SkillSwitches() = default;

bool SkillSwitches::is_on(const Path& folder) const {
    const Skill skill(folder);
    // Use the last entry that names the skill, as Codex does.
    const auto entry =
        std::ranges::find_if(entries_ | std::views::reverse,
                             [&](const SkillEntry& entry) { return skill.is_named_by(entry); });
    // A skill that no entry names is on. If an entry with `enabled = false` is followed by one
    // without `enabled`, the later one makes the skill on.
    return entry == entries_.rend() || entry->enabled;
}

bool skill_enabled(const toml::Document& config, const Path& folder) {
    return SkillSwitches(config).is_on(folder);
}

void set_skill_hub_skill_enabled(const std::string& id, bool enabled) {
    // The id becomes a folder name, so "..", "alpha/../beta" and an empty id have to be stopped
    // before the path is built.
    if (!safe_local_component(id)) throw Failure("Skill 标识无效，请刷新后重试");
    const auto folder = codex::user_skills_root() / id;
    if (!files::is_file(folder / "SKILL.md")) throw Failure("该 Skill 已不在本机，请刷新后重试");
    try {
        codex_config::edit(switch_as("desktop-skill-hub", folder),
                           [&](codex_config::Session& session) {
                               set_skill_enabled_in_doc(session.document, folder, enabled);
                           });
    } catch (const codex_config::EditError& error) {
        fail_for_user(error);
    }
}

void preserve_renamed_skill_disabled(const Path& old_file, const Path& new_file) {
    auto config = read_codex_config();
    const auto before = config.text();
    inherit_renamed_skill_disabled(config, old_file, new_file);
    // Tries the change on a copy first. If it makes no difference, the editor isn't started and
    // leaves no backup.
    if (config.text() == before) return;

    try {
        codex_config::edit(switch_as("desktop-cli-skill-rename", new_file.parent_path()),
                           [&](codex_config::Session& session) {
                               // Decides again on the session's document, because the file may
                               // have changed since the trial.
                               inherit_renamed_skill_disabled(session.document, old_file, new_file);
                           });
    } catch (const codex_config::EditError& error) {
        log_line("[desktop-cli] skill rename config failed: {}", error.debug_text());
        // The caller must give up the update when this is thrown. Otherwise the renamed skill
        // would be on.
        throw Failure("无法保留 Skill 的停用状态，本次更新未执行。请检查本机配置后重试。");
    }
}

}  // namespace desktop_lib::commands::skill_hub
