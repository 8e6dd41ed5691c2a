#pragma once

#include "commands/codex_http_proxy/gate.h"
#include "net/http_client.h"

namespace desktop_lib::commands::codex_http_proxy {

// Passes an upstream's answer on to the client while it arrives, and measures it. `running` ends
// with it.
Task<void> pass_answer(ProxyShared& proxy, EndEventGuard& running, http::Exchange& exchange,
                       std::unique_ptr<http::Stream> answer, bool routed);

}  // namespace desktop_lib::commands::codex_http_proxy
