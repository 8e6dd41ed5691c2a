#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/toml/document.h"

namespace desktop_lib::commands::codex {

// Codex's "config.toml" with a placeholder for every secret, so that people can read and edit it.
// Placeholders are numbered from the top; after these come those in comments, last those that stand
// for a part of a text. The same file always gets the same ones: whoever saves the text has to hide
// the secrets once more to bring them back.
class HiddenConfig {
 public:
    explicit HiddenConfig(toml::Document config);

    const std::string& text() const { return text_; }

    // The edited text with its secrets. They go where their placeholders stand now, under whatever
    // key, also more than once. Fails when one was changed, with a toml::ParseError when the text
    // is no TOML.
    std::string restore(std::string_view edited) const;

    // For reading only: each secret in its masked form.
    std::string masked_text() const;

 private:
    struct Secret {
        toml::Item item;
        std::string written;  // with the comment behind it; empty for tables
        bool is_part = false;
    };

    // Gives the placeholder for it.
    std::string hide(Secret secret);
    const Secret* find(std::string_view placeholder) const;
    const Secret& get(std::string_view placeholder) const;
    std::string restore_comment(std::string_view comment) const;
    std::string replace_placeholders(
        std::string_view text, bool of_parts,
        const std::function<std::string(const std::string& written)>& replace) const;

    toml::Document config_;
    std::vector<Secret> secrets_;
    std::string text_;
};

}  // namespace desktop_lib::commands::codex
