#include "commands/hub/mcp/relays.h"

#include <doctest/doctest.h>

#include "base/times.h"

using namespace desktop_lib;
using namespace desktop_lib::hub_mcp;
using namespace std::chrono_literals;

namespace {

using enum Relays::Relay;

http::RequestError broken(bool connecting, bool timed_out) {
    http::RequestError error({"broken"});
    error.connecting = connecting;
    error.timed_out = timed_out;
    return error;
}

// Simulates two relays, which answer or fail, and logs the requests to them.
struct World {
    std::string ask(Method method) {
        log.clear();
        try {
            return relays.send({method, "x"}, sender).body;
        } catch (const Failure& failure) {
            return failure.message();
        }
    }

    std::optional<http::RequestError> primary_fault, backup_fault;
    std::string log;
    Relays relays;
    const Relays::Sender sender = {
        .send =
            [this](const Request& request, Relays::Relay relay) {
                constexpr std::array methods = {"GET", "PUT", "POST"};
                log += fmt::format("{} {} {}, ", methods[static_cast<int>(request.method)],
                                   request.path, relay == primary ? "1" : "2");
                const auto& fault = relay == primary ? primary_fault : backup_fault;
                if (fault) throw *fault;
                return http::Response{.status = 200,
                                      .body = relay == primary ? "from 1" : "from 2"};
            },
        .report = [this](Relays::Relay, const std::string& event) { log += event + ", "; },
    };
};

const auto refused = broken(true, false), hangs = broken(false, true),
           breaks = broken(false, false), slow_to_connect = broken(true, true);

}  // namespace

TEST_CASE("a question that may have arrived is never sent again") {
    struct Case {
        http::RequestError fault;
        std::string sent, response;
    };
    const std::string uncertain =
        "团队查询请求结果尚不确定，请先等待完成通知；如未收到通知，再重新发起。";
    const std::string asked_otherwise =
        "POST x 1, GET hub/directory 2, hub_member_relay_backup:primary_post_ambiguous, ";
    const Case cases[] = {
        {refused, "POST x 1, POST x 2, hub_member_relay_backup:primary_connect_failed, ", "from 2"},
        {hangs, asked_otherwise, uncertain},
        {breaks, asked_otherwise, uncertain},
        {slow_to_connect, asked_otherwise, uncertain},
    };
    for (const auto& [fault, sent, response] : cases) {
        CAPTURE(sent);
        World world;
        world.primary_fault = fault;
        CHECK(world.ask(Method::post) == response);
        CHECK(world.log == sent);
        CHECK(world.ask(Method::post) == "from 2");
        CHECK(world.log == "POST x 2, ");
    }
}

TEST_CASE("the second relay serves until the first one answers again, which is tried each minute") {
    times::StoppedClock clock;
    World world;
    world.primary_fault = refused;
    CHECK(world.ask(Method::put) == "from 2");
    CHECK(world.log == "PUT x 1, PUT x 2, hub_member_relay_backup:primary_put_failed, ");
    clock.advance(59s);
    CHECK(world.ask(Method::get) == "from 2");
    CHECK(world.log == "GET x 2, ");
    clock.advance(1s);
    CHECK(world.ask(Method::get) == "from 2");
    CHECK(world.log == "GET x 1, GET x 2, ");

    world.primary_fault.reset();
    clock.advance(60s);
    CHECK(world.ask(Method::post) == "from 2");
    CHECK(world.ask(Method::get) == "from 1");
    CHECK(world.log == "GET x 1, hub_member_relay_primary_recovered, ");

    world.primary_fault = world.backup_fault = hangs;
    CHECK(world.ask(Method::get) == "团队查询服务暂时无法访问，请稍后重试。");
    CHECK(world.ask(Method::put) == "查询完成通知暂时无法订阅，请稍后主动查询结果。");
    CHECK(world.log == "PUT x 1, PUT x 2, ");
}
