#pragma once

#include "base/json/outline.h"
#include "commands/proxy/codex_http_proxy/events.h"
#include "commands/proxy/codex_http_proxy/multipart.h"
#include "commands/proxy/codex_http_proxy/routing.h"
#include "commands/proxy/codex_http_proxy/visible_header.h"
#include "net/http_server.h"

// A request from Codex, in the form that all stages of the proxy use.
namespace desktop_lib::commands::codex_http_proxy {

struct ProxyShared;

// The body of a request. If the body is JSON, `json` is its outline, with which single values can
// be read and changed.
struct Content {
    http::Body bytes;
    std::optional<json::Outline> json;

    std::optional<std::string> string(std::initializer_list<std::string_view> keys) const {
        return json ? json->string(keys) : std::nullopt;
    }
};

// Returns the content with these changes.
Content changed(const Content& content, const std::vector<json::Outline::Change>& changes);

// A request on its way through the proxy.
struct IncomingRequest {
    http::Exchange& exchange;
    std::string_view path, query;
    TurnMetadata turn;
    // The values for the events that report this request to the page and to the request log.
    ProxyEvent known;

    Content content;
    std::optional<multipart::Form> form;
    std::optional<std::string> model;  // The model's name in the body.

    // Whether this is the second attempt: a relay service couldn't serve the request, so it goes to
    // Korvel's service now.
    bool fallback_retry = false;
};

// Returns the name under which statistics count the model.
std::optional<std::string> stat_model_name(const std::optional<std::string>& model);

// Gives a new request its number, and reads its path and headers. `take_body` adds the rest.
IncomingRequest describe(ProxyShared& proxy, http::Exchange& exchange);
// Adds the body to the request and reads the values in it. If the body is an invalid multipart
// form, throws a Failure with a sentence for the user.
Task<void> take_body(IncomingRequest& request, http::Body body);

// Runs `work`, which processes a body of this size. Large bodies are processed on another thread,
// so that the other requests on this thread needn't wait.
template <class F>
Task<std::invoke_result_t<F>> work_on(std::size_t size, F work) {
    if (size < (1 << 20)) co_return work();
    co_return co_await blocking(std::move(work));
}

}  // namespace desktop_lib::commands::codex_http_proxy
