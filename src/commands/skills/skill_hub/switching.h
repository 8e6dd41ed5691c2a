#pragma once

#include <string>
#include <vector>

#include "base/toml/document.h"
#include "commands/skills/skill_hub/store.h"

// Which skills Codex uses. Its "config.toml" names those that are switched off:
//
//     [[skills.config]]
//     path = "/home/me/.agents/skills/code-review/SKILL.md"
//     enabled = false
//
// Codex itself also writes `name = "code-review"` in place of the path. Without an entry a skill is
// on, so switching it on removes what names it. Everything here takes the skill's folder and fails
// in sentences for the user.
namespace desktop_lib::commands::skill_hub {

// The file as it stands; empty when there is none.
toml::Document read_codex_config();

// An entry of those.
struct SkillEntry;

// For looking at many skills.
class SkillSwitches {
 public:
    explicit SkillSwitches(const toml::Document& config);
    ~SkillSwitches();
    bool is_on(const Path& folder) const;

 private:
    std::vector<SkillEntry> entries_;
};

bool skill_enabled(const toml::Document& config, const Path& folder);

// Switches a skill that lies in the skills folder, whoever put it there.
void set_skill_hub_skill_enabled(const std::string& id, bool enabled);

// For whoever moves a skill: one that was switched off stays off at its new place, unless the file
// already says something about that. Takes the paths of the "SKILL.md". The old place keeps its
// entry.
void preserve_renamed_skill_disabled(const Path& old_file, const Path& new_file);

}  // namespace desktop_lib::commands::skill_hub
