#pragma once

#include "commands/proxy/codex_http_proxy/refusal.h"
#include "commands/proxy/codex_http_proxy/request.h"
#include "commands/proxy/deepseek_compaction.h"
#include "net/http_client.h"

namespace desktop_lib::commands::codex_http_proxy {

// Notes the status and the request ids from the head of a response, for the request's "end" event.
void record_head(EndEventGuard& running, const http::Stream& response);

// Forwards an upstream's response to the client while it arrives, and measures it. Ends `running`.
Task<void> pass_response(ProxyShared& proxy, EndEventGuard& running, http::Exchange& exchange,
                         std::unique_ptr<http::Stream> response, bool from_relay_service);

// Like `pass_response`, but for a request to compact a thread: the model has written a summary of
// the thread, which is converted into the response that Codex expects.
Task<void> pass_compacted(EndEventGuard& running, http::Exchange& exchange, http::Stream& response,
                          const deepseek_compaction::Prepared& request);

// Ends a request with an error response from the proxy.
Task<void> end_with(EndEventGuard& running, http::Exchange& exchange, Refusal refusal);

}  // namespace desktop_lib::commands::codex_http_proxy
