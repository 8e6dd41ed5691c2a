#pragma once

#include "net/http.h"

namespace desktop_lib::commands::codex_http_proxy {

// Codex gives up after half a minute of failures, but waits for an answer as long as it takes:
// while nobody can be reached, its requests are held, so that an outage ends no turn. They all name
// their turn. Others who ask, like the self-check, want to know of the outage.
inline bool can_wait(const korvel::http::Headers& headers) {
    return headers.find("x-codex-turn-metadata");
}

}  // namespace desktop_lib::commands::codex_http_proxy
