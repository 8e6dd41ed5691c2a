#pragma once

#include <string>

#include "base/json/records.h"

// Codex's "config.toml" as text that the user edits, without its secrets.
namespace desktop_lib::commands::codex {

struct CodexConfigEditorSnapshot {
    std::string path;
    bool exists;
    std::string content;        // with placeholders for the secrets
    std::string expected_hash;  // of the file; tells a later save whether it is still the same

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

// These block. Where a file is broken or can't be read, nothing of it is shown or changed.
CodexConfigEditorSnapshot read_codex_config_editor();
void save_codex_config_editor(const CodexConfigEditorSave& input);

}  // namespace desktop_lib::commands::codex
