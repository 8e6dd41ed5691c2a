#pragma once

#include "base/json/outline.h"
#include "commands/proxy/codex_http_proxy/events.h"
#include "commands/proxy/codex_http_proxy/multipart.h"
#include "commands/proxy/codex_http_proxy/routing.h"
#include "commands/proxy/codex_http_proxy/visible_header.h"
#include "net/http_server.h"

// A request of Codex as all stages of the proxy know it.
namespace desktop_lib::commands::codex_http_proxy {

struct ProxyShared;

// A body, and where the values in it lie when it is JSON.
struct Content {
    http::Body bytes;
    std::optional<json::Outline> json;

    std::optional<std::string> string(std::initializer_list<std::string_view> keys) const {
        return json ? json->string(keys) : std::nullopt;
    }
};

// The same body with other values in it.
Content changed(const Content& content, const std::vector<json::Outline::Change>& changes);

// A request that has passed the gate.
struct IncomingRequest {
    http::Exchange& exchange;
    std::string_view path, query;
    TurnMetadata turn;
    // What events tell of it.
    ProxyEvent known;

    Content content;
    std::optional<multipart::Form> form;
    std::optional<std::string> model;  // That the body asks for.

    // It was sent to another upstream before, which could not serve it: the default one does now.
    bool fallback_retry = false;
};

// The name under which statistics count a model.
std::optional<std::string> stat_model_name(const std::optional<std::string>& model);

// A request with a number of its own, as its head tells it.
IncomingRequest describe(ProxyShared& proxy, http::Exchange& exchange);
// Gives it a body, and reads what that says. Fails at a damaged form, with a sentence for the user.
Task<void> take_body(IncomingRequest& request, http::Body body);

// Work on a body: where it is large it would hold up the other answers of this worker.
template <class F>
Task<std::invoke_result_t<F>> work_on(std::size_t size, F work) {
    if (size < (1 << 20)) co_return work();
    co_return co_await blocking(std::move(work));
}

}  // namespace desktop_lib::commands::codex_http_proxy
