#pragma once

#include "net/http.h"

namespace desktop_lib::commands::codex_http_proxy {

// Returns whether to hold a request while its upstream can't be reached, instead of returning an
// error. Codex waits for a response without limit, but ends the user's turn after half a minute of
// errors. The requests of a turn have the header "x-codex-turn-metadata". If the header contains
// "prewarm", the request isn't part of a turn, but a preparation or Korvel's connection test.
inline bool can_wait(const korvel::http::Headers& headers) {
    const auto* turn = headers.find("x-codex-turn-metadata");
    return turn && !turn->contains("\"prewarm\"");
}

}  // namespace desktop_lib::commands::codex_http_proxy
