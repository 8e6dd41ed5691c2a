#include "commands/codex/configuration/secrets.h"

#include <ranges>

#include "base/text.h"

namespace desktop_lib::commands::codex {

namespace {

constexpr std::string_view all_hidden = "••••";
constexpr std::size_t longest_short_secret = 8;

bool is_letter_or_digit(char c) {
    return std::isalnum(static_cast<unsigned char>(c));
}

// Returns the words of a name in lower case: "OPENAI_API-keyName" has four.
std::vector<std::string> words_of(std::string_view name) {
    std::vector<std::string> words(1);
    bool was_lower = false;
    for (const char c : name) {
        const bool is_upper = c >= 'A' && c <= 'Z';
        if (!is_letter_or_digit(c) || (is_upper && was_lower)) words.emplace_back();
        if (is_letter_or_digit(c)) words.back() += text::lower_ascii({&c, 1});
        was_lower = c >= 'a' && c <= 'z';
    }
    return words;
}

}  // namespace

bool is_sensitive_key(std::string_view key) {
    constexpr std::array<std::string_view, 7> signs = {
        "api_key", "apikey", "access_key", "auth_token", "authorization", "password", "secret"};
    auto name = text::lower_ascii(text::trim(key));
    std::ranges::replace(name, '-', '_');
    return name == "token" || name.ends_with("_token") ||
           std::ranges::any_of(signs, [&](auto sign) { return name.contains(sign); });
}

bool may_name_secret(std::string_view name) {
    // These settings of Codex only say where a secret is, or how it is kept.
    constexpr std::array<std::string_view, 7> harmless = {"env_key",
                                                          "env_key_instructions",
                                                          "bearer_token_env_var",
                                                          "auth_mode",
                                                          "preferred_auth_method",
                                                          "cli_auth_credentials_store",
                                                          "mcp_oauth_credentials_store"};
    constexpr std::array<std::string_view, 5> ends = {"key", "pass", "pwd", "cookie", "token"};
    constexpr std::array<std::string_view, 16> words = {
        "auth",     "bearer",     "credential", "creds", "dsn", "jwt", "oauth", "otp",
        "passcode", "passphrase", "passwd",     "pat",   "pin", "pw",  "sig",   "signature"};
    if (is_sensitive_key(name)) return true;
    if (name == "key" || std::ranges::count(harmless, name) > 0) return false;
    return std::ranges::any_of(words_of(name), [&](std::string_view word) {
        if (word.ends_with('s') && !word.ends_with("ss")) word.remove_suffix(1);
        return std::ranges::count(words, word) > 0 ||
               std::ranges::any_of(ends, [&](auto end) { return word.ends_with(end); });
    });
}

bool is_for_other_programs(std::string_view key) {
    constexpr std::array<std::string_view, 5> tables = {"env", "set", "http_headers", "headers",
                                                        "query_params"};
    return std::ranges::count(tables, key) > 0;
}

bool is_harmless(std::string_view text) {
    constexpr std::size_t too_short = 4;
    return text.size() <= too_short || text.starts_with('/') || text.contains("://");
}

std::string mask_secret(std::string_view secret) {
    secret = text::trim(secret);
    const auto length = text::length(secret);
    if (length == 0) return "";
    if (length <= longest_short_secret) return std::string(all_hidden);
    const auto without_end = text::first_characters(secret, length - 4);
    return fmt::format("{}…{}", text::first_characters(secret, 4),
                       secret.substr(without_end.size()));
}

void sanitize_json_value(json::Value& value) {
    if (auto* array = value.array()) {
        for (auto& element : *array) sanitize_json_value(element);
    } else if (auto* object = value.object()) {
        for (auto& [key, member] : *object) {
            if (!is_sensitive_key(key) && !(member.string() && may_name_secret(key))) {
                sanitize_json_value(member);
            } else if (const auto* secret = member.string()) {
                member = mask_secret(*secret);
            } else if (!member.is_null()) {
                member = all_hidden;
            }
        }
    }
}

std::string mask_written_value(std::string_view value) {
    value = text::trim(value);
    const bool has_parts = value.starts_with('[') || value.starts_with('{');
    if (value.empty() || has_parts || value.contains('\n'))
        return fmt::format("\"{}\"", all_hidden);

    const bool quoted = value.starts_with('"') || value.starts_with('\'');
    const char quote = quoted ? value.front() : '#';
    if (quoted) value = text::strip(value, {&quote, 1});

    // Measure the secret without the comment after it. Otherwise, a short secret would seem long,
    // and mask_secret would show a part of it.
    const auto secret = text::length(text::trim(value.substr(0, value.find(quote))));
    const bool is_short = secret > 0 && secret <= longest_short_secret;
    const auto masked = is_short ? std::string(all_hidden) : mask_secret(value);
    return quoted ? quote + masked + quote : masked;
}

std::string sanitize_assignment_line(std::string_view line) {
    const auto equals = line.find('=');
    // If the "=" is inside of quotes, the line isn't `key = value`.
    if (equals == line.npos || std::ranges::count(line.substr(0, equals), '"') % 2 == 1) {
        return std::string(line);
    }

    auto key = text::strip(text::strip(text::trim(line.substr(0, equals)), "\""), "'");
    key.remove_prefix(key.rfind('.') + 1);
    if (!is_sensitive_key(key)) return std::string(line);

    const auto value = text::trim(line.substr(equals + 1));
    if (value.empty()) return std::string(line);
    return std::string(line.begin(), value.begin()) + mask_written_value(value);
}

namespace {

constexpr std::string_view blanks = " \t\r";

// Returns the position after the closing quote of the text that begins with a quote at `start`, or
// the end of the line if there is none. In a broken file, the text may contain more quotes. So a
// quote counts as the closing one only if a comma or something else that can follow a value comes
// next.
std::size_t end_of_quoted(std::string_view text, std::size_t start) {
    const char quote = text[start];
    if (const std::string triple(3, quote); text.substr(start).starts_with(triple)) {
        const auto end = text.find(triple, start + 3);
        return end == text.npos ? text.size() : end + 3;
    }
    for (auto at = start + 1; at < text.size() && text[at] != '\n'; ++at) {
        if (text[at] == '\\' && quote == '"') {
            ++at;
        } else if (text[at] == quote) {
            const auto next = text.find_first_not_of(blanks, at + 1);
            if (next == text.npos || std::string_view(".,:=}]#\n").contains(text[next])) {
                return at + 1;
            }
        }
    }
    return std::min(text.find('\n', start), text.size());
}

std::size_t end_of_value(std::string_view text, std::size_t start) {
    const auto is_quote = [&](std::size_t at) { return text[at] == '"' || text[at] == '\''; };
    if (is_quote(start)) return end_of_quoted(text, start);
    if (text[start] != '[' && text[start] != '{') {
        const auto end = std::min(text.find_first_of(",}]\n", start), text.size());
        return start + text::trim(text.substr(start, end - start)).size();
    }

    int depth = 0;
    for (auto at = start; at < text.size();) {
        if (is_quote(at)) {
            at = end_of_quoted(text, at);
            continue;
        }
        const char c = text[at++];
        if (c == '[' || c == '{') ++depth;
        if (c == ']' || c == '}') --depth;
        if (depth == 0) return at;
    }
    return text.size();
}

// Returns whether this is the name of an environment variable. Codex's own settings are written in
// small letters, so a name in capitals must be a variable.
bool names_variable(std::string_view name) {
    const auto is_capital = [](char c) {
        return (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
    };
    return !name.empty() && std::ranges::all_of(name, is_capital);
}

// Returns whether a name in a dotted key, or in the header of a table, is sensitive.
bool has_sensitive_name(std::string_view key) {
    // An escape sequence may stand for any letter, so the name can't be checked.
    if (key.contains('\\')) return true;
    // This is a part of an address, not a key.
    if (key.contains("//")) return false;
    return std::ranges::any_of(std::views::split(key, '.'), [](auto part) {
        std::string name{std::string_view(part)};
        std::erase_if(name, [](char c) { return std::string_view("[]\"' \t\r").contains(c); });
        return may_name_secret(name) || is_for_other_programs(name);
    });
}

// ---- Secrets inside of texts

using Replace = std::function<std::string(std::string_view)>;

// Copies a text and replaces some parts of it. Call `replace` for each part, from left to right.
class PartReplacer {
 public:
    PartReplacer(std::string_view text, const Replace& replace) : text_(text), replace_(replace) {}

    void replace(std::size_t start, std::size_t end) {
        if (start < copied_ || start >= end) return;
        result_ += text_.substr(copied_, start - copied_);
        result_ += replace_(text_.substr(start, end - start));
        copied_ = end;
    }
    std::string result() { return result_ + std::string(text_.substr(copied_)); }

 private:
    std::string_view text_;
    const Replace& replace_;
    std::string result_;
    std::size_t copied_ = 0;
};

constexpr std::string_view address_ends = "\\\"'`<>, \t\r\n";

bool is_in_name(char c) {
    return is_letter_or_digit(c) || c == '_' || c == '-' || c == '.';
}

// Replaces the password in "https://me:password@host" and the token in "https://token@host".
std::string replace_passwords(std::string_view text, const Replace& replace) {
    constexpr std::string_view scheme_end = "://";
    const auto authority_ends = fmt::format("/?#{}", address_ends);
    PartReplacer replacer(text, replace);
    for (auto at = text.find(scheme_end); at != text.npos; at = text.find(scheme_end, at + 1)) {
        const auto start = at + scheme_end.size();
        const auto authority =
            text.substr(start, text.find_first_of(authority_ends, start) - start);
        const auto user_end = authority.find(':'), host = authority.rfind('@');
        if (host == authority.npos) continue;
        if (user_end < host) {
            replacer.replace(start + user_end + 1, start + host);
        } else if (text.substr(0, at).ends_with("http") || text.substr(0, at).ends_with("https")) {
            replacer.replace(start, start + host);
        }
    }
    return replacer.result();
}

// Replaces the token in "https://host/?token=…&more".
std::string replace_address_tokens(std::string_view text, const Replace& replace) {
    const auto value_ends = fmt::format("&;#{}", address_ends);
    PartReplacer replacer(text, replace);
    for (auto at = text.find('='); at != text.npos; at = text.find('=', at + 1)) {
        auto start = at;
        while (start > 0 && is_in_name(text[start - 1])) --start;
        if (start == 0 || !std::string_view("?&;#").contains(text[start - 1])) continue;
        const auto name = text.substr(start, at - start);
        if (!may_name_secret(name) && text::lower_ascii(name) != "key") continue;
        replacer.replace(at + 1, std::min(text.find_first_of(value_ends, at + 1), text.size()));
    }
    return replacer.result();
}

// Returns whether this is "NAME=value" for a program's environment or "X-Name: value" for an HTTP
// request, with a value that may be a secret. Such names are chosen freely, so they don't show what
// is secret.
bool is_setting_of_other_program(std::string_view name, std::string_view between,
                                 std::string_view value) {
    const bool is_variable =
        between.starts_with('=') && !between.contains(' ') && names_variable(name);
    // A command may follow the variable. Look only at the value.
    if (is_variable) value = value.substr(0, value.find_first_of(" ;"));
    const bool is_header = between.starts_with(':') && text::lower_ascii(name).starts_with("x-");
    return (is_variable || is_header) && !is_harmless(value);
}

// Returns where a secret begins in a command or in one of its arguments: after "--api-key ",
// "--api-key=" or "Authorization: ". Returns the end of the text if the next argument is the
// secret. The caller hides the whole rest of the text, because only the program that gets the
// secret knows where it ends.
std::optional<std::size_t> secret_in_command(std::string_view command) {
    for (std::size_t at = 0; at < command.size(); ++at) {
        const auto start = at;
        while (at < command.size() && is_in_name(command[at])) ++at;
        // Skip parameters of an address. replace_address_tokens masks their values later, and
        // leaves the rest of the address readable.
        if (start > 0 && std::string_view("?&;").contains(command[start - 1])) continue;
        const auto name = command.substr(start, at - start);
        auto value = at;
        while (value < command.size() && (std::string_view(" \t=:\"'").contains(command[value]) ||
                                          command.substr(value).starts_with("\\\""))) {
            ++value;
        }
        const auto between = command.substr(at, value - at);
        const bool is_named = between.find_first_of("=:") != between.npos || name.starts_with('-');
        // "curl -u me:password"
        const bool is_login = name == "-u" || name == "--user";
        if (is_login || (is_named && may_name_secret(text::strip(name, "-"))) ||
            is_setting_of_other_program(name, between, command.substr(value))) {
            return value;
        }
    }
    return {};
}

// Replaces secrets in the strings between `place` and `end`. Reads comments separately, because a
// comment may stand between an option and its value.
void replace_in_arguments(std::string_view text, std::size_t place, std::size_t end,
                          bool in_comment, PartReplacer& replacer) {
    bool next_is_secret = false;
    while (true) {
        const auto at = text.substr(0, end).find_first_of(in_comment ? "\"'" : "\"'#", place);
        if (at == text.npos) return;
        const auto before = text.substr(place, at - place);
        // Another array or key begins before this string, so the string isn't the value of an
        // earlier option.
        if (before.find_first_of("[]{}=:") != before.npos) next_is_secret = false;
        if (text[at] == '#') {
            place = std::min(text.find_first_of("\r\n", at), end);
            replace_in_arguments(text, at, place, true, replacer);
            continue;
        }
        // The quote is an apostrophe, as in "don't".
        if (at > 0 && std::isalnum(static_cast<unsigned char>(text[at - 1]))) {
            place = at + 1;
            continue;
        }
        const std::string quote(text.substr(at).starts_with(std::string(3, text[at])) ? 3 : 1,
                                text[at]);
        const auto start = at + quote.size();
        place = std::clamp(end_of_quoted(text, at), start, std::max(start, end));
        auto string = text.substr(start, place - start);
        if (string.ends_with(quote)) string.remove_suffix(quote.size());

        // Skip instructions for models. Their sentences may contain "key:" without a secret.
        if (before.contains("instructions") || before.contains("prompt")) continue;
        const auto secret = next_is_secret ? 0 : secret_in_command(string);
        if (secret) replacer.replace(start + *secret, start + string.size());
        next_is_secret = secret == string.size();
    }
}

std::string replace_arguments(std::string_view text, const Replace& replace) {
    PartReplacer replacer(text, replace);
    replace_in_arguments(text, 0, text.size(), false, replacer);
    return replacer.result();
}

// Returns whether a person may have written the word: it has a vowel now and then, or is a number.
bool is_pronounceable(std::string_view word) {
    constexpr int longest_part = 6, most_letters = 2;
    int size = 0, letters = 0;
    for (const char c : word) {
        const bool is_vowel = std::string_view("aeiouyAEIOUY").contains(c);
        size = is_vowel ? 0 : size + 1;
        letters = is_vowel ? 0 : letters + (std::isdigit(static_cast<unsigned char>(c)) ? 0 : 1);
        if (size > longest_part && letters > most_letters) return false;
    }
    return true;
}

// Returns whether the word looks like a generated key, in which digits, small letters and capitals
// take turns: "Xq7Lw0pZr9Vb". In words that people write, the parts of one kind are longer.
bool looks_random(std::string_view word) {
    constexpr std::size_t shortest = 12, shortest_part = 4;
    const auto kind = [](char c) {
        return std::isdigit(static_cast<unsigned char>(c))   ? 0
               : std::isupper(static_cast<unsigned char>(c)) ? 1
                                                             : 2;
    };
    std::size_t parts = 1;
    for (std::size_t at = 1; at < word.size(); ++at) {
        const bool is_capital = kind(word[at - 1]) == 1 && kind(word[at]) == 2;
        if (kind(word[at - 1]) != kind(word[at]) && !is_capital) ++parts;
    }
    return word.size() >= shortest &&
           (parts * shortest_part > word.size() || !is_pronounceable(word));
}

bool has_letters_and_digits(std::string_view word) {
    const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
    return std::ranges::any_of(word, is_digit) && !std::ranges::all_of(word, is_digit);
}

std::string replace_random_words(std::string_view text, const Replace& replace) {
    // A licence key such as "6405C-Y1J6F-V067R-X060K" has more parts with letters and digits than a
    // name such as "qwen3-235b-a22b".
    constexpr std::size_t shortest_mixed_part = 4;
    constexpr int most_mixed_parts = 3;
    PartReplacer replacer(text, replace);
    for (std::size_t at = 0; at < text.size(); ++at) {
        const auto start = at;
        bool is_random = false;
        int mixed_parts = 0;
        while (at < text.size() &&
               (is_letter_or_digit(text[at]) || text[at] == '_' || text[at] == '-')) {
            const auto begin = at;
            while (at < text.size() && is_letter_or_digit(text[at])) ++at;
            const auto part = text.substr(begin, at - begin);
            is_random = is_random || looks_random(part);
            if (part.size() >= shortest_mixed_part && has_letters_and_digits(part)) ++mixed_parts;
            if (at == begin) ++at;
        }
        if (is_random || mixed_parts > most_mixed_parts) replacer.replace(start, at);
    }
    return replacer.result();
}

}  // namespace

std::string replace_secrets_within(std::string_view text, const Replace& replace) {
    auto result = replace_arguments(text, replace);
    for (const auto step : {replace_passwords, replace_address_tokens, replace_random_words}) {
        result = step(result, replace);
    }
    return result;
}

std::string mask_secrets_within(std::string_view text) {
    return replace_secrets_within(text, [](auto) { return std::string(all_hidden); });
}

std::string replace_values(std::string_view text,
                           const std::function<bool(bool, std::string_view)>& is_wanted,
                           const std::function<std::string(std::string_view)>& replace) {
    std::string result;
    std::size_t copied = 0, seen = 0;
    bool in_secret_table = false;

    for (auto at = text.find_first_of("=:"); at != text.npos; at = text.find_first_of("=:", seen)) {
        const auto before = text.substr(seen, at - seen);
        for (const auto line : text::lines(before)) {
            const bool is_whole = line.begin() == text.begin() || line.begin()[-1] == '\n';
            const bool is_header = is_whole && line.starts_with('[') && line.contains(']');
            if (is_header) in_secret_table = has_sensitive_name(line);
        }
        const auto last = text::trim(before);
        const auto key = last.substr(last.find_last_of("{},[]#\n") + 1);
        seen = at + 1;

        // In JSON, a value may be on the line after its key.
        const auto start = text.find_first_not_of(text[at] == ':' ? " \t\r\n" : blanks, seen);
        if (start == text.npos || text[start] == '\n') continue;
        // A name in capitals is an environment variable, even if the header of its table is
        // missing.
        const bool is_variable = text[at] == '=' && names_variable(text::trim(key));
        const bool is_secret = in_secret_table || is_variable || has_sensitive_name(key);
        if (!is_wanted(is_secret, text.substr(start))) continue;

        const auto end = end_of_value(text, start);
        if (end == start) continue;
        result += text.substr(copied, start - copied);
        result += replace(text.substr(start, end - start));
        copied = seen = end;
    }
    result += text.substr(copied);
    return result;
}

}  // namespace desktop_lib::commands::codex
