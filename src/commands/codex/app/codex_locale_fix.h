#pragma once

#include "bridge/commands.h"

// In some networks, Codex's desktop application shows English instead of the user's language. To
// fix that, Korvel restarts the application and sends its connections through Korvel's servers
// while it loads its page.
namespace desktop_lib::commands::codex_locale_fix {

struct DetectedItem {
    std::string kind;
    std::optional<std::string> name;

    static constexpr auto fields = std::tuple{
        json::required("kind", &DetectedItem::kind),
        json::left_out("name", &DetectedItem::name),
    };
};

// The result of the check before the language fix. `reason` is a code that says why the fix
// shouldn't run: because the user has set up a proxy, for example, or because the network doesn't
// need the fix. It is absent if the fix can run.
struct Preflight {
    std::optional<std::string> reason;
    std::vector<DetectedItem> detected;
};
Preflight preflight();

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex_locale_fix
