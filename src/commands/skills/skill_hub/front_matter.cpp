/*
 * Picks a few top-level entries out of YAML text with libyaml's event parser, and uses that to
 * read the name and description of a skill. `YamlEvents` holds one current event at a time, and
 * `read_yaml_mapping` takes keys and values from it in turn until the mapping ends.
 * `parse_frontmatter` cuts out the block between the `---` lines and requires both fields exactly
 * once, while `read_frontmatter` does the same for a folder and turns failures into nothing.
 */
#include "commands/skills/skill_hub/front_matter.h"

#include <yaml.h>

#include <algorithm>
#include <map>

#include "base/files.h"

namespace desktop_lib::commands::skill_hub {

namespace {

// Counts the lists and mappings open within one skipped key or value, without the top-level
// mapping: 64 nested lists pass, the 65th throws.
constexpr int most_levels = 64;

// Reads YAML as a sequence of events, such as "a list starts".
class YamlEvents {
 public:
    // Delegates to the private constructor first. The object then counts as constructed, so the
    // destructor frees the parser even if `next` throws here. libyaml doesn't copy the input, so
    // `text` must outlive this object.
    explicit YamlEvents(std::string_view text) : YamlEvents() {
        yaml_parser_set_input_string(&parser_, reinterpret_cast<const unsigned char*>(text.data()),
                                     text.size());
        next();
    }
    // A copy would free the same libyaml memory a second time.
    YamlEvents(const YamlEvents&) = delete;
    ~YamlEvents() {
        yaml_event_delete(&event_);
        yaml_parser_delete(&parser_);
    }

    yaml_event_type_t type() const { return event_.type; }

    // Frees the current event first, so pointers into it are invalid afterwards. Texts that are
    // still needed must be copied out before, as `take_scalar` does.
    void next() {
        yaml_event_delete(&event_);
        if (yaml_parser_parse(&parser_, &event_)) return;
        throw Failure(fmt::format("{} at line {} column {}",
                                  parser_.problem ? parser_.problem : "no YAML",
                                  parser_.problem_mark.line + 1, parser_.problem_mark.column + 1));
    }

    void expect(yaml_event_type_t type, const char* otherwise) {
        if (event_.type != type) throw Failure(otherwise);
        next();
    }

    // Reads a value. Returns the text of a scalar, also if an alias refers to it. Skips a list or
    // mapping and returns nothing.
    YamlText take_node() {
        // Whichever kind of node it reads, this leaves the first event after the node as the
        // current one, so that the caller can go straight on to the next key or value.
        if (type() == YAML_SEQUENCE_START_EVENT || type() == YAML_MAPPING_START_EVENT) {
            skip_container();
            return {};
        }
        YamlText text;
        if (type() == YAML_ALIAS_EVENT) {
            // `anchors_` contains scalars only, so an alias of a list or mapping gives null, just
            // as the list or mapping itself does.
            const auto known = anchors_.find(as_text(event_.data.alias.anchor));
            if (known != anchors_.end()) text = known->second;
        } else {
            text = take_scalar();
        }
        next();
        return text;
    }

 private:
    YamlEvents() {
        if (!yaml_parser_initialize(&parser_)) throw std::bad_alloc();
    }

    static std::string as_text(const unsigned char* text) {
        return reinterpret_cast<const char*>(text);
    }

    YamlText take_scalar() {
        const auto& scalar = event_.data.scalar;
        auto text = std::make_shared<const std::string>(reinterpret_cast<const char*>(scalar.value),
                                                        scalar.length);
        // If an anchor's name is used again, the new text replaces the old one, and later aliases
        // get the new one.
        if (scalar.anchor) anchors_[as_text(scalar.anchor)] = text;
        return text;
    }

