#include "commands/relays/provider_oauth/response.h"

#include "base/log.h"
#include "base/text.h"
#include "commands/relays/provider_oauth/accounts.h"

namespace desktop_lib::commands::provider_oauth {

using json::Array;
using json::Object;
using json::Value;

namespace {

constexpr auto interrupted_text = "供应商响应提前结束，请检查任务状态后再决定是否重试。";

const Value& first_present(const Value& first, const Value& second) {
    return first.is_null() ? second : first;
}

// Returns the service's error message, unless it could contain a token or a key.
std::optional<std::string> safe_error_text(const Value& value) {
    const auto& member = value["message"].string() ? value["message"] : value["detail"];
    const auto text = text::with_single_blanks((value.string() ? value : member).text());
    if (text.empty() || std::ranges::any_of(text::characters(text), text::is_control)) {
        return std::nullopt;
    }
    const auto lower = text::lower_ascii(text);
    for (const auto* sign : {"access_token", "refresh_token", "authorization", "bearer ",
                             "client_secret", "secret", "sk-", "eyj"}) {
        if (lower.contains(sign)) return std::nullopt;
    }
    return std::string(text::first_characters(text, 512));
}

bool is_name(std::string_view text, std::string_view also) {
    return !text.empty() && text.size() <= 128 && std::ranges::all_of(text, [&](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
               also.contains(c);
    });
}

ErrorDetails usual_details(int status) {
    switch (status) {
        case 401:
            return {"reauth_required", sign_in_again};
        case 403:
            return {"model_not_allowed", "该账号没有使用此模型的权限，请检查订阅或更换模型。"};
        case 429:
            return {"rate_limited",
                    "当前账号额度不足或请求过于频繁，请稍后重试，或前往 Pivra 切换供应商。"};
        default:
            return {"provider_request_failed",
                    "该供应商暂时无法处理请求，请检查模型及输入内容后重试。"};
    }
}

Object plain_error(const ErrorDetails& details) {
    return {{"code", details.code}, {"message", details.message}};
}

Object typed_error(const ErrorDetails& details) {
    auto error = plain_error(details);
    error.add("type", "provider_oauth_error");
    return error;
}

Object failed_response(Object error) {
    return {{"object", "response"},
            {"status", "failed"},
            {"output", Array()},
            {"error", std::move(error)}};
}

}  // namespace

// ---- Errors

ErrorDetails upstream_error_details(const Value& response, int status) {
    const auto& told = first_present(response["error"], response["response"]["error"]);
    const auto& error = first_present(told, response);
    auto details = usual_details(status);

    // If an error has no "code", use its "type" instead. But if the response has no separate error
    // object, "type" is that of the whole event, so don't use it.
    const auto& code = error["code"].string() || told.is_null() ? error["code"] : error["type"];
    if (is_name(code.text(), "-._") && safe_error_text(code)) details.code = *code.string();
    if (auto text = safe_error_text(error)) {
        details.message = std::move(*text);
    } else if (auto text = safe_error_text(response)) {
        details.message = std::move(*text);
    }
    return details;
}

bool has_json_error(const Value& response) {
    const auto type = response["type"].text();
    return !response["error"].is_null() || response["detail"].string() ||
           response["status"] == "failed" || type == "error" || type == "response.failed";
}

Value error_body(const ErrorDetails& details) {
    return Object{{"error", typed_error(details)}};
}

// ---- Headers and models

http::Headers session_headers(const http::Headers& upstream) {
    http::Headers headers;
    for (const auto* name :
         {"x-codex-turn-state", "x-request-id", "x-codex-turn-metadata", "retry-after"}) {
        if (const auto* value = upstream.find(name)) headers.add(name, *value);
    }
    return headers;
}

std::vector<std::string> models(const Value& catalogue) {
    const auto* entries =
        catalogue["data"].array() ? catalogue["data"].array() : catalogue["models"].array();
    std::vector<std::string> ids;
    if (!entries) return ids;
    std::set<std::string_view> known;
    for (const auto& entry : *entries) {
        if (entry["enabled"] == Value(false) || entry["model_picker_enabled"] == Value(false) ||
            entry["visibility"] == "hide") {
            continue;
        }
        const auto& named = entry["id"].string() ? entry["id"] : entry["slug"];
        const auto& id = (named.string() ? named : entry).text();
        if (!id.empty() && known.insert(id).second) ids.emplace_back(id);
    }
    return ids;
}

// ---- Single events

std::optional<Value> event_value(const http::Event& event) {
    if (text::trim(event.data) == "[DONE]") return std::nullopt;
    auto value = json::try_parse(event.data);
    if (!value) throw Failure("流式响应格式不正确。");
    if (auto* members = value->object(); members && event.name) {
        const bool overrules = event.name == "error" || event.name == "response.failed";
        if (overrules || !members->find("type")) members->set("type", *event.name);
    }
    return value;
}

bool sanitize_event(Value& event) {
    const auto type = event["type"].text();
    const bool has_error = !event["error"].is_null();
    if (type == "error" || (has_error && type != "response.failed")) {
        const auto number = event["sequence_number"].unsigned_integer().value_or(0);
        event = Object{{"type", "error"},
                       {"sequence_number", number},
                       {"error", typed_error(upstream_error_details(event, 502))}};
    } else if (type == "response.failed" || !event["response"]["error"].is_null()) {
        const auto error = plain_error(upstream_error_details(event, 502));
        auto& members = *event.object();
        members.erase("message");
        if (has_error) members.set("error", error);
        auto* response = members.find("response");
        if (!response || !response->object()) {
            response = &members.set("response", Object{{"status", "failed"}});
        }
        response->object()->set("error", error);
    }
    constexpr std::string_view last[] = {"error", "response.done", "response.failed",
                                         "response.completed", "response.incomplete"};
    return std::ranges::count(last, event["type"].text()) > 0;
}

bool terminal_failed(const Value& event) {
    const auto type = event["type"].text();
    if (type == "response.done") {
        const auto* response = event["response"].object();
        const auto* status = response ? response->find("status") : nullptr;
        return status && *status != "completed";
    }
    return type == "error" || type == "response.failed" || type == "response.incomplete";
}

namespace {

// Writes the event in the format of an event stream.
std::string encode_event(const Value& event) {
    const auto type = event["type"].text();
    return fmt::format("{}data: {}\n\n",
                       is_name(type, "_.") ? fmt::format("event: {}\n", type) : "",
                       json::write(event, json::Keys::sorted));
}

}  // namespace

std::string completed_stream(const Value& response) {
    return encode_event(Object{{"type", "response.completed"}, {"response", response}});
}

std::string failed_stream(const Value& response, int status) {
    return encode_event(Object{
        {"type", "response.failed"},
        {"sequence_number", 0},
        {"response", failed_response(plain_error(upstream_error_details(response, status)))}});
}

// ---- Whole streams

std::size_t longest_event(bool images) {
    return images ? 64 << 20 : 8 << 20;
}

EventRelay::EventRelay(std::optional<std::uint64_t> images)
    : decoder_(longest_event(images.has_value())), images_(images) {}

std::string EventRelay::push(std::string_view piece) {
    std::string frames;
    try {
        for (const auto& event : decoder_.push(piece)) {
            frames += take(event);
            if (ended_) break;
        }
    } catch (const Failure&) {
        frames += interrupt();
    }
    return frames;
}

std::string EventRelay::take(const http::Event& received) {
    auto event = event_value(received);
    if (!event) return "";
    if (!(*event)["type"].string()) throw Failure("an event without a type");

    constexpr auto highest = std::numeric_limits<std::uint64_t>::max();
    if (const auto number = (*event)["sequence_number"].unsigned_integer()) {
        next_number_ = std::max(next_number_, *number == highest ? highest : *number + 1);
    }
    if (const auto* id = (*event)["response"]["id"].string()) response_id_ = *id;

    ended_ = sanitize_event(*event);
    const auto type = (*event)["type"].text();
    if (images_ && (type == "image_generation.completed" || type == "image_edit.completed")) {
        ended_ = ++finished_images_ == *images_;
    }
    return encode_event(*event);
}

std::string EventRelay::interrupt() {
    log_line("provider oauth stream interrupted or invalid");
    ended_ = true;
    const auto error = typed_error({"provider_stream_interrupted", interrupted_text});
    if (images_) return encode_event(Object{{"type", "error"}, {"error", error}});
    auto response = failed_response(error);
    if (response_id_) response.add("id", *response_id_);
    return encode_event(Object{{"type", "response.failed"},
                               {"sequence_number", next_number_},
                               {"response", std::move(response)}});
}

}  // namespace desktop_lib::commands::provider_oauth
