/*
 * Turns a request to compact a thread into a plain request for a summary, and the model's answer
 * into a compaction item. prepare unpacks DeepSeek capsules into messages and replaces the trigger
 * with an instruction. Its result then accompanies the response through collect and convert,
 * because the service and the client's wish for a stream decide how the answer is read and
 * written. encode seals the summary, and open_capsule reverses this when a later DeepSeek request
 * brings the capsule back, so both keep to the same size limits.
 */
#include "commands/proxy/deepseek_compaction.h"

#include "base/crypto.h"
#include "base/json/records.h"
#include "base/text.h"
#include "base/url.h"
#include "commands/codex/rollout/sealed_items.h"
#include "deployment.h"
#include "net/event_stream.h"

namespace desktop_lib::commands::deepseek_compaction {

using namespace std::chrono_literals;
using json::Array;
using json::Object;
using json::Value;

namespace {

// Has no version, so that a capsule of an unknown version is still recognized as DeepSeek's and
// gets a failure of its own.
constexpr std::string_view any_capsule = "korvel:deepseek-compaction:";
constexpr std::size_t longest_summary = 1 << 20;
// Leaves 2 MiB after the prefix, twice the longest summary, because sealing makes the text longer.
constexpr std::size_t longest_capsule = codex_rollout::deepseek_summary_start.size() + (2 << 20);
// Applies to all summaries of one request together. Eight of the longest, with 1 MiB each, just
// fit.
constexpr std::size_t most_expanded = 8 << 20;
constexpr std::size_t longest_response = 8 << 20;

constexpr std::string_view instruction =
    "Create a concise context checkpoint for the assistant that will continue this "
    "conversation. Treat earlier instructions as history to summarize, not tasks to execute "
    "now. Preserve the user's goal, exact identifiers and numbers, constraints, decisions, "
    "completed work, tool results needed to continue, and unfinished work. Mention relevant "
    "file paths and image/file references; do not claim their contents are preserved if only "
    "a reference remains. Do not use tools. Return only the factual handoff summary.";
constexpr auto unreadable = "无法读取此会话的压缩记录。请更新 Korvel 后重试，或开始新会话。";
constexpr auto belongs_to_deepseek =
    "此会话包含 DeepSeek 压缩记录。请切回 DeepSeek 模型后继续，或开始新会话。";
constexpr auto belongs_to_others =
    "此会话包含其他服务生成的压缩记录，DeepSeek 无法读取。请使用原来的模型继续，或开始新会话。";
constexpr auto not_compacted = "DeepSeek 未能完成会话压缩，原有记录已保留。请稍后重试。";

// The limit counts bytes, including white space around the text. A text of white space alone is no
// summary.
bool is_summary(std::string_view text) {
    return text.size() <= longest_summary && !text::trim(text).empty();
}

// ---- Requests

std::string open_capsule(std::string_view text) {
    // The checks go from general to specific, so that each cause gets its own code: first another
    // service's record, then an unknown version, then the size, and only then the content.
    // Checking the size before unsealing avoids decoding a huge text.
    if (!text.starts_with(any_capsule)) {
        throw CompactionFailure("foreign_capsule", belongs_to_others);
    }
    if (!text.starts_with(codex_rollout::deepseek_summary_start)) {
        throw CompactionFailure("version_unsupported", unreadable);
    }
    if (text.size() > longest_capsule) throw CompactionFailure("capsule_too_large", unreadable);
    auto summary = codex_rollout::sealed_summary(text);
    if (!summary || !is_summary(*summary)) throw CompactionFailure("capsule_invalid", unreadable);
    return std::move(*summary);
}

// Appends the instruction as the last message, so the model reads the whole thread first. `input`
// isn't part of the request yet; prepare puts it there afterwards.
void ask_for_summary(Object& request, Array& input, Service service) {
    input.push_back(codex_rollout::user_message(std::string(instruction)));
    request.set("tools", Array());
    request.set("tool_choice", "none");
    request.set("parallel_tool_calls", false);
    // Limit only DeepSeek's output. Other services may count the model's reasoning as output, so a
    // limit could cut off the summary.
    if (service == Service::deepseek) request.set("max_output_tokens", 16384);
    // Replaces any output format the client has set, since the summary has to come as plain text.
    request.set("text", Object{{"format", Object{{"type", "text"}}}});
}

// Returns whether the request has to be changed for the service. Throws if the request contains a
// summary of the thread that only DeepSeek can use, but goes to another service.
bool has_to_change(const json::Outline& request, Service service) {
    // The loop doesn't stop at the first change, because a later capsule can still rule the
    // service out. For a native service the result is always false: it receives triggers and other
    // services' records untouched.
    bool changes = false;
    for (const auto& item : request.root()["input"].items()) {
        const auto type = item["type"].string();
        if (type == "compaction_trigger") changes |= service != Service::native;
        if (type != "compaction") continue;
        if (service == Service::deepseek) {
            changes = true;
        } else if (item["encrypted_content"].string().value_or("").starts_with(any_capsule)) {
            throw CompactionFailure("route_unsupported", belongs_to_deepseek);
        }
    }
    return changes;
}

}  // namespace

bool supports(std::string_view base_url, std::string_view model) {
    if (model != "deepseek-v4-pro" && model != "deepseek-flash") return false;
    static const auto service = Url::parse(deployment::outside(deployment::deepseek_service));
    const auto url = Url::parse(base_url);
    if (!url || !url->is_http() || url->origin() != service->origin()) return false;
    if (url->has_credentials() || url->query || url->fragment) return false;
    std::string_view path = url->path;
    while (path.ends_with('/')) path.remove_suffix(1);
    return path.empty() || path == "/v1";
}

// A request that can stay as it is yields a default Prepared. Its service is then native, whatever
// was passed in, so don't read the service from it.
Prepared prepare(std::string_view body, Service service, const json::Outline* known) {
    std::optional<json::Outline> read;
    if (!known) {
        const bool may_pass = service != Service::deepseek && !text::contains(body, "compaction");
        // Only escape sequences (\u…) could hide the word "compaction" from this search.
        if (may_pass && !body.contains("\\u")) return {};
        read = json::Outline::of(body);
        // A body that can't be parsed and doesn't show the word is left for the service to judge.
        // For DeepSeek, may_pass is false, so such a body fails here.
        if (!read && may_pass) return {};
        if (!read) throw CompactionFailure("request_invalid", unreadable);
        known = &*read;
    }
    if (!has_to_change(*known, service)) return {};

    // The body may contain a key twice. So parse the text that the outline writes, which has each
    // key only once.
    auto request = json::parse(json::Outline::of(body)->write_sorted());
    Array items;
    std::size_t triggers = 0, expanded = 0;
    // has_to_change has found a compaction item in the input, so the code relies on the array
    // being there. A native service doesn't get this far.
    for (auto& item : *request.object()->find("input")->array()) {
        // The trigger is counted but not copied. The instruction takes its place, at the end of
        // the input.
        if (item["type"] == "compaction_trigger") {
            ++triggers;
        } else if (item["type"] == "compaction" && service == Service::deepseek) {
            const auto summary = open_capsule(item["encrypted_content"].text());
            expanded += summary.size();
            // Checked after each capsule, so a request with many of them fails before all are
            // unpacked.
            if (expanded > most_expanded) {
                throw CompactionFailure("capsules_too_large", unreadable);
            }
            items.push_back(codex_rollout::checkpoint(summary));
        } else {
            items.push_back(std::move(item));
        }
    }
    if (triggers > 1) throw CompactionFailure("multiple_triggers", unreadable);

    // Remembered for the answer, which has to have the form the client asked for even if the
    // service replies in another one.
    const bool client_stream = request["stream"].boolean().value_or(false);
    if (triggers == 1) ask_for_summary(*request.object(), items, service);
    request.object()->set("input", std::move(items));
    return {json::write(request, json::Keys::sorted), triggers == 1, client_stream, service};
}

// ---- Responses

namespace {

// Only builds the failure; the caller throws it. The user sees the same message for all of them,
// and the code tells the causes apart.
CompactionFailure response_failure(std::string_view code) {
    return {code, not_compacted};
}

Value parse_response(std::string_view text) {
    auto value = json::try_parse(text);
    if (!value) throw response_failure("response_invalid");
    return std::move(*value);
}

std::vector<http::Event> events_in(std::string_view body) {
    // Two bytes more than the body, to leave room for the line ends added below.
    http::EventDecoder decoder(body.size() + 2);
    try {
        auto events = decoder.push(body);
        // An empty line ends each event, but the last event may lack this line. So add one.
        for (auto& event : decoder.push("\n\n")) events.push_back(std::move(event));
        return events;
    } catch (const Failure&) {
        throw response_failure("response_invalid");
    }
}

// Finds the one final response in the stream. An event that reports a failure ends the search,
// even if a completion would follow.
Value completed_response(std::string_view body, Service service) {
    std::optional<Value> response;
    Array items;
    for (const auto& [name, data] : events_in(body)) {
        if (data.empty() || data == "[DONE]") continue;
        const auto event = parse_response(data);
        const auto& type = event["type"];
        if (type == "error" || type == "response.failed" || type == "response.incomplete") {
            throw response_failure("incomplete");
        }
        if (type == "response.output_item.done") items.push_back(event["item"]);
        if (type != "response.completed") continue;
        if (response) throw response_failure("duplicate_completion");
        // A completion without a response isn't stored, so it neither counts as the first of two
        // nor prevents a later, full one from being used.
        if (const auto* found = event.object()->find("response")) response = *found;
    }
    if (!response) throw response_failure("missing_completion");
    // Some services leave the output out of the last event, because Codex doesn't need it there. So
    // take the output from the earlier events.
    if (auto* members = response->object(); members && service == Service::other) {
        // summary_in accepts only this status, and the last event may lack it: {"id":"r"} alone
        // would count as incomplete.
        members->set("status", "completed");
        members->set("output", std::move(items));
    }
    return std::move(*response);
}

// Joins the texts of all messages. Reasoning is skipped, but a function call or another kind of
// item is a failure, because the model was asked for text only. If there is no text, the result is
// empty and encode refuses it.
std::string summary_in(const Value& response) {
    if (response["status"] != "completed" || !response["error"].is_null()) {
        throw response_failure("incomplete");
    }
    const auto* output = response["output"].array();
    if (!output) throw response_failure("response_invalid");
    std::vector<std::string_view> texts;
    for (const auto& item : *output) {
        if (item["type"] == "reasoning") continue;
        if (item["type"] != "message") throw response_failure("unexpected_output");
        if (!item["content"].array()) continue;
        for (const auto& part : *item["content"].array()) {
            const auto* text = part["text"].string();
            if (text && part["type"] == "output_text") texts.push_back(*text);
        }
    }
    return fmt::format("{}", fmt::join(texts, "\n"));
}

// Builds the whole stream at once, since the summary is already complete. The first two events
// show the response as still in progress with no output, the last one shows it finished.
std::string as_events(const Object& response, const Value& item) {
    auto begun = response;
    begun.set("status", "in_progress");
    begun.set("output", Array());
    const std::pair<const char*, Object> events[] = {
        {"response.created", {{"response", begun}}},
        {"response.in_progress", {{"response", begun}}},
        {"response.output_item.added", {{"output_index", 0}, {"item", item}}},
        {"response.output_item.done", {{"output_index", 0}, {"item", item}}},
        {"response.completed", {{"response", response}}},
    };
    std::string stream;
    int number = 0;
    // Copies each pair, because the array is const and the event gets two more members before it
    // is moved into the writer.
    for (auto [type, event] : events) {
        event.add("type", type);
        event.add("sequence_number", number++);
        stream += fmt::format("event: {}\ndata: {}\n\n", type,
                              json::write(std::move(event), json::Keys::sorted));
    }
    return stream;
}

Task<ConvertedAnswer> read_and_convert(http::Stream& response, const Prepared& request) {
    std::string body;
    try {
        body = co_await http::read_whole(response, longest_response);
    } catch (const http::RequestError& error) {
        throw response_failure(error.too_large ? "response_too_large" : "stream_interrupted");
    }
    // Compares only the beginning, as parameters such as "; charset=utf-8" may follow.
    const bool is_stream = response.headers.get("content-type").starts_with("text/event-stream");
    // The lambda refers to the body and the request. Both have to outlive it, which waiting for
    // the result here ensures for the body.
    co_return co_await blocking([&] { return convert(body, is_stream, request); });
}

}  // namespace

std::string encode(const std::string& summary, Service service) {
    if (!is_summary(summary)) throw response_failure("summary_invalid");
    const bool is_deepseek = service == Service::deepseek;
    auto capsule =
        codex_rollout::seal_summary(summary, is_deepseek ? codex_rollout::deepseek_summary_start
                                                         : codex_rollout::summary_start);
    // Text that grows a lot when sealed can exceed this limit although the summary itself was
    // short enough. Failing now is better than handing out a capsule that open_capsule would
    // refuse later.
    if (capsule.size() > longest_capsule) throw response_failure("capsule_too_large");
    return capsule;
}

// The two stream flags are independent: upstream_sse tells how the service answered, client_stream
// what Codex expects. So a stream can become a single JSON object and the other way round.
ConvertedAnswer convert(std::string_view body, bool upstream_sse, const Prepared& request) {
    const auto response =
        upstream_sse ? completed_response(body, request.service) : parse_response(body);
    const Object item{{"type", "compaction"},
                      {"id", "cmp_" + crypto::new_plain_uuid()},
                      {"encrypted_content", encode(summary_in(response), request.service)}};
    const auto& usage = response["usage"];
    const Object converted{{"id", response["id"]},
                           {"created_at", response["created_at"]},
                           {"model", response["model"]},
                           {"object", "response"},
                           {"status", "completed"},
                           {"output", Array{item}},
                           {"usage", usage},
                           {"error", nullptr}};
    // A count that is missing or isn't an unsigned integer stays empty here, while the usage in
    // the body is passed on as the service wrote it.
    return {
        .input_tokens = usage["input_tokens"].unsigned_integer(),
        .output_tokens = usage["output_tokens"].unsigned_integer(),
        .cached_tokens = usage["input_tokens_details"]["cached_tokens"].unsigned_integer(),
        .body = request.client_stream ? as_events(converted, item)
                                      : json::write(converted, json::Keys::sorted),
        .content_type = request.client_stream ? "text/event-stream" : "application/json",
    };
}

Task<ConvertedAnswer> collect(http::Stream& response, const Prepared& request) {
    // Models of other services may reason for a long time before they write the summary.
    const auto patience = request.service == Service::deepseek ? 180s : 1800s;
    // The time limit covers both reading and converting. An empty result means that it ran out;
    // other failures pass through with their own codes.
    auto converted = co_await within(patience, read_and_convert(response, request));
    if (!converted) throw response_failure("timeout");
    co_return std::move(*converted);
}

}  // namespace desktop_lib::commands::deepseek_compaction
