#pragma once

#include "bridge/commands.h"

// Codex's desktop application takes the language of its page from the network. To get the page in
// the user's language, we restart the application and lead its connections through Korvel's service
// for a moment.
namespace desktop_lib::commands::codex_locale_fix {

struct DetectedItem {
    std::string kind;
    std::optional<std::string> name;

    static constexpr auto fields = std::tuple{
        json::required("kind", &DetectedItem::kind),
        json::left_out("name", &DetectedItem::name),
    };
};

// The result of a check before the fix. `reason` is a code for what speaks against the fix: a proxy
// of the user's own, or a network that doesn't need it. Absent if nothing does. The check blocks.
struct Preflight {
    std::optional<std::string> reason;
    std::vector<DetectedItem> detected;
};
Preflight preflight();

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex_locale_fix
