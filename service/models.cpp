// Simulates Korvel's model service, as Codex uses it. The user's last message chooses what the
// model does:
//
//     run: ls -la            calls the shell tool with that command, then repeats its output
//     ask: rm file           like "run", but asks the user for approval first
//     say: N                 answers with N words, each in an event of its own
//     slow: N                like "say", but with a pause of 50 ms after each word
//     status: 429 text       answers with that HTTP status
//     cut                    breaks the connection in the middle of the response
//     unfinished             ends the response without its last event
//     items: [{…}, …]        answers with these output items
//
// Anything else is answered with "You said: …".
//
// Like the real service, it encrypts the model's reasoning and the summaries of long conversations
// for the account that sends the request. It refuses a request that contains something encrypted
// for another account.
#include "base/crypto.h"
#include "base/times.h"
#include "service/stand_in.h"

namespace korvel::service {

namespace {

using json::Array;
using json::Object;
using json::Value;

// A white image of one pixel.
constexpr auto tiny_png =
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR4nGP4//8/AAX+Av4N70a4AAAAAElFTkSuQmCC";

// Sends events in the format of the real model service: `event: TYPE`, `data: {"type": TYPE, …}`.
class EventStream {
 public:
    explicit EventStream(http::Exchange& exchange) : exchange_(exchange) {}

    Task<void> begin() {
        co_await exchange_.begin_response(200, {{"content-type", "text/event-stream"}});
    }
    Task<void> send(std::string type, Object data) {
        Object event{{"type", type}};
        for (const auto& [key, value] : data) event.add(key, value);
        co_await exchange_.write(fmt::format("event: {}\ndata: {}\n\n", type, json::write(event)));
    }

