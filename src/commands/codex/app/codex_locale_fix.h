#pragma once

#include "bridge/commands.h"

// Codex's desktop application takes the language of its page from the network: for a moment its
// requests go through the relay service, until the page is there in the user's language.
namespace desktop_lib::commands::codex_locale_fix {

struct DetectedItem {
    std::string kind;
    std::optional<std::string> name;

    static constexpr auto fields = std::tuple{
        json::required("kind", &DetectedItem::kind),
        json::left_out("name", &DetectedItem::name),
    };
};

// What speaks against it: a proxy of the user's own, or a network that needs no help. The reason is
// a code that the page knows; absent when nothing does. Blocks.
struct Preflight {
    std::optional<std::string> reason;
    std::vector<DetectedItem> detected;
};
Preflight preflight();

void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::codex_locale_fix
