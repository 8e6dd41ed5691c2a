#include "base/codex_environment.h"

#include "base/files.h"
#include "base/paths.h"
#include "base/text.h"

namespace korvel::codex_environment {

std::optional<std::filesystem::path> home() {
    if (const auto* chosen = std::getenv("CODEX_HOME"); chosen && *chosen) return chosen;
    auto home = paths::home_folder();
    if (home) *home /= ".codex";
    return home;
}

namespace {

// Returns the content of Codex's ".env" file, or an empty text if it can't be read, because Codex
// then starts without this file, too.
std::string dotenv_text() {
    try {
        const auto folder = home();
        return folder ? files::read_if_exists(*folder / ".env").value_or("") : "";
    } catch (const Failure&) {
        return {};
    }
}

// Reads the name of a variable after "$". The name may be in braces. Without braces, it ends before
// the first character that isn't a letter or digit.
std::string take_name(std::string_view& text) {
    const bool braces = text.starts_with('{');
    if (braces) text.remove_prefix(1);
    const auto* end = std::ranges::find_if(
        text, [&](unsigned char next) { return braces ? next == '}' : !std::isalnum(next); });
    std::string name(text.begin(), end);
    text.remove_prefix(std::min(name.size() + braces, text.size()));
    return name;
}

std::string value_in(std::string_view text, const processes::Variables& before) {
    const auto take = [&] {
        const char next = text.front();
        text.remove_prefix(1);
        return next;
    };
    std::string value;
    char quote = 0;
    while (!text.empty()) {
        const char next = take();
        if (next == quote) {
            quote = 0;
        } else if (quote == '\'') {
            value += next;
        } else if (next == '$') {
            const auto name = take_name(text);
            const auto known = before.find(name);
            const auto* outside = std::getenv(name.c_str());
            value += known != before.end() ? known->second : outside ? outside : "";
        } else if (next == '\\' && !text.empty()) {
            value += take();
        } else if (!quote && (next == '"' || next == '\'')) {
            quote = next;
        } else if (!quote && (next == ' ' || next == '\t')) {
            break;  // The value ends here. A comment may follow.
        } else {
            value += next;
        }
    }
    return value;
}

}  // namespace

processes::Variables dotenv_variables() {
    processes::Variables variables;
    const auto content = dotenv_text();
    for (auto line : text::lines(content)) {
        line = text::trim(line);
        if (line.starts_with("export ")) line.remove_prefix(7);
        const auto equals = line.find('=');
        if (equals == line.npos || line.starts_with('#')) continue;
        const auto name = text::trim(line.substr(0, equals));
        // Codex ignores its own settings, such as CODEX_HOME, in its ".env" file.
        if (name.starts_with("CODEX_")) continue;
        variables[std::string(name)] = value_in(text::trim(line.substr(equals + 1)), variables);
    }
    return variables;
}

std::optional<std::string> variable(const std::string& name) {
    const auto variables = dotenv_variables();
    if (const auto found = variables.find(name); found != variables.end()) return found->second;
    const auto* value = std::getenv(name.c_str());
    return value ? std::optional<std::string>(value) : std::nullopt;
}

}  // namespace korvel::codex_environment
