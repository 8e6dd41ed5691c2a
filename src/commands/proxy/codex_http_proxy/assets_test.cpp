#include "commands/proxy/codex_http_proxy/assets.h"

#include <doctest/doctest.h>

#include "base/crypto.h"
#include "support/test_proxy.h"

using namespace desktop_lib::commands::codex_http_proxy;
using namespace korvel;
using namespace std::literals;

namespace {

// A stand-in for Korvel's server, which stores pictures and files. Their addresses consist of kind,
// type and size, such as "image.png.11".
struct Gateway {
    Gateway() {
        upstream.gateway_caps.with(
            [](auto& caps) { caps = R"({"imagePresign":true,"filePresign":true})"; });
        proxy.emplace(upstream.url());
    }

    // Sends a request with this input. Returns the input that the model gets, or nothing if the
    // proxy has changed nothing.
    std::string send(const std::string& input) {
        upstream.take();
        const auto body = R"({"tools": ["data:image/png;base64,AAAA"], "input": )" + input + "}";
        CHECK(proxy->ask("POST", "/v1/responses", body).status == 200);
        auto sent = upstream.take();
        const auto& arrived = sent.back().body;
        for (const auto& request : sent) {
            if (request.method == "PUT") uploads.push_back(request);
        }
        if (arrived == body) return "";
        const auto start = R"({"input":)"s, end = R"(,"tools":["data:image/png;base64,AAAA"]})"s;
        REQUIRE(arrived.starts_with(start));
        REQUIRE(arrived.ends_with(end));
        return arrived.substr(start.size(), arrived.size() - start.size() - end.size());
    }

    Task<void> respond(http::Exchange& exchange) {
        if (exchange.path() != "/api/relay/presign-image") {
            co_return co_await exchange.respond(exchange.path() == "/v1/put/jpeg" ? 403 : 200);
        }
        const auto wish = json::parse(upstream.last_body());
        CHECK(exchange.headers().get("authorization") == "Bearer key");
        md5s.push_back(*wish["md5"].string());
        if (*wish["bytes"].unsigned_integer() == 13) co_return co_await exchange.respond(429);
        const auto type = *wish["ext"].string();
        co_await exchange.respond(
            200, {},
            json::write(json::Object{
                {"putUrl", storage.value_or(upstream.url()) + "/put/" + type},
                {"putHeaders", json::Object{{"x-type", type}}},
                {"getUrl", fmt::format("{}{}.{}.{}", address_start, *wish["kind"].string(), type,
                                       *wish["bytes"].unsigned_integer())}}));
    }

    TestUpstream upstream{[this](http::Exchange& exchange) { return respond(exchange); }};
    std::optional<std::string> storage;  // Its address, if it isn't the gateway itself.
    std::string address_start;
    std::vector<std::string> md5s;
    std::vector<TestUpstream::Received> uploads;
    std::optional<TestProxy> proxy;
};

std::string image(const std::string& type, std::string_view bytes) {
    return R"({"type":"input_image","image_url":"data:image/)" + type + ";base64," +
           crypto::to_base64(bytes) + R"("})";
}
std::string file(const std::string& name, std::string_view bytes) {
    return R"({"type":"input_file","id":1.0,"filename":")" + name +
           R"(","file_data":"data:a/b;base64,)" + crypto::to_base64(bytes) + R"("})";
}
std::string drawn(std::string_view bytes, const std::string& prompt) {
    return R"({"type":"image_generation_call","result":")" + crypto::to_base64(bytes) +
           R"(","revised_prompt":")" + prompt + R"("})";
}

}  // namespace

