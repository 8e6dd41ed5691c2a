/*
 * Times how Korvel's JSON code and Boost.JSON's own value type read and write the same text.
 * `conversation` builds the text once, and the four measurements share it. The values to write are
 * parsed beforehand, so that reading isn't part of the writing times.
 */
#include "base/json/json.h"

#include <boost/json.hpp>

#include "bench/bench.h"

namespace korvel::bench {

namespace {

// A conversation as Codex sends it: long texts, some numbers, small objects.
std::string conversation() {
    json::Array input;
    for (int i = 0; i < 4000; ++i) {
        // Quotes, line breaks and backslashes need escapes in JSON, and each Chinese character
        // takes three bytes, so this isn't just plain ASCII to copy.
        const auto text =
            fmt::format("Line {}: \"quoted\" text,\n中文 and a path C:\\work\\{}\n", i, i);
        std::string all;
        for (int line = 0; line < 20; ++line) all += text;
        input.push_back(json::Object{
            {"type", "message"},
            {"role", i % 2 ? "user" : "assistant"},
            {"content", json::Array{json::Object{{"type", "input_text"}, {"text", all}}}},
            {"at", 1'772'863'509'120 + i},
            {"score", i / 7.0}});
    }
    return json::write(json::Object{{"model", "gpt-5.5"}, {"input", input}, {"stream", true}});
}

}  // namespace

void json_values() {
    const auto text = conversation();
    const auto title = [&](std::string_view what) {
        // The shift rounds down: 5,900,000 bytes are shown as 5 MB.
        return fmt::format("JSON, {} MB: {}", text.size() >> 20, what);
    };
    measure(title("read"), [&] { json::parse(text); });
    measure(title("read with Boost.JSON's own value"), [&] { boost::json::parse(text); });
    const auto ours = json::parse(text);
    const auto theirs = boost::json::parse(text);
    measure(title("write"), [&] { json::write(ours); });
    measure(title("write with Boost.JSON's own value"), [&] { boost::json::serialize(theirs); });
}

}  // namespace korvel::bench
