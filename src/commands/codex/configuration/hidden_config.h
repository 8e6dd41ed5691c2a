#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/toml/document.h"

namespace desktop_lib::commands::codex {

// Codex's "config.toml" with a numbered placeholder for every secret, so that the page can show the
// text and the user can edit it. To save the edited text, Korvel makes this object again from the
// file and looks up the secrets by their numbers. So the same file must always get the same
// numbers.
class HiddenConfig {
 public:
    explicit HiddenConfig(toml::Document config);

    const std::string& text() const { return text_; }

    // Returns the edited text with the secrets in place of their placeholders. The user may have
    // moved, copied or deleted placeholders. Throws a Failure if one was changed, and a
    // toml::ParseError if the text isn't valid TOML.
    std::string restore(std::string_view edited) const;

    // Returns the text with masked secrets instead of placeholders, for reading only.
    std::string masked_text() const;

 private:
    struct Secret {
        toml::Item item;
        std::string written;  // As in the file, with a comment after it. Empty for tables.
        bool is_part = false;
    };

    // Stores the secret and returns its placeholder.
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
