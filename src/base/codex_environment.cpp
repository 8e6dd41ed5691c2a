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

// Codex starts also when it can't read them.
std::string settings_text() {
    try {
        const auto folder = home();
        return folder ? files::read_if_exists(*folder / ".env").value_or("") : "";
    } catch (const Failure&) {
        return {};
    }
}

}  // namespace

processes::Variables settings() {
    processes::Variables variables;
    const auto content = settings_text();
    for (auto line : text::lines(content)) {
        line = text::trim(line);
        if (line.starts_with("export ")) line.remove_prefix(7);
        const auto equals = line.find('=');
        if (equals == line.npos || line.starts_with('#')) continue;
        const auto name = text::trim(line.substr(0, equals)), value = line.substr(equals + 1);
        // For its own variables it looks in the session alone.
        if (name.starts_with("CODEX_")) continue;
        variables[std::string(name)] =
            text::strip(text::trim(value.substr(0, value.find(" #"))), "\"'");
    }
    return variables;
}

std::optional<std::string> variable(const std::string& name) {
    const auto variables = settings();
    if (const auto found = variables.find(name); found != variables.end()) return found->second;
    const auto* value = std::getenv(name.c_str());
    return value ? std::optional<std::string>(value) : std::nullopt;
}

}  // namespace korvel::codex_environment
