#include "commands/codex/configuration/auth.h"

#include "base/files.h"
#include "commands/codex/configuration/codex_config.h"
#include "commands/codex/home.h"

namespace desktop_lib::commands::codex {

bool is_local_token(std::string_view key) {
    return key.starts_with(local_token_start);
}

namespace {

constexpr auto key_field = replaced_auth_fields[0], mode_field = replaced_auth_fields[1];

Path auth_path() {
    return codex_dir() / "auth.json";
}

// Returns nothing if the file is missing or can't be read.
std::optional<std::string> read_text(const Path& path) {
    try {
        return files::read_if_exists(path);
    } catch (const Failure&) {
        return {};
    }
}

// Parses the text of "auth.json". Returns nothing if it isn't a JSON object, because Codex finds no
// sign-in in such a text either.
std::optional<json::Object> content_of(const std::optional<std::string>& text) {
    auto content = json::try_parse(text.value_or(""));
    return content && content->object() ? std::optional(std::move(*content->object()))
                                        : std::nullopt;
}

// Returns the user's own API key from the text of an "auth.json". If the text isn't valid JSON,
// returns all of it, since it may contain a key.
std::string user_key(const std::string& text) {
    const auto content = json::try_parse(text);
    if (!content) return text;
    const auto* key = (*content)[key_field].string();
    return key && !is_local_token(*key) ? *key : "";
}

bool holds_sign_in(const json::Object& content) {
    return std::ranges::any_of(content, [](const auto& member) { return !member.value.is_null(); });
}

// Deletes the file if it is empty. Keeps a link and the file to which it leads, because the user
// has chosen to keep the file elsewhere.
void remove_empty(const Path& path) {
    if (!std::filesystem::is_symlink(path) && read_text(path) == "") files::remove_file(path);
}

bool requires_chatgpt(const Path& config) {
    const auto settings = codex_config::read_or_empty(config);
    return settings.root()["forced_login_method"].string() == "chatgpt";
}

// Replaces the content of "auth.json" with what `change` returns, or keeps it if that is nothing.
// Calls `change` again if Codex writes the file meanwhile, which it does to renew the user's
// sign-in.
void edit_auth(
    const std::function<std::optional<json::Object>(std::optional<json::Object>)>& change) {
    const auto path = auth_path();
    for (bool written = false; !written;) {
        const auto before = read_text(path);
        const auto after = change(content_of(before));
        if (!after) return;

        backup_file(path, user_key);
        // Codex doesn't start if the file contains JSON but no sign-in. An empty file is fine.
        const auto text = holds_sign_in(*after)
                              ? json::write(*after, json::Keys::sorted, json::Layout::indented)
                              : "";
        try {
            written = files::write_atomic_over(resolve_link(path), before, text);
            if (written && text.empty()) remove_empty(path);
        } catch (const Failure& failure) {
            throw Failure(fmt::format("写入 auth.json 失败: {}", failure.message()));
        }
    }
}

}  // namespace

bool allows_api_key() try {
    // The setting may also be in a profile, such as "work.config.toml", or in the configuration for
    // all users of this computer.
    for (const auto& folder : {codex_dir(), Path(shared_config_folder)}) {
        for (const auto& file : files::entries_or_none(folder)) {
            const bool is_config = file.filename().native().ends_with("config.toml");
            if (is_config && requires_chatgpt(file)) return false;
        }
    }
    return true;
} catch (const Failure&) {
    return true;
}

void write_auth_json(const std::string& api_key) {
    edit_auth([&](std::optional<json::Object> content) {
        if (!content) content.emplace();
        content->set(key_field, api_key);
        content->set(mode_field, "apikey");
        return content;
    });
}

void clear_auth_fields(const AuthFields& replacement) {
    edit_auth([&](std::optional<json::Object> content) {
        if (!content) return content;
        const bool had_key = content->erase(key_field), had_mode = content->erase(mode_field);
        for (const auto& [key, value] : replacement) content->set(key, value);
        return had_key || had_mode ? content : std::nullopt;
    });
}

std::optional<AuthFields> present_auth_fields() try {
    AuthFields fields;
    const auto text = files::read_if_exists(auth_path());
    const auto content = content_of(text);
    if (!content && !text.value_or("").empty()) return {};
    for (const auto key : replaced_auth_fields) {
        const auto* value = content ? content->find(key) : nullptr;
        if (value && !value->is_null()) fields[std::string(key)] = *value;
    }
    return fields;
} catch (const Failure&) {
    return {};
}

void restore_auth_fields(const AuthFields& fields) {
    edit_auth([&](std::optional<json::Object> content) -> std::optional<json::Object> {
        if (present_auth_fields() != AuthFields()) return {};
        if (!content) content.emplace();
        for (const auto& [key, value] : fields) content->set(key, value);
        return content;
    });
}

void remove_empty_auth() {
    remove_empty(auth_path());
}

std::optional<json::Object> read_auth() {
    try {
        return content_of(read_text(auth_path()));
    } catch (const Failure&) {
        // The user has no home folder, so there is no "auth.json" either.
        return {};
    }
}

std::optional<std::string> auth_field(std::string_view key) {
    const auto content = read_auth();
    const auto* value = content ? content->find(key) : nullptr;
    return value && value->string() ? std::optional(*value->string()) : std::nullopt;
}

}  // namespace desktop_lib::commands::codex
