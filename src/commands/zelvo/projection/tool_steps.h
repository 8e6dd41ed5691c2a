#pragma once

#include <optional>
#include <string>

#include "base/json/json.h"

namespace desktop_lib::commands::zelvo_codex {

// Something that Codex did, as a timeline shows it.
struct ToolFacts {
    std::string title;
    std::string kind;       // "command", "file-change", "web-search", "mcp" or "other"
    std::size_t files = 0;  // The number of changed files. 0 if it is unknown.
    bool ok = true;
    bool explore = false;  // The command only read, listed or searched files.

    json::Object payload() const;
};

// Describes a step that Codex has completed. `item` is the step's record in Codex's files. Returns
// nothing if steps of this type have no title.
std::optional<ToolFacts> tool_title(const json::Value& item, std::string_view type);

}  // namespace desktop_lib::commands::zelvo_codex
