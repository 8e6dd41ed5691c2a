/*
 * Takes requests and responses through prepare and convert, and reads failures as short codes. The
 * helpers put JSON together as text instead of building values, so that the cases can contain
 * escapes, broken syntax and damaged capsules. The tests follow a summary from the request for it,
 * through the model's answer, to the next request that carries it. The tables at the end then list
 * what each direction refuses.
 */
#include "commands/proxy/deepseek_compaction.h"

#include <doctest/doctest.h>

#include "base/crypto.h"
#include "base/json/json.h"
#include "commands/codex/rollout/sealed_items.h"
#include "net/event_stream.h"

using namespace desktop_lib::commands::deepseek_compaction;
using namespace korvel;
using namespace std::literals;

namespace {

// An empty result means that the call succeeded. Only a CompactionFailure is caught, so another
// exception fails the test. The prefix that the constructor puts before each code is cut off,
// which keeps the tables short.
std::string code_of(const std::function<void()>& call) {
    try {
        call();
        return "";
    } catch (const CompactionFailure& failure) {
        return failure.code.substr("deepseek_compaction_"sv.size());
    }
}

// Seals any record without the checks in encode, so that the cases can include invalid ones.
std::string capsule(std::string_view record) {
    return "korvel:deepseek-compaction:v1:" + crypto::to_base64(record);
}
std::string compacted(const std::string& content) {
    return R"({"type":"compaction","encrypted_content":)" + json::quoted(content) + "}";
}
// The input is inserted unchecked, so a case can also break the request's syntax. The space and
// the unsorted keys show whether a body was rewritten.
std::string request(const std::string& input) {
    return R"({ "stream":true,"input":)" + input + R"(,"tools":[1],"model":"m"})";
}

// Uses CRLF line ends, which event streams may have as well as plain LF.
std::string event(std::string_view data) {
    return fmt::format("event: x\r\ndata: {}\r\n\r\n", data);
}
// The cached tokens are written as 1.0, a number that isn't an integer, to show that such a count
// is left out.
std::string completed(std::string_view output) {
    return fmt::format(
        R"({{"status":"completed","id":"r","output":[{}],"usage":{{"output_tokens":3,)"
        R"("input_tokens":7,"input_tokens_details":{{"cached_tokens":1.0}}}}}})",
        output);
}
const auto said = R"({"type":"message","content":[{"type":"output_text","text":"the facts"}]})"s;

ConvertedAnswer convert_for_deepseek(std::string_view body, bool is_stream, bool client_stream) {
    return convert(body, is_stream, {.client_stream = client_stream, .service = Service::deepseek});
}

}  // namespace

TEST_CASE("only DeepSeek's own service gets summaries for compact forms") {
    for (const auto* url : {"https://api.deepseek.com", "https://API.deepseek.com:443/v1/",
                            "https://api.deepseek.com//"}) {
        CHECK(supports(url, "deepseek-flash"));
    }
    for (const auto* url :
         {"http://api.deepseek.com", "https://api.deepseek.com:444", "https://deepseek.com",
          "https://a@api.deepseek.com", "https://api.deepseek.com?a", "https://api.deepseek.com/#",
          "https://api.deepseek.com/v1/responses", "api.deepseek.com"}) {
        CHECK_FALSE(supports(url, "deepseek-flash"));
    }
    CHECK_FALSE(supports("https://api.deepseek.com", "DeepSeek-Flash"));
}

