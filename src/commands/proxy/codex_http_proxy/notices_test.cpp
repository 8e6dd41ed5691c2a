#include "commands/proxy/codex_http_proxy/notices.h"

#include <doctest/doctest.h>

using namespace desktop_lib::commands::codex_http_proxy;
using namespace korvel;
using namespace std::chrono_literals;

namespace {

// Returns the codes that were found, and "ok" for a success.
std::string found(int status, bool is_event_stream, std::string_view response,
                  std::size_t piece_size) {
    RiskScanner scanner(status, is_event_stream);
    std::string all;
    const auto add = [&](const auto& outcomes) {
        for (const auto& [code] : outcomes) {
            all += (all.empty() ? "" : " ") + std::string(code.empty() ? "ok" : code);
        }
    };
    for (std::size_t at = 0; at < response.size(); at += piece_size) {
        add(scanner.feed(response.substr(at, piece_size)));
    }
    add(scanner.finish());
    return all;
}

}  // namespace

TEST_CASE("refusals and successes are found in a response") {
    const std::string long_text(300'000, 'x');
    const auto failed = [](std::string_view error) {
        return fmt::format("data: {{\"type\":\"response.failed\",\"response\":{{{}}}}}\n\n", error);
    };
    const std::string completed = "event: x\r\ndata:{\"type\":\"response.completed\"}\r\n\r\n";
    struct Case {
        int status;
        bool is_event_stream;
        std::string response, expected;
    };
    const Case cases[] = {
        {200, true, "data: {\"type\":\"response.output_text.delta\"}\n\n" + completed, "ok"},
        {200, true, completed + completed + "data: [DONE]\n\n", "ok"},
        {500, true, completed, ""},
        {200, true, "data: {\"type\":\ndata: \"message_stop\"}\n\n", "ok"},
        {200, true, "data: {\"type\":\"response.completed\"}", "ok"},
        {200, true,
         "data: {\"type\":\"error\",\"error\":{\"code\":\"content_policy_violation\"}}\n\n" +
             completed,
         "content_policy_blocked"},
        {200, true, "data: {\"type\":\"error\",\"code\":7,\"message\":\"\"}\n\n" + completed, ""},
        {200, true, failed(R"("error":{"code":"x","type":"cyber_policy"})"), "cyber_policy"},
        {200, true, failed("") + completed, ""},
        {200, true, "data: {\"type\":\"response.incomplete\"}\n\n" + completed, ""},
        {200, true, "data: \"" + long_text + "\"\n\n" + completed, "ok"},
        {200, true, "data: no json\n\ndata: \"\xff\"\n\n" + completed, "ok"},
        {200, false, R"({"id":1,"error":null} )", "ok"},
        {200, false, "no json", "ok"},
        {200, false, '"' + long_text + '"', ""},
        {400, false, R"({"error":{"type":"invalid_prompt"}})", "invalid_prompt"},
        {200, false, R"({"error":{"code":"account_disabled"}})", "account_disabled"},
        {200, false, R"({"type":"response","status":"failed","error":{"code":"invalid_prompt"}})",
         "invalid_prompt"},
        {404, false, "", ""},
    };
    for (const auto& [status, is_event_stream, response, expected] : cases) {
        CAPTURE(response.substr(0, 200));
        CHECK(found(status, is_event_stream, response, 1 << 20) == expected);
        if (response.size() < 1000) CHECK(found(status, is_event_stream, response, 1) == expected);
    }
}

TEST_CASE("a code is news once, until a request succeeds; a downgrade every half hour") {
    times::StoppedClock clock;
    GateNotice notice;
    CHECK(notice.observe("a"));
    CHECK_FALSE(notice.observe("a"));
    CHECK(notice.observe("model_entitlement_downgraded"));
    notice.forget();
    CHECK(notice.observe("a"));
    clock.advance(29min);
    CHECK_FALSE(notice.observe("model_entitlement_downgraded"));
    clock.advance(1min);
    CHECK(notice.observe("model_entitlement_downgraded"));
}

TEST_CASE("the gateway's headers are read") {
    const auto timing = [](std::string_view value) -> std::string {
        const auto timing = parse_gateway_timing(value);
        if (!timing) return "-";
        return fmt::format("{} {}", timing->gw_ms, timing->up_ms.value_or(0));
    };
    const std::pair<std::string_view, std::string_view> timings[] = {
        {"gw=12; up=30", "12 30"},
        {"gw=12;up=x", "12 0"},
        {"up=+30 ; x=1;gw=12", "12 30"},
        {"gw=12", "-"},
        {"gw=12;up=30;", "-"},
        {"up=30", "-"},
        {"gw=-1;up=2", "-"},
        {"", "-"},
    };
    for (const auto& [value, expected] : timings) {
        CAPTURE(value);
        CHECK(timing(value) == expected);
    }

    const auto substitution = parse_model_substitution(" a; b;c");
    REQUIRE(substitution);
    CHECK(substitution->from_model == "a");
    CHECK(substitution->to_model == "b;c");
    for (const auto* value : {"a", "a; ", ";b"}) CHECK_FALSE(parse_model_substitution(value));
}
