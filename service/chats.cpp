// Simulates the part of Korvel's service that the AI assistant WorkBuddy uses: chat completions,
// and the credential for them.
#include "base/crypto.h"
#include "base/text.h"
#include "base/times.h"
#include "deployment.h"
#include "service/stand_in.h"

namespace korvel::service {

namespace {

using json::Array;
using json::Object;
using json::Value;

// Looks only for the scheme "Bearer " with its space, not at the credential after it; any other
// value gets 401. Nothing is stored about the token that is issued.
Task<void> issue_credential(const Request& request, http::Exchange& exchange) {
    if (!request.headers.get("authorization").starts_with("Bearer ")) {
        co_return co_await respond_json(exchange, 401, Object{{"error", "unauthorized"}});
    }
    constexpr std::int64_t hour_ms = 3'600'000;
    const auto token =
        std::string(desktop_lib::deployment::workbuddy_token_prefix) + crypto::new_uuid();
    // The expiry is an absolute time in milliseconds, not a duration: one hour is 3'600'000 ms
    // after now.
    co_await respond_json(exchange, 200,
                          Object{{"token", token}, {"expiresAt", times::now_ms() + hour_ms}});
}

// Wraps a choice in the fields that whole responses and stream chunks share; `kind` tells the two
// apart. The choice is taken by value because the index is added to it here.
Value part(const Value& model, std::string_view kind, Object choice) {
    choice.set("index", 0);
    // "created" is in whole seconds, so 1'700'000'000'500 ms becomes 1'700'000'000.
    return Object{{"id", "chatcmpl-1"},
                  {"object", kind},
                  {"created", times::now_ms() / 1000},
                  {"model", model},
                  {"choices", Array{std::move(choice)}}};
}

// Returns the model's message. If the request offers a tool, the model calls it with "OK".
// Otherwise, it repeats the last message.
Object model_message(const Value& body) {
    // Each pointer is null if the field is not a list, so it must be checked before use.
    const auto *tools = body["tools"].array(), *messages = body["messages"].array();
    if (tools && !tools->empty()) {
        // "arguments" is a string that contains JSON, not an object. Only the first tool that the
        // request offers is called.
        const Object call{{"id", "call_1"},
                          {"type", "function"},
                          {"function", Object{{"name", tools->front()["function"]["name"]},
                                              {"arguments", R"({"value":"OK"})"}}}};
        return {{"role", "assistant"}, {"content", nullptr}, {"tool_calls", Array{call}}};
    }
    // Content that is not a string, such as a list of parts, counts as empty, and the reply is
    // then just "You said: ".
    const auto* said =
        messages && !messages->empty() ? messages->back()["content"].string() : nullptr;
    return {{"role", "assistant"}, {"content", "You said: " + (said ? *said : "")}};
}

Task<void> complete_chat(const Request& request, http::Exchange& exchange) {
    const auto body = request.json();
    if (!body["messages"].array()) {
        const Object error{{"message", "messages must be a list"}, {"code", "invalid_request"}};
        co_return co_await respond_json(exchange, 400, Object{{"error", error}});
    }
    const auto message = model_message(body);
    // Only the JSON value true starts a stream. A missing field, false or the string "true" gets
    // one whole response.
    if (body["stream"] != Value(true)) {
        co_return co_await respond_json(exchange, 200,
                                        part(body["model"], "chat.completion",
                                             {{"message", message}, {"finish_reason", "stop"}}));
    }
    // This fixes the status, so the check that can answer 400 has to come first.
    co_await exchange.begin_response(
        200, {{"content-type", "text/event-stream"}, {"x-request-id", "req-1"}});
    // Sends one server-sent event; the blank line ends it. The lambda captures by reference, so
    // each call must be awaited while this function's variables exist.
    const auto send = [&](Object delta, Value reason) -> Task<void> {
        const auto text = "data: " +
                          json::write(part(body["model"], "chat.completion.chunk",
                                           {{"delta", delta}, {"finish_reason", reason}})) +
                          "\n\n";
        co_await exchange.write(text);
    };
    co_await send({{"role", "assistant"}}, nullptr);
    // Both results of model_message have "content", possibly null, so `find` can be dereferenced
    // here.
    if (const auto* said = message.find("content")->string()) {
        // Cuts the text into pieces of up to four characters: "You said: Hi" is sent as "You ",
        // "said" and ": Hi". The piece's size in bytes is what moves `rest` forward.
        for (std::string_view rest = *said; !rest.empty();) {
            const auto piece = text::first_characters(rest, 4);
            co_await send({{"content", piece}}, nullptr);
            rest.remove_prefix(piece.size());
        }
    }
    // An empty delta with a finish reason ends the choice; "[DONE]" then ends the stream.
    co_await send({}, "stop");
    co_await exchange.finish("data: [DONE]\n\n");
}

}  // namespace

void add_chats(StandIn& stand_in) {
    stand_in.on("POST", "/api/relay/workbuddy", issue_credential);
    stand_in.on("POST", "/v1/chat/completions", complete_chat);
}

}  // namespace korvel::service