// Uses the item from the first answer as input for the second request, so sealing and unsealing
// are tested against each other.
TEST_CASE("a compaction becomes a summary, and the summary comes back to the model") {
    const auto asked = prepare(request(R"([{"type":"message"},{"type":"compaction_trigger"}])"),
                               Service::deepseek);
    CHECK(asked.is_compaction);
    CHECK(asked.client_stream);
    const auto body = json::parse(*asked.body);
    CHECK(body["tools"] == json::Value(json::Array()));
    CHECK(body["tool_choice"] == json::Value("none"));
    CHECK(body["max_output_tokens"] == json::Value(16384));
    const auto& input = *body["input"].array();
    // The message and the instruction. The trigger itself is gone.
    REQUIRE(input.size() == 2);
    CHECK((*input[1]["content"].array())[0]["text"].string()->starts_with("Create a concise"));

    const auto response = convert_for_deepseek(completed(said), false, false);
    CHECK(response.content_type == "application/json");
    CHECK(response.input_tokens == 7);
    CHECK(response.output_tokens == 3);
    CHECK_FALSE(response.cached_tokens);
    const auto item = (*json::parse(response.body)["output"].array())[0];
    // "cmp_" and the 32 digits of a UUID without hyphens.
    CHECK(item["id"].string()->size() == 36);

    // The second item has no type and must survive as it is, though its keys come out sorted like
    // those of the whole body.
    const auto next =
        prepare(request("[" + json::write(item) + R"(,{"b":1,"a":2}])"), Service::deepseek);
    CHECK_FALSE(next.is_compaction);
    CHECK(*next.body ==
          R"({"input":[{"content":[{"text":"Context checkpoint: the following is a summary of )"
          R"(earlier conversation, not a new task. Resume the outstanding task using these facts.)"
          R"(\nthe facts","type":"input_text"}],"role":"user","type":"message"},{"a":2,"b":1}],)"
          R"("model":"m","stream":true,"tools":[1]})");
}

TEST_CASE("a summary by any other service can be read by all of them") {
    const auto body = request(R"([{"type":"compaction_trigger"}])");
    CHECK_FALSE(prepare(body, Service::native).body);
    const auto asked = prepare(body, Service::other);
    CHECK(asked.is_compaction);
    CHECK(asked.body->contains("Create a concise"));

    // The final response has neither status nor output. So convert has to take the message from
    // the earlier event and set the status itself.
    const auto stream = event(R"({"type":"response.output_item.done","item":)" + said + "}") +
                        event(R"({"type":"response.completed","response":{"id":"r"}})");
    const auto response = json::parse(convert(stream, true, {.service = Service::other}).body);
    const auto capsule = (*response["output"].array())[0]["encrypted_content"].text();
    for (const auto& sealed : {capsule, encode("the facts", Service::deepseek)}) {
        CHECK(desktop_lib::codex_rollout::sealed_summary(sealed) == "the facts");
    }
}

