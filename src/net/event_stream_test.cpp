#include "net/event_stream.h"

#include <doctest/doctest.h>

#include "base/failure.h"

using namespace korvel;
using namespace korvel::http;

TEST_CASE("events are read correctly however their stream is split") {
    const std::string stream =
        "event: \t created \r\ndata: {\"a\":\r\ndata:  1}\r\n\r\n"
        ": a comment\nid: 7\nretry\n\n"
        "event: old\nevent:\ndata\ndata:你\r好\n\n"
        "data:\n\n"
        "event: lost\n\n"
        "data: unfinished\n";
    for (const std::size_t size : {std::size_t(1), std::size_t(7), stream.size()}) {
        CAPTURE(size);
        EventDecoder decoder(100);
        std::string seen;
        for (std::size_t start = 0; start < stream.size(); start += size) {
            for (const auto& [name, data] :
                 decoder.push(std::string_view(stream).substr(start, size))) {
                seen += name.value_or("-") + "|" + data + "|";
            }
        }
        CHECK(seen == "created|{\"a\":\n 1}||你\r好|-||");
    }
}

TEST_CASE("an event over the limit and invalid UTF-8 end the stream") {
    EventDecoder decoder(20);
    CHECK(decoder.push("data: 1234567890123").empty());
    CHECK(decoder.push("\n\n").size() == 1);
    CHECK(decoder.push("data: 1234\ndata: 5678").empty());
    CHECK_THROWS_WITH_AS(decoder.push("90123\n"), "单条流式响应过大。", Failure);
    CHECK_THROWS_WITH_AS(EventDecoder(20).push(": \xff\n"), "流式响应编码错误。", Failure);
}
