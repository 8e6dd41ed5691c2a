#include "commands/proxy/codex_http_proxy/metering.h"

#include <doctest/doctest.h>

using namespace desktop_lib::commands::codex_http_proxy;
using namespace korvel;

namespace {

std::string event(std::string_view type) {
    return fmt::format("event: response.{0}\ndata: {{\"type\":\"response.{0}\"}}\n\n", type);
}

// Sends the response through a Meter and returns what the Meter has measured. If `whole` is false,
// doesn't call `finish`, as if the connection had broken.
std::string measured(std::string_view response, std::size_t piece_size, bool whole = true) {
    EventSink sink(nullptr);
    ProxyStats stats;
    EndEventGuard running(sink, stats,
                          {.phase = ProxyPhase::receiving, .bytes_out = 0, .tokens_out = 0});
    Meter meter(running);
    for (std::size_t at = 0; at < response.size(); at += piece_size) {
        meter.take(response.substr(at, piece_size));
    }
    if (whole) meter.finish();
    const auto& known = running.known;
    CHECK(known.bytes_out == response.size());
    const auto number = [](const auto& value) { return value ? std::to_string(*value) : "-"; };
    return fmt::format("{} in {} cached {} out {}", json::encode(known.phase).text(),
                       number(known.input_tokens), number(known.cached_tokens),
                       number(known.tokens_out));
}

}  // namespace

TEST_CASE("a response is measured alike whatever pieces it comes in") {
    const auto reasoning = event("reasoning_summary_text.delta") + event("reasoning_text.delta");
    const auto writing = event("output_text.delta");
    struct Case {
        std::string response, expected;
        bool whole = true;
    };
    const Case cases[] = {
        {"", "receiving in - cached - out 0"},
        {reasoning, "reasoning in - cached - out 2"},
        {reasoning + writing, "writing in - cached - out 3"},
        {writing + event("reasoning_text.delta") + "\n", "reasoning in - cached - out 2"},
        // The last event doesn't count, because its line hasn't ended and may go on.
        {writing + R"(data: {"type":"response.output_text.delta")", "writing in - cached - out 1",
         false},
        {writing + R"({"input_tokens":  12,"cached_tokens":0,"output_tokens":34})",
         "writing in 12 cached 0 out 34", false},
        {R"({"input_tokens":0,"output_tokens":0})", "receiving in - cached - out 0", false},
        {writing + R"({"input_tokens":0,"output_tokens":0})", "writing in 0 cached - out 0"},
        {R"("output_tokens":5,"output_tokens":67)", "receiving in - cached - out 67"},
        {R"("output_tokens":67)", "receiving in - cached - out 0", false},
        {R"("output_tokens":null,"max_output_tokens":9,)", "receiving in - cached - out 0"},
        {std::string(100'000, '_') + "\n" + writing, "writing in - cached - out 1"},
    };
    for (const auto& [response, expected, whole] : cases) {
        CAPTURE(response.substr(0, 200));
        for (const std::size_t piece_size : {1, 2, 7, 47, 48, 49, 64, 100, 65536}) {
            CAPTURE(piece_size);
            CHECK(measured(response, piece_size, whole) == expected);
        }
    }
}
