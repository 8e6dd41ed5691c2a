#pragma once

#include "commands/proxy/codex_http_proxy/refusal.h"
#include "commands/proxy/codex_http_proxy/request.h"
#include "commands/proxy/deepseek_compaction.h"
#include "net/http_client.h"

namespace desktop_lib::commands::codex_http_proxy {

// Notes what the head of an upstream's answer tells.
void take_head(EndEventGuard& running, const http::Stream& answer);

// Passes an upstream's answer on to the client while it arrives, and measures it. `running` ends
// with it.
Task<void> pass_answer(ProxyShared& proxy, EndEventGuard& running, http::Exchange& exchange,
                       std::unique_ptr<http::Stream> answer, bool routed);

// The same for the summary of a conversation, in the form that Codex expects.
Task<void> pass_compacted(EndEventGuard& running, http::Exchange& exchange, http::Stream& answer,
                          const deepseek_compaction::Prepared& request);

// Ends a request with an answer of the proxy's own.
Task<void> end_with(EndEventGuard& running, http::Exchange& exchange, Refusal refusal);

}  // namespace desktop_lib::commands::codex_http_proxy
