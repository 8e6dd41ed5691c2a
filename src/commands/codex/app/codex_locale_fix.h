#pragma once

#include "bridge/commands.h"

// Codex's desktop application takes the language of its page from the network. To get the page in
// the user's language, we restart the application and route its connections through Korvel's
// service for a moment.
namespace desktop_lib::commands::codex_locale_fix {

struct DetectedItem {
    std::string kind;
    std::optional<std::string> name;

    static constexpr auto fields = std::tuple{
        json::required("kind", &DetectedItem::kind),
        json::left_out("name", &DetectedItem::name),
    };
};

// The result of the check before the fix. `reason` is a code that says why the fix shouldn't run:
// because the user has set up a proxy, for example, or because the network doesn't need the fix. It
// is absent if the fix can run.
struct Preflight {
    std::optional<std::string> reason;
    std::vector<DetectedItem> detected;
};
Preflight preflight();

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex_locale_fix
