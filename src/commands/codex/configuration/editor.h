#pragma once

#include <string>

#include "base/json/records.h"

// Lets the user edit the text of Codex's "config.toml", with placeholders for its secrets.
namespace desktop_lib::commands::codex {

struct CodexConfigEditorSnapshot {
    std::string path;
    bool exists;
    std::string content;        // With placeholders for the secrets.
    std::string expected_hash;  // The file's digest. If it has changed, saving fails.

    static constexpr auto fields = std::tuple{
        json::required("path", &CodexConfigEditorSnapshot::path),
        json::required("exists", &CodexConfigEditorSnapshot::exists),
        json::required("content", &CodexConfigEditorSnapshot::content),
        json::required("expectedHash", &CodexConfigEditorSnapshot::expected_hash),
    };
};

struct CodexConfigEditorSave {
    std::string expected_hash, content;

    static constexpr auto fields = std::tuple{
        json::required("expectedHash", &CodexConfigEditorSave::expected_hash),
        json::required("content", &CodexConfigEditorSave::content),
    };
};

// Both functions block. They throw if "config.toml" can't be read or isn't valid TOML. Then nothing
// is shown or changed.
CodexConfigEditorSnapshot read_codex_config_editor();
void save_codex_config_editor(const CodexConfigEditorSave& input);

}  // namespace desktop_lib::commands::codex