    void skip_container() {
        // Starts at the container's own start event. For `[a, [b]]`, the depth goes 1, 2, 1, 0,
        // and then the last end event is passed too.
        for (int depth = 0;; next()) {
            switch (type()) {
                case YAML_SEQUENCE_START_EVENT:
                case YAML_MAPPING_START_EVENT:
                    // Refuse deep nesting: the more brackets are open, the longer libyaml takes for
                    // the next one.
                    if (++depth > most_levels) throw Failure("nested too deeply");
                    break;
                case YAML_SEQUENCE_END_EVENT:
                case YAML_MAPPING_END_EVENT:
                    if (--depth > 0) break;
                    next();
                    return;
                case YAML_SCALAR_EVENT:
                    // The text is dropped, but its anchor must be remembered: after `other: [&x
                    // review]`, the entry `name: *x` still has to give "review".
                    take_scalar();
                    break;
                default:
                    break;
            }
        }
    }

    yaml_parser_t parser_{};
    yaml_event_t event_{};
    std::map<std::string, YamlText> anchors_;
};

std::string value_of(const std::vector<YamlEntry>& entries, std::string_view key) {
    const auto entry = std::ranges::find(entries, key, &YamlEntry::key);
    if (entry == entries.end()) throw Failure(fmt::format("missing field `{}`", key));
    // `read_yaml_mapping` returns repeated keys as separate entries, so duplicates have to be
    // refused here.
    if (std::ranges::count(entries, key, &YamlEntry::key) > 1) {
        throw Failure(fmt::format("duplicate field `{}`", key));
    }
    if (!entry->text) throw Failure(fmt::format("{}: expected a string", key));
    return *entry->text;
}

std::string with_plain_line_ends(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
        // Drops a carriage return only if a line feed follows: "a\r\nb\rc" becomes "a\nb\rc".
        if (text.substr(i, 2) != "\r\n") result += text[i];
    }
    return result;
}

}  // namespace

std::vector<YamlEntry> read_yaml_mapping(std::string_view text,
                                         std::initializer_list<std::string_view> keys) {
    YamlEvents events(text);
    events.expect(YAML_STREAM_START_EVENT, "no YAML");
    events.expect(YAML_DOCUMENT_START_EVENT, "an empty document");
    events.expect(YAML_MAPPING_START_EVENT, "expected a mapping");
    std::vector<YamlEntry> entries;
    while (events.type() != YAML_MAPPING_END_EVENT) {
        const auto key = events.take_node();
        auto value = events.take_node();
        const auto* wanted = key ? std::ranges::find(keys, *key) : keys.end();
        // Stores the caller's key, not the one that was read, whose text is freed after this
        // round. The entry's `key` is thus valid as long as the characters behind `keys` are.
        if (wanted != keys.end()) entries.push_back({*wanted, std::move(value)});
    }
    events.next();
    events.expect(YAML_DOCUMENT_END_EVENT, "expected the document's end");
    // A second document would begin with another start event here. Moving on after the stream's
    // end is harmless: libyaml then succeeds with an empty event.
    events.expect(YAML_STREAM_END_EVENT, "more than one document");
    return entries;
}

SkillFrontmatter parse_frontmatter(std::string_view skill_file) {
    constexpr std::string_view start = "---\n", end = "\n---\n";
    const auto text = with_plain_line_ends(skill_file);
    if (!text.starts_with(start)) throw Failure("missing YAML frontmatter");
    // The search begins after the opening line, so that line's own line feed can't be part of the
    // closing mark. In "---\nname: a\n---\n" the mark is found at 11, and the YAML is the 7
    // characters from 4 on. The closing `---` needs a line feed after it, too.
    const auto length = text.find(end, start.size());
    if (length == text.npos) throw Failure("unclosed YAML frontmatter");

    try {
        const auto entries =
            read_yaml_mapping(std::string_view(text).substr(start.size(), length - start.size()),
                              {"name", "description"});
        return {value_of(entries, "name"), value_of(entries, "description")};
    } catch (const Failure& failure) {
        throw Failure(fmt::format("invalid YAML frontmatter: {}", failure.message()));
    }
}

std::optional<SkillFrontmatter> read_frontmatter(const std::filesystem::path& folder) {
    try {
        return parse_frontmatter(files::read_text(folder / "SKILL.md", most_skill_file_bytes));
    } catch (const Failure&) {
        return {};
    }
}

}  // namespace desktop_lib::commands::skill_hub
