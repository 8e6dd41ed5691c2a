#include "commands/relays/provider_oauth/response.h"

#include <doctest/doctest.h>

using namespace korvel;
using namespace desktop_lib::commands::provider_oauth;

namespace {

std::string code_of(const std::string& response, int status = 502) {
    const auto details = upstream_error_details(json::parse(response), status);
    return details.code + " | " + details.message;
}

std::string passed(EventRelay events, std::initializer_list<std::string_view> pieces) {
    std::string sent;
    for (const auto piece : pieces) {
        if (!events.ended()) sent += events.push(piece);
    }
    return events.ended() ? sent : sent + events.interrupt();
}

std::string interrupted(int number, const std::string& id = "") {
    return "event: response.failed\ndata: {\"response\":{\"error\":{\"code\":"
           "\"provider_stream_interrupted\",\"message\":"
           "\"供应商响应提前结束，请检查任务状态后再决定是否重试。\",\"type\":\"provider_oauth_"
           "error\"}," +
           (id.empty() ? "" : "\"id\":\"" + id + "\",") +
           "\"object\":\"response\",\"output\":[],\"status\":\"failed\"},\"sequence_number\":" +
           std::to_string(number) + ",\"type\":\"response.failed\"}\n\n";
}

}  // namespace

TEST_CASE("errors tell what is fit to be shown") {
    const std::string usual = "该供应商暂时无法处理请求，请检查模型及输入内容后重试。";
    struct Case {
        std::string response, expected;
    };
    const Case cases[] = {
        {R"({"error":{"code":"no_credit","message":" Buy \n more "}})", "no_credit | Buy more"},
        {R"({"response":{"error":{"type":"busy"}},"detail":"Later"})", "busy | Later"},
        {R"({"error":{"code":"my_secret","message":"Bearer abc"}})",
         "provider_request_failed | " + usual},
        {R"({"error":{"code":"task-1 x","message":"key sk-1"}})",
         "provider_request_failed | " + usual},
        {R"({"type":"error"})", "provider_request_failed | " + usual},
        {R"({"type":"error","code":"slow"})", "slow | " + usual},
        {"\"down\"", "provider_request_failed | down"},
    };
    for (const auto& [response, expected] : cases) {
        CAPTURE(response);
        CHECK(code_of(response) == expected);
    }
    CHECK(code_of("null", 401) ==
          "reauth_required | 账号授权已失效，请在 Pivra 中重新登录该账号。");
    CHECK(code_of("\"" + std::string(600, 'x') + "\"").size() == 512 + 26);
}

TEST_CASE("a stream always ends with an event that says how") {
    const std::string first =
        "event: a\ndata: {\"sequence_number\":7,\"response\":{\"id\":\"r\"}}\n\n";
    const std::string first_sent =
        "event: a\ndata: {\"response\":{\"id\":\"r\"},\"sequence_number\":7,\"type\":\"a\"}\n\n";
    const std::string last = "data: {\"type\":\"response.completed\"}\n\n";
    const std::string last_sent =
        "event: response.completed\ndata: {\"type\":\"response.completed\"}\n\n";

    CHECK(passed(EventRelay(), {first.substr(0, 20), first.substr(20) + last + first, last}) ==
          first_sent + last_sent);
    CHECK(passed(EventRelay(), {first}) == first_sent + interrupted(8, "r"));
    CHECK(passed(EventRelay(), {first + "data: {}\n\n" + last}) ==
          first_sent + interrupted(8, "r"));
    CHECK(passed(EventRelay(), {"data: [DONE]\n\n"}) == interrupted(0));

    // The error details from the service are replaced. The rest of the event stays.
    CHECK(passed(EventRelay(),
                 {"event: response.failed\ndata: {\"type\":\"x\",\"response\":"
                  "{\"id\":\"r\",\"error\":{\"message\":\"eyJ\"}},\"message\":1}\n\n"}) ==
          "event: response.failed\ndata: {\"response\":{\"error\":{\"code\":"
          "\"provider_request_failed\",\"message\":"
          "\"该供应商暂时无法处理请求，请检查模型及输入内容后重试。\"},\"id\":\"r\"},"
          "\"type\":\"response.failed\"}\n\n");

    const std::string image = "data: {\"type\":\"image_generation.completed\"}\n\n";
    const auto images = passed(EventRelay(2), {image, image + last, last});
    CHECK(images.size() == 2 * (image.size() + 34));
    CHECK(passed(EventRelay(2), {image}).ends_with("\"type\":\"error\"}\n\n"));
}

TEST_CASE("only models that the user may choose are listed") {
    const auto catalogue =
        json::parse(R"({"models":[{"slug":"a"},{"id":"a","slug":"b"},)"
                    R"({"id":"c","visibility":"hide"},{"id":"d","enabled":false},)"
                    R"("e",{"name":"f"}]})");
    CHECK(models(catalogue) == std::vector<std::string>{"a", "e"});
}
