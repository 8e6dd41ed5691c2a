#include "commands/codex/configuration/codex_merge.h"

#include "base/paths.h"
#include "base/text.h"

namespace desktop_lib::commands::codex_merge {

std::optional<std::string> config_written_by(const toml::Document& config,
                                             std::string_view provider_id) {
    const auto& provider = config.root()["model_providers"][provider_id];
    return provider["http_headers"]["x-korvel-client"].string();
}

bool is_our_model_catalog(std::string_view path) {
    return paths::name_of(path) == ".korvel-model-catalog.json";
}

std::string user_part(const std::string& text) {
    toml::Document config;
    try {
        config = toml::parse(text);
    } catch (const toml::ParseError&) {
        return {};
    }
    auto& root = config.root();
    std::string part;
    const auto add = [&part](const toml::Item& item) {
        part += fmt::format("\n{}={}", item.key(), item.string().value_or(""));
        return true;
    };
    const auto active = root["model_provider"].string();
    if (active && !config_written_by(config, *active)) add(root["model_provider"]);
    if (root["profile"].string()) add(root["profile"]);
    const auto catalog = root["model_catalog_json"].string();
    if (catalog && !is_our_model_catalog(*catalog)) add(root["model_catalog_json"]);
    if (!config_written_by(config, korvel_provider))
        root["model_providers"][korvel_provider].walk(add);
    return part;
}

namespace {

struct Header {
    std::string text;  // Without spaces: "[model_providers.custom]".
    bool array;        // Whether it is written as "[[name]]".
};

// The structure of a file, judged by how its lines begin. Comparing it before and after an edit
// shows what the edit has lost. It is made without the TOML parser on purpose, so that it also
// finds mistakes of the parser. A line of a nested array that begins with "[" counts as a header,
// too. That does no harm, because that happens both before and after the edit.
struct StructuralIndex {
    std::vector<Header> headers;
    std::vector<std::string> top_keys;  // Keys above the first header.
};

constexpr std::string_view basic_quotes = "\"\"\"", literal_quotes = "'''";

bool has_odd_count(std::string_view line, std::string_view quotes) {
    bool odd = false;
    for (auto at = line.find(quotes); at != std::string_view::npos;
         at = line.find(quotes, at + quotes.size())) {
        odd = !odd;
    }
    return odd;
}

// If a multi-line string begins in this line and doesn't end there, returns its quotes. Otherwise
// returns an empty text.
std::string_view opened_by(std::string_view line) {
    for (const auto quotes : {basic_quotes, literal_quotes}) {
        if (has_odd_count(line, quotes)) return quotes;
    }
    return {};
}

Header header_in(std::string_view line) {
    const bool array = line.starts_with("[[");
    const std::string_view end = array ? "]]" : "]";
    const auto at = line.find(end);
    std::string text(at == std::string_view::npos ? line : line.substr(0, at + end.size()));
    std::erase_if(text, [](char c) { return c == ' ' || c == '\t'; });
    return {text, array};
}

std::optional<std::string> key_in(std::string_view line) {
    const auto equals = line.find('=');
    if (equals == std::string_view::npos) return {};
    const auto key = text::trim(line.substr(0, equals));
    if (key.empty() || key.starts_with('#')) return {};
    return std::string(text::strip(key, "\"'"));
}

StructuralIndex structural_index(std::string_view text) {
    // Skip a byte order mark. Otherwise, it would become a part of the first key.
    if (constexpr std::string_view mark = "\xef\xbb\xbf"; text.starts_with(mark)) {
        text.remove_prefix(mark.size());
    }
    StructuralIndex index;
    std::string_view open_quotes;
    for (const auto part : std::views::split(text, '\n')) {
        const auto line = text::trim(std::string_view(part));
        if (!open_quotes.empty()) {
            if (has_odd_count(line, open_quotes)) open_quotes = {};
            continue;
        }
        if (line.starts_with('[')) {
            index.headers.push_back(header_in(line));
        } else if (index.headers.empty()) {
            if (auto key = key_in(line)) index.top_keys.push_back(std::move(*key));
        }
        open_quotes = opened_by(line);
    }
    return index;
}

bool holds(const auto& list, const auto& value) {
    return std::ranges::find(list, value) != std::ranges::end(list);
}

// Returns whether this top-level key is one that Korvel sets or removes when its service is
// switched on or off, such as "model". Every edit may remove these keys.
bool is_managed(std::string_view key) {
    return holds(provider_settings, key) || key == "profile" || key == "model_catalog_json" ||
           key == "disable_response_storage";
}

using MayVanish = std::function<bool(const std::string&)>;

// Removes unnecessary quotes from a header: [a."b"."c d"] becomes [a.b."c d"].
std::string plain(std::string_view header) {
    constexpr std::string_view bare =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_-";
    std::string result;
    while (!header.empty()) {
        const auto start = std::min(header.find_first_of("\"'"), header.size());
        result += header.substr(0, start);
        header.remove_prefix(start);
        if (header.empty()) break;
        const auto end = std::min(header.find(header[0], 1), header.size() - 1);
        const auto name = header.substr(1, end - 1);
        const bool needs_quotes = name.empty() || name.find_first_not_of(bare) != name.npos;
        result += needs_quotes ? header.substr(0, end + 1) : name;
        header.remove_prefix(end + 1);
    }
    return result;
}

// Returns how many headers are repeated in the new text, but weren't in the old one. Headers that
// the old text repeats are fine: a valid file can have equal lines if it contains arrays of tables
// or nested arrays.
std::size_t new_repeats(const StructuralIndex& before, const StructuralIndex& after) {
    std::map<std::string_view, std::size_t> allowed, found;
    for (const auto& header : before.headers) {
        if (!header.array) ++allowed[header.text];
    }
    for (const auto& header : after.headers) {
        if (!header.array) ++found[header.text];
    }
    std::size_t repeats = 0;
    for (const auto& [text, count] : found) {
        repeats += count - std::min(count, std::max<std::size_t>(allowed[text], 1));
    }
    return repeats;
}

void verify(std::string_view old_text, std::string_view new_text, const MayVanish& header_may,
            const MayVanish& key_may) {
    const auto before = structural_index(old_text), after = structural_index(new_text);

    std::set<std::pair<std::string_view, bool>> kept_headers;
    for (const auto& header : after.headers) kept_headers.emplace(header.text, header.array);
    const auto lost_headers = std::ranges::count_if(before.headers, [&](const Header& header) {
        return !kept_headers.contains({header.text, header.array}) &&
               !header_may(plain(header.text));
    });
    if (lost_headers > 0) {
        throw Failure(fmt::format("有 {} 个配置段没能保留下来", lost_headers));
    }

    const std::set<std::string_view> kept_keys(after.top_keys.begin(), after.top_keys.end());
    const auto lost_keys = std::ranges::count_if(before.top_keys, [&](const std::string& key) {
        return !kept_keys.contains(key) && !is_managed(key) && !key_may(key);
    });
    if (lost_keys > 0) {
        throw Failure(fmt::format("有 {} 个顶层配置项没能保留下来", lost_keys));
    }

    if (const auto repeats = new_repeats(before, after)) {
        throw Failure(fmt::format("有 {} 个重复的表头", repeats));
    }

    try {
        toml::parse(new_text);
    } catch (const toml::ParseError& error) {
        throw Failure(fmt::format("生成的配置无法解析：{}", error.message()));
    }
}

// Returns the header for a dotted key at the top level: "[a.b]" for "a.b".
std::string header_of(const std::string& key) {
    return plain("[" + key + "]");
}

}  // namespace

void verify_preserved(std::string_view old_text, std::string_view new_text,
                      std::string_view provider_id) {
    const auto sub_tables = fmt::format("[model_providers.{}.", provider_id);
    const auto may_vanish = [&](const std::string& header) {
        return header.starts_with(sub_tables);
    };
    verify(old_text, new_text, may_vanish,
           [&](const std::string& key) { return may_vanish(header_of(key)); });
}

void verify_preserved(std::string_view old_text, std::string_view new_text,
                      const Removals& removals) {
    const auto may_vanish = [&](const std::string& header) {
        if (header == "[model_providers]") return true;
        return std::ranges::any_of(removals.provider_ids, [&](const std::string& id) {
            const auto table = fmt::format("[model_providers.{}", id);
            return header.starts_with(table + ".") || header.starts_with(table + "]");
        });
    };
    verify(old_text, new_text, may_vanish, [&](const std::string& key) {
        return holds(removals.top_keys, key) || may_vanish(header_of(key));
    });
}

}  // namespace desktop_lib::commands::codex_merge
