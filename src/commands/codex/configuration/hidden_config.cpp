#include "commands/codex/configuration/hidden_config.h"

#include <set>

#include "base/text.h"
#include "base/toml/syntax.h"
#include "commands/codex/configuration/secrets.h"

namespace desktop_lib::commands::codex {

namespace {

constexpr std::string_view mark = "••••:korvel:", quoted_mark = "\"••••:korvel:";

// Returns the value as it is written after the "=", including a comment that follows it.
std::string written(const toml::Item& value) {
    if (value.is_table() || value.kind() == toml::Kind::array_of_tables) return "";
    toml::Document line;
    line.root().set("x", "");
    line.root()["x"].put_back(value);
    const auto text = line.text();
    return std::string(text::trim(std::string_view(text).substr(text.find('=') + 1)));
}

// Parses a value that was found in a comment. The parsed value is needed if the user removes the
// "#", which turns the comment into a setting.
toml::Item item_of(std::string_view written) {
    try {
        return toml::parse(fmt::format("x = {}", written)).root()["x"];
    } catch (const toml::ParseError&) {
        return written;
    }
}

// Replaces each comment of a valid TOML text with what `change` returns. Outside of strings, every
// "#" begins a comment.
std::string change_comments(std::string_view text,
                            const std::function<std::string(std::string_view)>& change) {
    std::string result;
    toml::Lexer lexer(text);
    while (!lexer.at_end()) {
        const auto start = lexer.position();
        const char first = lexer.peek();
        if (first == '"' || first == '\'') {
            lexer.read_string(nullptr);
        } else if (first == '#') {
            constexpr std::string_view ends = "\r\n";
            while (!lexer.at_end() && !ends.contains(lexer.peek())) lexer.take(lexer.peek());
        } else {
            lexer.take(first);
        }
        const auto piece = lexer.since(start);
        if (first == '#') {
            result += change(piece);
        } else {
            result += piece;
        }
    }
    return result;
}

bool has_only_windows_line_ends(std::string_view text) {
    const auto line_ends = std::ranges::count(text, '\n');
    return line_ends > 0 && std::ranges::count(text, '\r') == line_ends;
}

std::string with_windows_line_ends(std::string_view text) {
    std::string result;
    for (const char c : text) {
        if (c == '\n') result += '\r';
        result += c;
    }
    return result;
}

}  // namespace

HiddenConfig::HiddenConfig(toml::Document config) : config_(std::move(config)) {
    auto shown = config_;
    std::set<const toml::Item*> of_other_programs;
    shown.root().walk([&](toml::Item& item) {
        if (item.key() == "env_http_headers") return false;  // It contains only names of variables.
        if (is_for_other_programs(item.key())) {
            for (const auto& setting : item.items()) {
                if (!setting.key().starts_with("x-korvel-")) of_other_programs.insert(&setting);
            }
        }
        const auto value = item.string();
        // Hide a text that looks like a placeholder, too. Otherwise, saving would put a secret
        // there.
        const bool misleads = value && value->contains(mark);
        const bool may_be_secret =
            value && (may_name_secret(item.key()) ||
                      (of_other_programs.contains(&item) && !is_harmless(*value)));
        if (!misleads && !may_be_secret && !is_sensitive_key(item.key())) return true;
        item.replace(hide({item, written(item)}));
        return false;
    });
    text_ = change_comments(shown.text(), [&](std::string_view comment) {
        return replace_values(
            comment,
            [](bool is_secret, auto rest) { return is_secret || rest.starts_with(quoted_mark); },
            [&](auto value) {
                return fmt::format("\"{}\"", hide({item_of(value), std::string(value)}));
            });
    });
    text_ = replace_secrets_within(text_, [&](auto part) {
        if (part.contains(mark)) return std::string(part);
        return hide({.item = part, .written = std::string(part), .is_part = true});
    });
}

std::string HiddenConfig::hide(Secret secret) {
    secrets_.push_back(std::move(secret));
    return fmt::format("{}{}", mark, secrets_.size() - 1);
}

const HiddenConfig::Secret* HiddenConfig::find(std::string_view placeholder) const {
    std::size_t number = 0;
    const auto digits = placeholder.substr(mark.size());
    std::from_chars(digits.data(), digits.data() + digits.size(), number);
    const bool exists = number < secrets_.size() && digits == std::to_string(number);
    return exists ? &secrets_[number] : nullptr;
}

const HiddenConfig::Secret& HiddenConfig::get(std::string_view placeholder) const {
    const auto* secret = find(placeholder);
    if (!secret) throw Failure("隐藏值标记已改变，未保存任何改动，请重新打开编辑器");
    return *secret;
}

std::string HiddenConfig::replace_placeholders(
    std::string_view text, bool of_parts,
    const std::function<std::string(const std::string& written)>& replace) const {
    std::string result;
    std::size_t copied = 0;
    for (auto at = text.find(mark); at != text.npos; at = text.find(mark, at + 1)) {
        const auto end =
            std::min(text.find_first_not_of("0123456789", at + mark.size()), text.size());
        const auto* secret = find(text.substr(at, end - at));
        if (!secret || secret->is_part != of_parts) continue;
        // The placeholder of a whole value is in quotes. Replace these quotes, too, because
        // `written` has the value's own quotes.
        const std::size_t quotes = of_parts ? 0 : 1;
        result += text.substr(copied, at - quotes - copied);
        result += replace(secret->written);
        copied = end + quotes;
    }
    result += text.substr(copied);
    return result;
}

std::string HiddenConfig::restore_comment(std::string_view comment) const {
    return replace_values(
        comment, [](bool, auto rest) { return rest.starts_with(quoted_mark); },
        [&](std::string_view value) {
            const auto end = std::min(value.find('"', 1), value.size());
            const auto& secret = get(value.substr(1, end - 1)).written;
            // Refuse tables and values of several lines: only their first line would be in the
            // comment.
            if (secret.empty() || secret.contains('\n')) {
                throw Failure("隐藏配置的类型已改变，请重新打开编辑器");
            }
            // Other words and values may follow in the comment. Restore the secrets there, too.
            return secret + restore_comment(value.substr(std::min(end + 1, value.size())));
        });
}

std::string HiddenConfig::restore(std::string_view edited) const {
    // The page's text field removes every "\r". So if the edited text has none, remove them from
    // the old text before comparing the two, and add them to the edited text if every old line had
    // one.
    const bool from_text_field = !edited.contains('\r');
    auto shown = text_;
    if (from_text_field) std::erase(shown, '\r');
    if (edited == shown) return config_.text();
    const auto text = from_text_field && has_only_windows_line_ends(text_)
                          ? with_windows_line_ends(edited)
                          : std::string(edited);

    const auto with_parts =
        replace_placeholders(text, true, [](const auto& written) { return written; });
    const auto with_comments =
        change_comments(with_parts, [&](auto comment) { return restore_comment(comment); });
    auto config = toml::parse(with_comments);
    config.root().walk([&](toml::Item& item) {
        const auto value = item.string();
        if (!value || !value->starts_with(mark)) return true;
        item.put_back(get(*value).item);
        return false;
    });
    return config.text();
}

std::string HiddenConfig::masked_text() const {
    const auto masked = replace_placeholders(text_, false, mask_written_value);
    return replace_placeholders(masked, true, mask_secret);
}

}  // namespace desktop_lib::commands::codex
