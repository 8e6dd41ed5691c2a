#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/failure.h"

// The little that skills need of YAML.
namespace desktop_lib::commands::skill_hub {

// A few letters can refer to a long text again and again: all of them share it.
using YamlText = std::shared_ptr<const std::string>;

struct YamlEntry {
    std::string_view key;
    YamlText text;  // absent for lists and mappings
};

// The entries with these keys in the mapping that the text holds, none below them. Every value
// counts as text: 42 is "42". Fails with an English reason when the text is no YAML, holds several
// documents or something other than a mapping.
std::vector<YamlEntry> read_yaml_mapping(std::string_view text,
                                         std::initializer_list<std::string_view> keys);

// What a SKILL.md says about itself at its beginning:
//
//     ---
//     name: code-review
//     description: Reads a change as a stranger would.
//     ---
struct SkillFrontmatter {
    std::string name, description;
};

// Fails with an English reason.
SkillFrontmatter parse_frontmatter(std::string_view skill_file);

inline constexpr std::size_t most_skill_file_bytes = 2 << 20;
// Of the skill in this folder; nothing when its file tells nothing.
std::optional<SkillFrontmatter> read_frontmatter(const std::filesystem::path& folder);

}  // namespace desktop_lib::commands::skill_hub