TEST_CASE("pictures and files leave a request for the gateway's storage") {
    Gateway gateway;
    const auto png = "\x89PNG\r\n\x1a\n..."s;
    const auto webp = "RIFF....WEBP"s;
    const std::pair<std::string, std::string> cases[] = {
        {image("png", "12345"), R"({"image_url":"image.png.5","type":"input_image"})"},
        {R"({"b":[{"type":"image_url","image_url":{"url":"data:image\/gif;base64,AAA\/","detail":"low"}}]})",
         R"({"b":[{"image_url":{"detail":"low","url":"image.gif.3"},"type":"image_url"}]})"},
        {file("a.b.MD", "text"), R"({"file_url":"file.md.4","id":1.0,"type":"input_file"})"},
        {drawn(png, " "),
         R"({"content":[{"text":"Image generated earlier in this conversation.","type":"input_text"},)"
         R"({"detail":"auto","image_url":"image.png.11","type":"input_image"}],"role":"user","type":"message"})"},
        {drawn(webp, R"( a \"cat\"\n)"),
         R"({"content":[{"text":"Image generated earlier in this conversation. The image-generation )"
         R"(tool's revised prompt was:\na \"cat\"","type":"input_text"},)"
         R"({"detail":"auto","image_url":"image.webp.12","type":"input_image"}],"role":"user","type":"message"})"},
        {image("jpg", "refused by the storage"), ""},
        {image("PNG", "12345"), ""},
        {image("svg+xml", "12345"), ""},
        {image("png", ""), ""},
        {R"({"type":"input_image","image_url":"data:image/png;base64,AAA"})", ""},
        {file("archive.zip", "text"), ""},
        {file("md", "text"), ""},
        {R"({"type":"input_file","filename":"a.md","file_data":"data:;base64,AAAA"})", ""},
        {drawn("no picture", ""), ""},
        {drawn("RIFF", ""), ""},
    };
    for (const auto& [item, expected] : cases) {
        CAPTURE(item);
        CHECK(gateway.send("[" + item + "]") == (expected.empty() ? "" : "[" + expected + "]"));
    }
    CHECK(gateway.uploads.at(0).body == "12345");
    CHECK(gateway.uploads.at(0).headers.get("x-type") == "png");
    CHECK_FALSE(gateway.uploads.at(0).headers.find("authorization"));
    CHECK(gateway.md5s.at(0) == crypto::md5_hex("12345"));
    CHECK(gateway.md5s.at(2) == crypto::md5_hex(crypto::to_base64("text")));
}

TEST_CASE("what can't be stored stays in the request, and the rest moves all the same") {
    Gateway gateway;
    const auto bytes = [](std::size_t count) { return std::string(count, 'x'); };
    auto arrived =
        gateway.send("[" + image("gif", "1") + "," + image("png", bytes((20 << 20) + 1)) + "," +
                     file("a.c", bytes(39 << 20)) + "," + file("b.c", bytes(2 << 20)) + "," +
                     file("c.c", bytes(1 << 20)) + "]");
    CHECK(arrived.starts_with(R"([{"image_url":"image.gif.1",)"));
    CHECK(arrived.ends_with(R"({"file_url":"file.c.1048576","id":1.0,"type":"input_file"}])"));
    CHECK(gateway.uploads.size() == 3);
    auto end = gateway.proxy->last("end");
    CHECK(end.images == 1);
    CHECK(end.files == 2);
    CHECK(end.asset_bytes_after == (40 << 20) + 1);

    // The service refuses the second upload, so the proxy doesn't try the third.
    arrived = gateway.send(fmt::format("[{},{},{}]", image("gif", "first"),
                                       image("gif", "thirteen long"), image("gif", "third")));
    CHECK(arrived ==
          fmt::format(R"([{{"image_url":"image.gif.5","type":"input_image"}},)"
                      R"({{"image_url":"data:image/gif;base64,{}","type":"input_image"}},)"
                      R"({{"image_url":"data:image/gif;base64,{}","type":"input_image"}}])",
                      crypto::to_base64("thirteen long"), crypto::to_base64("third")));
    CHECK(gateway.proxy->last("end", 2).images == 1);

    // The storage can't be reached, so the proxy tries only one upload in five minutes.
    times::StoppedClock clock;
    gateway.storage = "http://127.0.0.1:1";
    gateway.md5s.clear();
    const auto input =
        fmt::format("[{},{},{}]", image("gif", "a"), image("gif", "bc"), image("gif", "first"));
    CHECK(gateway.send(input).ends_with(R"(,{"image_url":"image.gif.5","type":"input_image"}])"));
    gateway.storage.reset();
    clock.advance(299s);
    CHECK(gateway.send("[" + image("gif", "a") + "]") == "");
    CHECK(gateway.md5s.size() == 1);
    clock.advance(1s);
    CHECK(gateway.send("[" + image("gif", "a") + "]") ==
          R"([{"image_url":"image.gif.1","type":"input_image"}])");
}

TEST_CASE("what a conversation sends again is stored once a day") {
    Gateway gateway;
    const times::StoppedClock clock;
    const auto minutes_ago = [](int minutes) {
        return fmt::format("_{}.", times::now_ms() - minutes * 60'000);
    };
    const auto expected = [&](std::string_view start) {
        return fmt::format(R"([{{"image_url":"{}image.png.1","type":"input_image"}}])", start);
    };
    const auto old = gateway.address_start = minutes_ago(23 * 60 + 31);
    CHECK(gateway.send("[" + image("png", "1") + "]") == expected(old));
    const auto fresh = gateway.address_start = minutes_ago(23 * 60 + 29);
    CHECK(gateway.send("[" + image("png", "1") + "]") == expected(fresh));
    gateway.address_start = "new";
    CHECK(gateway.send("[" + image("png", "1") + "]") == expected(fresh));
    CHECK(gateway.uploads.size() == 2);
    CHECK(gateway.proxy->last("end", 3).asset_bytes_after == 1);
}
