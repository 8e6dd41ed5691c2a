#pragma once

#include "net/http.h"

namespace desktop_lib::commands::codex_http_proxy {

// Returns whether to hold a request until an upstream can be reached again. Codex gives up after
// half a minute of errors, but waits for a response without limit, so an outage needn't end its
// turn. All requests of its turns have the header "x-codex-turn-metadata". Other clients get the
// error at once. So does Korvel's self-check, whose requests look like the "prewarm" requests that
// Codex sends before a turn.
inline bool can_wait(const korvel::http::Headers& headers) {
    const auto* turn = headers.find("x-codex-turn-metadata");
    return turn && !turn->contains("\"prewarm\"");
}

}  // namespace desktop_lib::commands::codex_http_proxy
