#include "commands/codex/configuration/auth.h"

#include "base/files.h"
#include "commands/codex/home.h"

namespace desktop_lib::commands::codex {

bool is_local_token(std::string_view key) {
    return key.starts_with(local_token_start);
}

namespace {

constexpr auto key_field = "OPENAI_API_KEY", mode_field = "auth_mode";

Path auth_path() {
    return codex_dir() / "auth.json";
}

// Nothing when there is none, or it can't be read.
std::optional<std::string> read_text(const Path& path) {
    try {
        return files::read_if_exists(path);
    } catch (const Failure&) {
        return {};
    }
}

// Nothing when it is no JSON object. To Codex such a file is no sign-in either.
std::optional<json::Object> content_of(const std::optional<std::string>& text) {
    auto content = json::try_parse(text.value_or(""));
    return content && content->object() ? std::optional(std::move(*content->object()))
                                        : std::nullopt;
}

// A key that the user has given Codex. A file that Codex can't read may hold one too.
std::string own_key(const std::string& text) {
    const auto content = json::try_parse(text);
    if (!content) return text;
    const auto* key = (*content)[key_field].string();
    return key && !is_local_token(*key) ? *key : "";
}

bool holds_sign_in(const json::Object& content) {
    return std::ranges::any_of(content, [](const auto& member) { return !member.value.is_null(); });
}

// A link stays: it has to lead somewhere.
void remove_empty(const Path& path) {
    if (!std::filesystem::is_symlink(path) && read_text(path) == "") files::remove_file(path);
}

// `change` gives the new content, or nothing when the file shall stay. Codex renews the user's
// sign-in in it at any moment: then the change begins anew.
void edit_auth(
    const std::function<std::optional<json::Object>(std::optional<json::Object>)>& change) {
    const auto path = auth_path();
    for (bool written = false; !written;) {
        const auto before = read_text(path);
        const auto after = change(content_of(before));
        if (!after) return;

        backup_file(path, own_key);
        // With a file that holds JSON but no sign-in Codex doesn't start.
        const auto text = holds_sign_in(*after)
                              ? json::write(*after, json::Keys::sorted, json::Layout::indented)
                              : "";
        try {
            written = files::write_atomic_over(file_behind(path), before, text);
            if (written && text.empty()) remove_empty(path);
        } catch (const Failure& failure) {
            throw Failure(fmt::format("写入 auth.json 失败: {}", failure.message()));
        }
    }
}

}  // namespace

void write_auth_json(const std::string& api_key) {
    edit_auth([&](std::optional<json::Object> content) {
        if (!content) content.emplace();
        content->set(key_field, api_key);
        content->set(mode_field, "apikey");
        return content;
    });
}

void clear_auth_fields() {
    edit_auth([](std::optional<json::Object> content) {
        if (!content) return content;
        const bool had_key = content->erase(key_field), had_mode = content->erase(mode_field);
        return had_key || had_mode ? content : std::nullopt;
    });
}

std::optional<AuthFields> own_auth_fields() try {
    AuthFields fields;
    const auto text = files::read_if_exists(auth_path());
    const auto content = content_of(text);
    if (!content && !text.value_or("").empty()) return {};
    for (const auto* key : {key_field, mode_field}) {
        const auto* value = content ? content->find(key) : nullptr;
        if (value && !value->is_null()) fields[key] = *value;
    }
    return fields;
} catch (const Failure&) {
    return {};
}

void put_back_auth_fields(const AuthFields& fields) {
    edit_auth([&](std::optional<json::Object> content) -> std::optional<json::Object> {
        if (own_auth_fields() != AuthFields()) return {};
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
        // Without a home folder there is no such file.
        return {};
    }
}

std::optional<std::string> auth_field(std::string_view key) {
    const auto content = read_auth();
    const auto* value = content ? content->find(key) : nullptr;
    return value && value->string() ? std::optional(*value->string()) : std::nullopt;
}

}  // namespace desktop_lib::commands::codex