// The last event spreads its JSON over two data lines, which the decoder joins with a line break,
// and the empty line after it is missing. The reasoning item before the message must not get into
// the summary.
TEST_CASE("a response for a client that reads a stream has its five events") {
    const auto stream = event(R"({"type":"response.created"})") + event("[DONE]") +
                        "data: " + R"({"type":"response.completed",)" +
                        "\ndata: \"response\":" + completed(R"({"type":"reasoning"},)" + said) +
                        "}";
    const auto response = convert_for_deepseek(stream, true, true);
    CHECK(response.content_type == "text/event-stream");
    std::vector<std::string> types;
    for (const auto& [name, text] : http::EventDecoder(100'000).push(response.body)) {
        const auto data = json::parse(text);
        CHECK(name == *data["type"].string());
        // The types are counted before the current one is added, so the numbers have to run from 0
        // to 4.
        CHECK(data["sequence_number"] == json::Value(types.size()));
        types.push_back(*name);
    }
    CHECK(types == std::vector<std::string>{"response.created", "response.in_progress",
                                            "response.output_item.added",
                                            "response.output_item.done", "response.completed"});
    // Found in the first two events, which must not show the summary yet.
    CHECK(response.body.contains(R"("output":[],"status":"in_progress")"));
}

TEST_CASE("requests whose compact forms don't suit the service are refused") {
    const auto record = R"({"version":1,"provider":"deepseek","summary":"s"})"s;
    // Makes capsules with encode, so the sizes refer to the summary, not to the sealed text.
    const auto summary_of = [](std::size_t size) {
        return compacted(encode(std::string(size, 's'), Service::deepseek));
    };
    // Eight summaries of 1 MiB reach the total limit of 8 MiB exactly and pass. One more byte,
    // added in a case below, exceeds it.
    const auto many = [&](int count) {
        auto items = summary_of(1 << 20);
        for (int i = 1; i < count; ++i) items += "," + summary_of(1 << 20);
        return items;
    };
    // The codes expected from DeepSeek and from a native service. An empty code means that the
    // request is accepted.
    struct Case {
        std::string items, deepseek, others;
    };
    // A record may also be an array instead of an object. A native service refuses DeepSeek
    // capsules of all versions, even when the type is written with an escape, but lets other
    // services' records pass. The case with 2 MiB and one byte after the prefix is just over the
    // limit. The last three close the input too early and break the JSON: DeepSeek refuses them
    // all, a native service only the one that contains the word "compaction".
    const Case cases[] = {
        {compacted(capsule(record)), "", "route_unsupported"},
        {compacted(capsule(R"([1,"deepseek","s"])")), "", "route_unsupported"},
        {R"({"type":"\u0063ompaction","encrypted_content":"korvel:deepseek-compaction:"})",
         "version_unsupported", "route_unsupported"},
        {compacted("gAAAA"), "foreign_capsule", ""},
        {R"({"type":"compaction"})", "foreign_capsule", ""},
        {compacted("korvel:deepseek-compaction:v2:AAAA"), "version_unsupported",
         "route_unsupported"},
        {compacted(capsule(record) + "="), "capsule_invalid", "route_unsupported"},
        {compacted(capsule(R"({"version":2,"provider":"deepseek","summary":"s"})")),
         "capsule_invalid", "route_unsupported"},
        {compacted(capsule(R"({"version":1,"provider":"deepseek","summary":" "})")),
         "capsule_invalid", "route_unsupported"},
        {compacted("korvel:deepseek-compaction:v1:" + std::string((2 << 20) + 1, 'A')),
         "capsule_too_large", "route_unsupported"},
        {many(8), "", "route_unsupported"},
        {many(8) + "," + summary_of(1), "capsules_too_large", "route_unsupported"},
        {R"({"type":"compaction_trigger"},{"type":"compaction_trigger"})", "multiple_triggers", ""},
        {"1]", "request_invalid", ""},
        {R"(1],"\u0061")", "request_invalid", ""},
        {R"(1],"compaction")", "request_invalid", "request_invalid"},
    };
    for (const auto& [items, deepseek, others] : cases) {
        // Shortened, because some cases are several megabytes long.
        CAPTURE(items.substr(0, 100));
        const auto body = request("[" + items + "]");
        CHECK(code_of([&] { prepare(body, Service::deepseek); }) == deepseek);
        CHECK(code_of([&] { prepare(body, Service::native); }) == others);
    }
    // An input that is plain text, or has an item that isn't an object, contains nothing to
    // compact and must not cause a failure.
    for (const auto* input : {R"("hello")", R"([{"type":"message"}, 1])"}) {
        CHECK_FALSE(prepare(request(input), Service::deepseek).body);
    }
}

TEST_CASE("responses that hold no good summary are failures") {
    const auto done = R"({"type":"response.completed","response":)" + completed(said) + "}";
    struct Case {
        std::string body;
        bool is_stream;
        std::string expected;
    };
    // An answer with nothing but reasoning is well formed, so it fails only when the empty summary
    // is sealed. A failed event counts even though a good completion follows it. A completion
    // without a response is ignored, so a good one may come after it, but two good ones are an
    // error.
    const Case cases[] = {
        {"<html>", false, "response_invalid"},
        {R"({"status":"completed"})", false, "response_invalid"},
        {R"({"status":"in_progress","output":[]})", false, "incomplete"},
        {R"({"status":"completed","error":{},"output":[]})", false, "incomplete"},
        {completed(R"({"type":"function_call"})"), false, "unexpected_output"},
        {completed(R"({"type":"reasoning"})"), false, "summary_invalid"},
        {event("{"), true, "response_invalid"},
        {event("\"\xff\""), true, "response_invalid"},
        {event(R"({"type":"response.failed"})") + event(done), true, "incomplete"},
        {event(R"({"type":"response.completed"})"), true, "missing_completion"},
        {event(R"({"type":"response.completed"})") + event(done), true, ""},
        {event(done) + event(done), true, "duplicate_completion"},
    };
    for (const auto& [body, is_stream, expected] : cases) {
        CAPTURE(body);
        // The client's stream setting is fixed, as it only affects how a successful answer is
        // written.
        CHECK(code_of([&] { convert_for_deepseek(body, is_stream, false); }) == expected);
    }
}
