#include "commands/codex/configuration/preview.h"

#include "base/files.h"
#include "base/paths.h"
#include "base/text.h"
#include "commands/codex/configuration/applied_snapshot.h"
#include "commands/codex/configuration/auth.h"
#include "commands/codex/configuration/codex_merge.h"
#include "commands/codex/configuration/hidden_config.h"
#include "commands/codex/configuration/secrets.h"

namespace desktop_lib::commands::codex {

namespace {

constexpr std::size_t most_shown_bytes = 128 * 1024;

// Masks the secrets in a TOML file. If the file is broken or cut off, the parser fails. Then this
// function looks for names such as "api_key" in the text, and masks the values after them.
std::string mask_text(std::string_view text) {
    try {
        return HiddenConfig(toml::parse(text)).masked_text();
    } catch (const toml::ParseError&) {
        return replace_values(
            text, [](bool is_secret, auto) { return is_secret; }, mask_written_value);
    }
}

std::string sanitize(std::string_view text) {
    if (auto value = json::try_parse(text)) {
        sanitize_json_value(*value);
        return json::write(*value, json::Keys::sorted, json::Layout::indented);
    }
    const auto masked = mask_text(text);
    std::vector<std::string> lines;
    for (const auto line : text::lines(masked)) lines.push_back(sanitize_assignment_line(line));
    return fmt::format("{}", fmt::join(lines, "\n"));
}

}  // namespace

CodexConfigFilePreview read_preview_file(const Path& path) {
    CodexConfigFilePreview preview{.path = paths::text_of(path)};
    std::error_code error;
    preview.exists = std::filesystem::exists(path, error);
    if (!preview.exists) return preview;
    try {
        const auto bytes = files::read(path);
        preview.readable = true;
        preview.truncated = bytes.size() > most_shown_bytes;
        const auto text = text::to_valid_utf8(bytes.substr(0, most_shown_bytes));
        preview.content = mask_secrets_within(sanitize(text));
    } catch (const Failure& failure) {
        preview.error = fmt::format("读取失败: {}", failure.message());
    }
    if (preview.truncated) preview.content += "\n\n…";
    return preview;
}

namespace {

CodexConfigLineMark line_mark(std::uint64_t line, bool good) {
    return {line, good ? MarkLevel::expected : MarkLevel::mismatch};
}

// Returns the id of the provider that Codex uses, if it seems to be Korvel's. This is a guess for
// the case that Korvel has no complete record of the provider that it wrote.
std::optional<std::string> active_provider_of_ours(const toml::Document& config) {
    const auto id = config.root()["model_provider"].string();
    if (!id || *id == codex_merge::old_korvel_provider) return id;
    const auto name = provider_string(config, *id, "name").value_or("");
    return text::lower_ascii(name).contains("korvel") ? id : std::nullopt;
}

// Returns "custom" for `[model_providers.custom]`, and nothing for headers of other tables.
std::optional<std::string_view> provider_in_header(std::string_view line) {
    constexpr std::string_view start = "[model_providers.";
    if (!line.starts_with(start) || !line.ends_with(']')) return {};
    const auto name = text::trim(line.substr(start.size(), line.size() - start.size() - 1));
    const auto id = text::trim(text::strip(text::strip(name, "\""), "'"));
    return id.empty() ? std::nullopt : std::optional(id);
}

}  // namespace

std::vector<CodexConfigLineMark> config_line_marks(std::string_view content) {
    toml::Document config;
    try {
        config = toml::parse(content);
    } catch (const toml::ParseError&) {
        return {};
    }
    auto applied = applied_config_expectation();
    if (applied && !applied->is_complete()) applied.reset();
    const auto provider = applied ? applied->provider_id : active_provider_of_ours(config);
    if (!provider) return {};

    const auto& root = config.root();
    const auto& table = root["model_providers"][*provider];
    const std::map<std::string_view, bool> top_verdicts = {
        {"model_provider", root["model_provider"].string() == provider},
        {"disable_response_storage", root["disable_response_storage"].boolean() == true},
    };
    const std::map<std::string_view, bool> provider_verdicts = {
        {"base_url",
         !applied || table["base_url"].string() == mask_secrets_within(*applied->base_url)},
        {"name", !applied || table["name"].string() == applied->provider_name},
        {"wire_api", table["wire_api"].string() == "responses"},
        {"requires_openai_auth", table["requires_openai_auth"].boolean() == false},
    };

    std::vector<CodexConfigLineMark> marks;
    std::optional<std::string_view> section;
    std::uint64_t number = 0;
    for (const auto line : text::lines(content)) {
        ++number;
        if (const auto header = text::trim(line); header.starts_with('[')) {
            section = provider_in_header(header);
            if (section == provider) marks.push_back(line_mark(number, true));
            continue;
        }
        if (!line.contains('=') || (section && section != provider)) continue;
        const auto& verdicts = section ? provider_verdicts : top_verdicts;
        const auto verdict = verdicts.find(text::trim(line.substr(0, line.find('='))));
        if (verdict != verdicts.end()) marks.push_back(line_mark(number, verdict->second));
    }
    return marks;
}

std::vector<CodexConfigLineMark> auth_line_marks(std::string_view content) {
    if (!allows_api_key()) return {};
    const auto applied = applied_config_expectation();
    const auto key = auth_field("OPENAI_API_KEY").value_or("");
    const bool key_fits = !key.empty() && (!applied || !applied->key_fingerprint ||
                                           secret_fingerprint(key) == applied->key_fingerprint);
    const bool mode_fits = auth_field("auth_mode") == "apikey";

    std::vector<CodexConfigLineMark> marks;
    std::uint64_t number = 0;
    for (const auto line : text::lines(content)) {
        ++number;
        if (line.contains("OPENAI_API_KEY")) {
            marks.push_back(line_mark(number, key_fits));
        } else if (line.contains("auth_mode")) {
            marks.push_back(line_mark(number, mode_fits));
        }
    }
    return marks;
}

}  // namespace desktop_lib::commands::codex
