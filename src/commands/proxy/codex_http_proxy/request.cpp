#include "commands/proxy/codex_http_proxy/request.h"

#include "base/text.h"
#include "commands/proxy/codex_http_proxy/paths.h"
#include "commands/proxy/codex_http_proxy/shared.h"

namespace desktop_lib::commands::codex_http_proxy {

namespace {

constexpr std::size_t longest_model_name = 96;

}  // namespace

Content changed(const Content& content, const std::vector<json::Outline::Change>& changes) {
    Content result{http::body_of(content.json->write_sorted(changes)), {}};
    result.json = json::Outline::of(*result.bytes);
    return result;
}

std::optional<std::string> stat_model_name(const std::optional<std::string>& model) {
    const auto name = text::trim(model ? std::string_view(*model) : "");
    if (name.empty()) return std::nullopt;
    return std::string(text::first_characters(name, longest_model_name));
}

namespace {

std::optional<std::string> reasoning_effort(const Content& content, std::string_view path) {
    if (!path_ends_with(path, {"/responses", "/responses/compact"})) return std::nullopt;
    auto effort = content.string({"reasoning", "effort"});
    if (!effort || text::trim(*effort).empty()) return std::nullopt;
    return effort;
}

void read_form(IncomingRequest& request) {
    request.form = multipart::parse(request.exchange.headers(), request.content.bytes);
    const auto* model = request.form->find("model");
    if (model && text::is_valid_utf8(model->data)) request.model = model->data;
}

void read_json(IncomingRequest& request) {
    request.content.json = json::Outline::of(*request.content.bytes);
    request.model = request.content.string({"model"});
    request.known.reasoning_effort = reasoning_effort(request.content, request.path);
}

}  // namespace

IncomingRequest describe(ProxyShared& proxy, http::Exchange& exchange) {
    IncomingRequest request{.exchange = exchange,
                            .path = exchange.path(),
                            .query = exchange.query(),
                            .turn = turn_metadata(exchange.headers())};
    request.known = {.id = ++proxy.stats.next_request_id,
                     .method = exchange.method(),
                     .path = text::to_valid_utf8(exchange.path()),
                     .thread_hash = thread_hash(request.turn),
                     .request_kind = request.turn.request_kind};
    return request;
}

Task<void> take_body(IncomingRequest& request, http::Body body) {
    request.known.bytes_in = body->size();
    request.content.bytes = std::move(body);
    const bool is_form =
        is_codex_model_path(request.path) && multipart::is_multipart(request.exchange.headers());
    co_await work_on(request.known.bytes_in,
                     [&] { is_form ? read_form(request) : read_json(request); });
}

}  // namespace desktop_lib::commands::codex_http_proxy
