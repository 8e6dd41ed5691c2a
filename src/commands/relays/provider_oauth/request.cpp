#include "commands/relays/provider_oauth/request.h"

#include "base/crypto.h"
#include "base/log.h"
#include "base/text.h"
#include "base/url.h"
#include "commands/codex/tool/program.h"
#include "commands/codex/tool/spawn_candidates.h"
#include "commands/proxy/codex_http_proxy/patience.h"
#include "commands/proxy/codex_http_proxy/visible_header.h"
#include "commands/relays/provider_oauth/images.h"

namespace desktop_lib::commands::provider_oauth {

namespace multipart = codex_http_proxy::multipart;
using json::Array;
using json::Object;
using json::Value;

namespace {

struct Operation {
    Endpoint endpoint;
    std::string_view method, path;
};
constexpr Operation operations[] = {
    {Endpoint::models, "GET", "/models"},
    {Endpoint::responses, "POST", "/responses"},
    {Endpoint::compact, "POST", "/responses/compact"},
    {Endpoint::image_generations, "POST", "/images/generations"},
    {Endpoint::image_edits, "POST", "/images/edits"},
    {Endpoint::search, "POST", "/alpha/search"},
};

bool fits_header(std::string_view text) {
    return std::ranges::none_of(
        text, [](unsigned char byte) { return (byte < 0x20 && byte != '\t') || byte == 0x7F; });
}

Value read_body(Endpoint endpoint, const http::Headers& headers, const http::Body& body) {
    if (endpoint == Endpoint::models) return nullptr;
    if (endpoint == Endpoint::image_edits && multipart::is_multipart(headers)) {
        return image_edit_of(multipart::parse(headers, body));
    }
    auto value = json::try_parse(*body);
    if (!value || !value->object()) throw Failure("模型请求格式不正确。");
    return std::move(*value);
}

// Removes fields that the backend refuses, and adds those that it requires.
void normalize(Endpoint endpoint, Object& body) {
    const auto remove = [&](std::initializer_list<std::string_view> keys) {
        for (const auto key : keys) body.erase(key);
    };
    if (makes_images(endpoint)) return;
    if (endpoint == Endpoint::search) {
        remove({"prompt_cache_key", "prompt_cache_retention"});
        return;
    }

    const auto* previous = body.find("previous_response_id");
    if (endpoint == Endpoint::responses && previous && !previous->is_null()) {
        throw Failure("此账号连接需要完整会话历史，请重新建立 HTTP 请求。");
    }
    const auto* instructions = body.find("instructions");
    if (!instructions || !instructions->string()) body.set("instructions", "");
    if (auto* input = body.find("input"); input && input->string()) {
        *input = Array{
            Object{{"role", "user"},
                   {"content", Array{Object{{"type", "input_text"}, {"text", *input->string()}}}}}};
    }
    if (endpoint == Endpoint::compact) {
        remove({"stream", "store"});
        return;
    }
    body.set("store", false);
    body.set("stream", true);
    remove({"max_output_tokens", "max_tokens", "temperature", "top_p", "truncation", "background",
            "prompt_cache_retention", "safety_identifier", "stream_options"});
}

// Returns the version of Codex that we tell the backend, which lists models only for versions that
// know them.
std::string announced_version(Endpoint endpoint, std::string_view query,
                              const http::Headers& headers) {
    constexpr auto known_good = "0.154.0";
    for (const auto& [name, value] : form_decoded(query)) {
        if (name == "client_version" && !value.empty() && value.size() <= 128) return value;
    }
    if (const auto version = codex_http_proxy::visible_header(headers, "version")) {
        return std::string(*version);
    }
    if (endpoint != Endpoint::models) return known_good;

    const auto programs = remote::codex_spawn_candidates();
    const auto installed =
        programs.empty() ? std::nullopt : codex::probe_version_cached(programs.front());
    if (!installed) log_line("provider_oauth_models_version_fallback: version={}", known_good);
    return installed.value_or(known_good);
}

http::Headers session_headers(Endpoint endpoint, const http::Headers& headers) {
    http::Headers session;
    for (const auto* name : {"x-session-id", "session-id", "session_id"}) {
        const auto* value = headers.find(name);
        if (value && session.empty()) session.add("session-id", *value);
    }
    const auto* request_id = headers.find("x-client-request-id");
    if (request_id) session.add("x-client-request-id", *request_id);
    if (endpoint == Endpoint::responses) {
        const auto id = request_id ? *request_id : crypto::new_uuid();
        if (!session.find("session-id")) session.add("session-id", id);
        session.set("x-client-request-id", id);
    }
    return session;
}

}  // namespace

std::optional<Endpoint> endpoint_of(std::string_view method, std::string_view path) {
    if (!path.starts_with("/v1")) return std::nullopt;
    for (const auto& operation : operations) {
        if (operation.method == method && operation.path == path.substr(3)) {
            return operation.endpoint;
        }
    }
    return std::nullopt;
}

std::string_view path_of(Endpoint endpoint) {
    return std::ranges::find(operations, endpoint, &Operation::endpoint)->path;
}

bool makes_images(Endpoint endpoint) {
    return endpoint == Endpoint::image_generations || endpoint == Endpoint::image_edits;
}

PreparedRequest prepare_request(Endpoint endpoint, std::string_view query,
                                const http::Headers& headers, http::Body body) {
    PreparedRequest request{.endpoint = endpoint, .body = read_body(endpoint, headers, body)};
    request.stream_requested =
        endpoint != Endpoint::compact && request.body["stream"] == Value(true);
    if (auto* members = request.body.object()) normalize(endpoint, *members);
    request.announced_version = announced_version(endpoint, query, headers);
    request.headers = session_headers(endpoint, headers);
    request.can_wait = codex_http_proxy::can_wait(headers);
    return request;
}

http::Headers upstream_headers(const Account& account, http::Headers headers, bool streaming) {
    if (account.provider != Provider::chatgpt) throw Failure(not_supported);
    const auto colon = account.identity.rfind(':');
    const auto workspace =
        colon == std::string::npos ? std::string() : account.identity.substr(colon + 1);
    if (workspace.empty() || !fits_header(workspace) || !fits_header(account.access_token)) {
        throw Failure(sign_in_again);
    }
    headers.set("authorization", "Bearer " + account.access_token);
    headers.set("chatgpt-account-id", workspace);
    headers.set("originator", "codex_cli_rs");
    headers.set("openai-beta", "responses=experimental");
    headers.set("accept", streaming ? "text/event-stream" : "application/json");
    headers.set("content-type", "application/json");
    const auto* session = headers.find("session-id");
    if (session && !headers.find("x-client-request-id")) {
        headers.set("x-client-request-id", *session);
    }
    return headers;
}

}  // namespace desktop_lib::commands::provider_oauth
