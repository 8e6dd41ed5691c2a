#include "commands/proxy/codex_http_proxy/routing.h"

#include <doctest/doctest.h>

#include "support/test_proxy.h"

using namespace desktop_lib::commands::codex_http_proxy;
using namespace korvel;
using namespace std::chrono_literals;

namespace {

// The default upstream and two relay services. Each one's response contains its name.
struct Services {
    static TestUpstream::Handler named(const std::string& name) {
        return [name](http::Exchange& exchange) { return exchange.respond(200, {{"name", name}}); };
    }
    TestUpstream own{named("own")}, k{named("K")}, other{named("other")};
    TestProxy proxy{own.url()};

    void set_routes(bool with_k = true) {
        std::vector<CatalogRoute> routes{{.relay_key = "own"}};
        if (with_k) {
            routes.push_back({"k", ProxyUpstreamConfig{.base_url = k.url(),
                                                       .api_key = "k-key",
                                                       .model_override = "unused",
                                                       .relay_id = "k-id",
                                                       .label = "K"}});
        }
        set_codex_catalog_routes(routes);
    }

    // Sends a request. Returns who got it, with which model, and the routing reason: "K gpt
    // because". If the request is refused, returns the message.
    std::string ask(std::string_view path, std::string_view model, const http::Headers& headers) {
        const auto body = fmt::format(R"({{"model":"{}","id":"s1"}})", model);
        const auto response = proxy.ask("POST", path, body, headers);
        if (response.status != 200) {
            return *json::parse(response.body)["error"]["message"].string();
        }
        const std::string name(response.headers.get("name"));
        const auto received = (name == "K" ? k : name == "own" ? own : other).take();
        const auto event = proxy.sink().recent().front();
        return fmt::format("{} {} {}", name, *json::parse(received.back().body)["model"].string(),
                           event.routing_reason.value_or(""));
    }
};

http::Headers turn(std::string_view thread, std::string_view turn, std::string_view kind) {
    return {{"x-codex-turn-metadata",
             fmt::format(R"({{"thread_id":"{}","turn_id":"{}","request_kind":"{}"}})", thread, turn,
                         kind)}};
}

}  // namespace

TEST_CASE("a request goes to the service of its model, a tool request where its conversation is") {
    Services services;
    services.set_routes();
    const std::string responses = "/v1/responses/", image = "/v1/images/generations",
                      edit = "/v1/images/edits", search = "/v1/alpha/search";
    const std::string unassociated = " tool_route_unassociated_default";
    const http::Headers t1{{"thread-id", "t1"}}, nobody;
    const auto image_of = [](const char* turn) {
        return http::Headers{{"thread-id", "t1"}, {"x-codex-image-turn-id", turn}};
    };
    struct Step {
        std::string path, model;
        http::Headers headers;
        std::string expected;
    };
    const Step steps[] = {
        {responses, "gpt", t1, "own gpt "},
        {image, "img", t1, "own img "},
        {responses, "k--m--n", turn("t1", "u1", "turn"), "K m--n "},
        {image, "img", t1, "K img "},
        {edit, "img", image_of("u1"), "K img tool_route_image_turn"},
        {image, "img", image_of("u2"), "own img" + unassociated},
        {image, "img", nobody, "own img" + unassociated},
        {image, "k--img", nobody, "K img "},
        // This request isn't a turn, so it doesn't change the route of its thread.
        {responses, "gpt", turn("t1", "u3", "compaction"), "own gpt "},
        {image, "img", t1, "K img "},
        {image, "img", image_of("u3"), "own img" + unassociated},
        {responses, "gpt", turn("t1", "u3", "turn"), "own gpt "},
        {image, "img", t1, "own img "},
        {image, "img", image_of("u3"), "own img tool_route_image_turn"},
        // In searches, the body contains the thread's id.
        {search, "", nobody, "own " + unassociated},
        {responses, "k--m", {{"session_id", "s1"}}, "K m "},
        {search, "", nobody, "K  "},
        {search, "", {{"thread-id", "\xc3\xa9"}, {"session-id", "t1"}}, "own  "},
        {search, "", {{"thread-id", ""}, {"session-id", "s1"}}, "own " + unassociated},
        {responses, "own--m", nobody, "own m "},
        {responses, "--m", nobody, "own --m "},
        {"/v1/other", "k--m", nobody, "own k--m "},
        {responses, "gone--m", nobody, "该模型的供应商已移除，请重新选择模型。"},
    };
    for (const auto& [path, model, headers, expected] : steps) {
        CAPTURE(path);
        CAPTURE(model);
        CHECK(services.ask(path, model, headers) == expected);
    }

    const http::Headers s1{{"session-id", "s1"}};
    set_codex_proxy_upstream_override(
        ProxyUpstreamConfig{.base_url = services.other.url(), .api_key = "other-key"});
    CHECK(services.ask(responses, "gpt", t1) == "other gpt ");
    CHECK(services.ask(image, "img", s1) == "other img ");
    CHECK(services.ask(responses, "own--m", nobody) == "own m ");
    CHECK(services.ask(image, "k--img", nobody) == "K img ");
    set_codex_proxy_upstream_override(std::nullopt);

    services.set_routes(false);
    CHECK(services.ask(image, "img", s1) == "该会话的供应商已移除，请重新选择模型。");
}

TEST_CASE("a list of values names a route too, without those that it doesn't need") {
    const auto route = json::read<CatalogRoute>(R"(["lab",["https://lab.test/v1","key"]])");
    REQUIRE(route.upstream);
    CHECK(route.upstream->api_key == "key");
    CHECK_FALSE(json::read<CatalogRoute>(R"(["lab"])").upstream);
}

TEST_CASE("another service sees its own key and nothing that is meant for Korvel's") {
    Services services;
    services.set_routes();
    services.proxy.ask("POST", "/v1/responses",
                       R"( {"model":"k--m","b":{"d":1,"c":[ 1.50 ]},"a":"\u00e9\n"} )",
                       {{"x-korvel-own", "1"},
                        {"X-OpenAI-Actor-Authorization", "codex-relay"},
                        {"x-codex-turn-metadata", "{}"}});
    const auto received = services.k.take().at(0);
    CHECK(received.body == R"({"a":"é\n","b":{"c":[1.5],"d":1},"model":"m"})");
    CHECK(received.headers.get("authorization") == "Bearer k-key");
    CHECK(received.headers.size() == 4);  // With Host, Content-Length and the turn.

    const auto end = services.proxy.last("end");
    CHECK(end.upstream_id == "k-id");
    CHECK(end.upstream_label == "K");
    CHECK(end.model == "m");
}

TEST_CASE("the memory of routes keeps the newest for a day") {
    times::StoppedClock clock;
    SessionRoutes routes;
    for (int i = 0; i < 4096; ++i) routes.remember(std::to_string(i), "k");
    routes.remember("0", std::nullopt);
    routes.remember("new", "k");
    CHECK(routes.find("0"));
    CHECK_FALSE(routes.find("1"));
    CHECK(routes.find("2"));

    clock.advance(12h);
    routes.remember("2", "l");
    clock.advance(12h);
    routes.forget_old();
    CHECK_FALSE(routes.find("new"));
    CHECK(*routes.find("2") == "l");
}
