#pragma once

#include <optional>
#include <string>

#include "base/json/json.h"

namespace desktop_lib::commands::zelvo_codex {

// One thing that Codex did, as a timeline shows it.
struct ToolFacts {
    std::string title;
    std::string kind;       // "command", "file-change", "web-search", "mcp" or "other"
    std::size_t files = 0;  // how many it changed, where that is known
    bool ok = true;
    bool explore = false;  // a command that only looked around

    json::Object payload() const;
};

// Nothing for items of a type that has no title.
std::optional<ToolFacts> tool_title(const json::Value& item, std::string_view type);

}  // namespace desktop_lib::commands::zelvo_codex
