#include "commands/codex/auth.h"

#include "base/files.h"
#include "commands/codex/home.h"

namespace desktop_lib::commands::codex {

namespace {

constexpr auto key_field = "OPENAI_API_KEY", mode_field = "auth_mode";

Path auth_path() {
    return codex_dir() / "auth.json";
}

// Nothing when the file is missing, unreadable or no JSON object.
std::optional<json::Object> read_auth(const Path& path) {
    try {
        auto content = json::parse(files::read(path));
        if (auto* object = content.object()) return std::move(*object);
    } catch (const Failure&) {
        // To Codex such a file is no sign-in either.
    }
    return {};
}

void replace_auth(const Path& path, json::Object content) {
    backup_file(path);
    try {
        files::write_atomic(
            path, json::write(std::move(content), json::Keys::sorted, json::Layout::indented));
    } catch (const Failure& failure) {
        throw Failure(fmt::format("写入 auth.json 失败: {}", failure.message()));
    }
}

}  // namespace

void write_auth_json(const std::string& api_key) {
    const auto path = auth_path();
    auto content = read_auth(path).value_or(json::Object());
    content.set(key_field, api_key);
    content.set(mode_field, "apikey");
    replace_auth(path, std::move(content));
}

void clear_auth_fields() {
    const auto path = auth_path();
    auto content = read_auth(path);
    if (!content) return;
    const bool had_key = content->erase(key_field), had_mode = content->erase(mode_field);
    if (had_key || had_mode) replace_auth(path, std::move(*content));
}

std::optional<json::Object> read_auth() {
    try {
        return read_auth(auth_path());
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
