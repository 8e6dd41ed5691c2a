#pragma once

#include "net/http_client.h"

namespace desktop_lib::commands::codex_http_proxy {

using namespace korvel;

// What an answer says, when that is short and comes at once. The client can still get the answer:
// it is whole, though some of it was read.
Task<std::optional<std::string>> peek(std::unique_ptr<http::Stream>& answer);

}  // namespace desktop_lib::commands::codex_http_proxy
