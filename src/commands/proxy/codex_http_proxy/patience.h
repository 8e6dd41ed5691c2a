#pragma once

#include "net/http.h"

namespace desktop_lib::commands::codex_http_proxy {

// Codex gives up after half a minute of failures, but waits for an answer as long as it takes:
// while nobody can be reached, its requests are held, so that an outage ends no turn. They all name
// their turn. Others who ask want to know of the outage, and so does the self-check, which asks as
// Codex does before a turn.
inline bool can_wait(const korvel::http::Headers& headers) {
    const auto* turn = headers.find("x-codex-turn-metadata");
    return turn && !turn->contains("\"prewarm\"");
}

}  // namespace desktop_lib::commands::codex_http_proxy