 private:
    http::Exchange& exchange_;
};

std::string text_of(const Value& content) {
    if (const auto* text = content.string()) return *text;
    std::string all;
    if (const auto* parts = content.array()) {
        for (const auto& part : *parts) {
            if (const auto* text = part["text"].string()) all += *text;
        }
    }
    return all;
}

// Returns the user's last message. Skips texts that begin with "<": Codex adds them to the user's
// messages to describe the environment and pictures.
std::string last_user_message(const Array& input) {
    for (auto item = input.rbegin(); item != input.rend(); ++item) {
        const auto& content = (*item)["content"];
        const auto* role = (*item)["role"].string();
        if (!role || *role != "user") continue;
        if (const auto* text = content.string()) return *text;
        if (!content.array()) continue;
        std::string words;
        for (const auto& part : *content.array()) {
            const auto* text = part["text"].string();
            if (text && !text->starts_with('<')) words += *text;
        }
        if (!words.empty()) return words;
    }
    return "";
}

Value message(std::string text) {
    return Object{{"type", "message"},
                  {"role", "assistant"},
                  {"id", "msg_" + crypto::new_uuid()},
                  {"content", Array{Object{{"type", "output_text"}, {"text", std::move(text)}}}}};
}

Value shell_call(std::string command, bool ask) {
    Object arguments{{"cmd", std::move(command)}, {"yield_time_ms", 1000}};
    if (ask) {
        arguments.add("sandbox_permissions", "require_escalated");
        arguments.add("justification", "The command needs to write outside the work folder.");
    }
    return Object{{"type", "function_call"},
                  {"name", "exec_command"},
                  {"call_id", "call_" + crypto::new_uuid()},
                  {"arguments", json::write(arguments)}};
}

Object usage_of(const TokenUsage& usage) {
    return {{"input_tokens", usage.input},
            {"input_tokens_details", Object{{"cached_tokens", usage.cached}}},
            {"output_tokens", usage.output},
            {"output_tokens_details", Object{{"reasoning_tokens", 0}}},
            {"total_tokens", usage.input + usage.output}};
}

std::string encrypt(const Request& request, std::string_view text) {
    // Identify the account by its id if possible, because a ChatGPT account gets new access tokens
    // from time to time.
    const auto* id = request.headers.find("chatgpt-account-id");
    const auto account = id ? *id : request.headers.get("authorization");
    return fmt::format("gAAAA{}:{}", crypto::sha256_hex(account).substr(0, 8), text);
}

bool can_decrypt(const Request& request, const Value& item) {
    if (item["type"] != "reasoning" && item["type"] != "compaction") return true;
    return item["encrypted_content"].text().starts_with(encrypt(request, ""));
}

// What the model does in response to a request.
struct Turn {
    Array items;
    std::uint64_t words = 0;
    std::chrono::milliseconds pause{0};
    bool cut = false;
    bool unfinished = false;
    int status = 200;
    std::string error;
};

Turn decide(const Request& request, const Array& input) {
    // Skip "developer" messages, because Codex may add one after a command's output, to list the
    // commands that are still running.
    const auto latest = std::find_if(input.rbegin(), input.rend(),
                                     [](const Value& item) { return item["role"] != "developer"; });
    const auto* last = latest == input.rend() ? nullptr : (*latest)["type"].string();
    if (last && *last == "compaction_trigger") {
        const auto summary = encrypt(request, "a short summary");
        return {.items = {Object{{"type", "compaction"}, {"encrypted_content", summary}}}};
    }
    if (last && last->ends_with("_output")) {
        return {.items = {message("Done: " + text_of((*latest)["output"]))}};
    }

    const auto said = last_user_message(input);
    const auto colon = said.find(": ");
    const auto word = said.substr(0, colon);
    const auto rest = colon == said.npos ? "" : said.substr(colon + 2);
    if (word == "run" || word == "ask") return {.items = {shell_call(rest, word == "ask")}};
    if (word == "say") return {.words = std::stoull(rest)};
    if (word == "slow") return {.words = std::stoull(rest), .pause = std::chrono::milliseconds(50)};
    if (word == "status") {
        return {.status = std::stoi(rest),
                .error = rest.substr(std::min<std::size_t>(4, rest.size()))};
    }
    if (word == "items") return {.items = *json::parse(rest).array()};
    if (said == "cut") return {.words = 3, .cut = true};
    if (said == "unfinished") return {.words = 3, .unfinished = true};
    return {.items = {message("You said: " + said)}};
}

// Returns the conversation in a request's "input", which may also be a plain text: the user's
// message.
Array conversation_of(const Value& input) {
    if (const auto* items = input.array()) return *items;
    return {Object{{"role", "user"}, {"content", input}}};
}

// Completes the response and counts the tokens that it used.
void complete(StandIn& stand_in, const Request& request, const Turn& turn, Object& response) {
    const auto* model = response.find("model")->string();
    const auto input = request.body.size() / 4;
    const TokenUsage usage{times::now_ms(), model ? *model : "", input, input / 2,
                           std::max<std::uint64_t>(turn.words, 5)};
    stand_in.add_usage(usage);
    response.add("status", "completed");
    response.add("output", turn.items);
    response.add("usage", usage_of(usage));
}

}  // namespace

Task<void> respond(StandIn& stand_in, const Request& request, http::Exchange& exchange) {
    const auto body = request.json();
    if (!body["input"].array() && !body["input"].string()) {
        co_return co_await respond_json(
            exchange, 400,
            Object{{"error", Object{{"message", "input must be a list or a text"}}}});
    }
    const auto input = conversation_of(body["input"]);
    if (!std::ranges::all_of(input, std::bind_front(can_decrypt, std::cref(request)))) {
        co_return co_await respond_json(
            exchange, 400,
            Object{{"error", Object{{"message", "The encrypted content could not be verified."},
                                    {"type", "invalid_request_error"},
                                    {"param", nullptr},
                                    {"code", "invalid_encrypted_content"}}}});
    }
    auto turn = decide(request, input);
    if (turn.status != 200) {
        co_return co_await respond_json(
            exchange, turn.status,
            Object{{"error", Object{{"message", turn.error}, {"code", "told_to_fail"}}}});
    }

    const auto* wanted = body["include"].array();
    if (wanted && std::ranges::find(*wanted, "reasoning.encrypted_content") != wanted->end() &&
        !input.empty() && input.back()["type"] != "compaction_trigger") {
        turn.items.insert(turn.items.begin(),
                          Object{{"type", "reasoning"},
                                 {"id", "rs_" + crypto::new_uuid()},
                                 {"summary", Array()},
                                 {"encrypted_content", encrypt(request, "thoughts")}});
    }

    Object response{
        {"id", "resp_" + crypto::new_uuid()}, {"object", "response"}, {"model", body["model"]}};
    if (body["stream"] == Value(false)) {
        complete(stand_in, request, turn, response);
        co_return co_await respond_json(exchange, 200, response);
    }

    EventStream events(exchange);
    co_await events.begin();
    co_await events.send("response.created", {{"response", response}});
    std::string text;
    for (std::uint64_t i = 0; i < turn.words; ++i) {
        const auto word = fmt::format("word{} ", i);
        text += word;
        co_await events.send("response.output_text.delta", {{"delta", word}});
        if (turn.pause.count() > 0) co_await sleep_for(turn.pause);
    }
    if (turn.cut) co_return exchange.cut();
    if (turn.words > 0) turn.items.push_back(message(text));
    for (std::size_t i = 0; i < turn.items.size(); ++i) {
        co_await events.send("response.output_item.done",
                             {{"output_index", i}, {"item", turn.items[i]}});
    }
    if (!turn.unfinished) {
        complete(stand_in, request, turn, response);
        co_await events.send("response.completed", {{"response", response}});
    }
    co_await exchange.finish();
}

Task<void> make_image(const Request&, http::Exchange& exchange) {
    co_await respond_json(
        exchange, 200,
        Object{{"created", 1'772'863'509}, {"data", Array{Object{{"b64_json", tiny_png}}}}});
}

namespace {

Task<void> list_models(const Request&, http::Exchange& exchange) {
    Array models;
    for (const auto* id : {"gpt-5.5", "gpt-5.5-mini", "gpt-image-2"}) {
        models.push_back(Object{{"id", id}, {"object", "model"}});
    }
    co_await respond_json(exchange, 200, Object{{"object", "list"}, {"data", models}});
}

}  // namespace

void add_models(StandIn& stand_in) {
    stand_in.on("POST", "/v1/responses",
                [&stand_in](const Request& request, http::Exchange& exchange) {
                    return respond(stand_in, request, exchange);
                });
    stand_in.on("GET", "/v1/models", list_models);
    stand_in.on("POST", "/v1/images/generations", make_image);
    stand_in.on("POST", "/v1/images/edits", make_image);
}

}  // namespace korvel::service
