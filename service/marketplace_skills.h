#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

// The skills that the stand-in for the skill marketplace offers: a thousand invented ones.
namespace korvel::service {

struct Category {
    std::string key, name, name_en;
};

struct Publisher {
    std::string name, handle;
    bool verified;
    std::string source;  // "official", "enterprise", "community" or "clawhub"
};

struct Skill {
    std::string slug, name, summary, category;
    std::string topic, topic_name;  // The subcategory's key and name.
    Publisher publisher;
    bool needs_api_key, paid;
    std::string version;
    std::uint64_t downloads, installs, stars, score, updated;

    // Returns the files of that version of the skill, by their paths.
    std::map<std::string, std::string> files(const std::string& version) const;
};

const std::vector<Category>& categories();
std::vector<Skill> all_skills();

}  // namespace korvel::service
