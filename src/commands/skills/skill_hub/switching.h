#pragma once

#include <string>
#include <vector>

#include "base/toml/document.h"
#include "commands/skills/skill_hub/store.h"

// Reads and changes which skills Codex uses. Codex's "config.toml" lists the skills that are
// switched off:
//
//     [[skills.config]]
//     path = "/home/me/.agents/skills/code-review/SKILL.md"
//     enabled = false
//
// Codex itself also writes `name = "code-review"` instead of the path. A skill without an entry is
// on, so switching a skill on removes its entries. The message of a Failure is a sentence for the
// user.
namespace desktop_lib::commands::skill_hub {

// Returns Codex's configuration. It is empty if the file doesn't exist.
toml::Document read_codex_config();

// One of the `[[skills.config]]` entries.
struct SkillEntry;

// Reads the entries once, to look up many skills.
class SkillSwitches {
 public:
    explicit SkillSwitches(const toml::Document& config);
    ~SkillSwitches();
    bool is_on(const Path& folder) const;

 private:
    std::vector<SkillEntry> entries_;
};

bool skill_enabled(const toml::Document& config, const Path& folder);

// Switches a skill in the user's skills folder on or off, whether or not Korvel has installed it.
void set_skill_hub_skill_enabled(const std::string& id, bool enabled);

// Call this before replacing a skill with one that has a new name. If the old skill is switched
// off, also switches off the new one, unless the configuration already has an entry for the new
// one. Takes the paths of both "SKILL.md" files.
void preserve_renamed_skill_disabled(const Path& old_file, const Path& new_file);

}  // namespace desktop_lib::commands::skill_hub
