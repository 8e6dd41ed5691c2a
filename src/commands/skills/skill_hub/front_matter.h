#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/failure.h"

// Reads the metadata of skills, which is written in YAML.
namespace desktop_lib::commands::skill_hub {

// A text in YAML. It is shared, because short aliases can repeat a long text so often that copies
// would fill the memory.
using YamlText = std::shared_ptr<const std::string>;

struct YamlEntry {
    std::string_view key;
    YamlText text;  // Null for lists and mappings.
};

// Returns the entries with these keys in the top-level mapping. All values become texts: 42 is
// "42". Throws a Failure with an English message if the text isn't YAML, contains several
// documents, or isn't a mapping.
std::vector<YamlEntry> read_yaml_mapping(std::string_view text,
                                         std::initializer_list<std::string_view> keys);

// The metadata at the start of a SKILL.md:
//
//     ---
//     name: code-review
//     description: Reads a change as a stranger would.
//     ---
struct SkillFrontmatter {
    std::string name, description;
};

// Reads the metadata in the text of a SKILL.md. Throws a Failure with an English message.
SkillFrontmatter parse_frontmatter(std::string_view skill_file);

inline constexpr std::size_t most_skill_file_bytes = 2 << 20;
// Returns the metadata of the skill in this folder, or nothing if it is missing or invalid.
std::optional<SkillFrontmatter> read_frontmatter(const std::filesystem::path& folder);

}  // namespace desktop_lib::commands::skill_hub
