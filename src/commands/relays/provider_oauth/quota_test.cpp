#include "commands/relays/provider_oauth/quota.h"

#include <doctest/doctest.h>

using namespace desktop_lib;
using namespace desktop_lib::commands::provider_oauth;

namespace {

constexpr std::int64_t noon = 1'772'884'800;

// Returns what `parse` reads from a rate limit with one window.
std::string window(const std::string& limit, const std::string& window) {
    const auto usage =
        json::parse("{\"rate_limit\":{" + limit + "\"primary_window\":{" + window + "}}}");
    const auto shown = quota::parse(usage, noon).windows.at(0);
    return fmt::format("{} {} {} {}", shown.seconds.value_or(0),
                       shown.remaining_percent.value_or(-1), shown.reset_at.value_or(0),
                       shown.limited);
}

}  // namespace

TEST_CASE("windows of usage are read from whatever form the numbers have") {
    struct Case {
        std::string limit, window, expected;
    };
    const Case cases[] = {
        {"", "", "0 -1 0 false"},
        {"", R"("used_percent":130,"limit_window_seconds":1e30)", "18446744073709551615 0 0 false"},
        {"", R"("used_percent":"12.5","limit_window_seconds":-1)", "0 87.5 0 false"},
        {"", R"("used_percent":-5,"reset_at":7,"reset_after_seconds":9)", "0 100 7 false"},
        {"", R"("reset_at":7.0,"reset_after_seconds":"9.9")", "0 -1 1772884809 false"},
        {"", R"("reset_at":"2026-03-07T13:00:00.5+01:00")", "0 -1 1772884800 false"},
        {"", R"("reset_after_seconds":9.3e18)", "0 -1 0 false"},
        {R"("limit_reached":true,)", "", "0 -1 0 true"},
        {R"("allowed":false,)", "", "0 -1 0 true"},
        {"", R"("limit_reached":true)", "0 -1 0 false"},
    };
    for (const auto& [limit, given, expected] : cases) {
        CAPTURE(given);
        CHECK(window(limit, given) == expected);
    }
}

TEST_CASE("further limits carry their own names, up to a number") {
    std::string limits;
    for (int i = 0; i < 65; ++i) {
        limits += R"({"rate_limit":{"secondary_window":{}}},)";
    }
    const auto usage =
        json::parse(R"({"plan_type":"p\u0007ro","credits":{"balance":1e23},)"
                    R"("additional_rate_limits":[{"limit_name":"","metered_feature":)"
                    R"("Images","rate_limit":{"primary_window":{}}},)" +
                    limits + "1]}");
    const auto snapshot = quota::parse(usage, noon);
    CHECK(snapshot.windows.size() == 64);
    CHECK(snapshot.windows[0].name == "Images");
    CHECK(snapshot.windows[0].id == "extra-0:primary_window");
    CHECK(snapshot.windows[1].name == "附加额度 2");
    CHECK(snapshot.plan == "pro");
    CHECK(snapshot.credit_balance == "100000000000000000000000");
    CHECK_THROWS_WITH(quota::parse(json::parse("{\"limits\":1}"), noon),
                      "暂时无法获取 ChatGPT 额度，请稍后刷新。");
}

TEST_CASE("only reset credits that are still good count") {
    struct Case {
        std::string response, expected;
    };
    const Case cases[] = {
        {"[]",
         R"({"available":0,"applicable":null,"expiresAt":null,"expirations":[],"error":null})"},
        {R"([{"expires_at":1772884900},{"expiresAt":1772884801,"status":"AVAILABLE"},)"
         R"({"expires_at":1772884800},{"status":"used"},{"reset_type":"other"},)"
         R"({"resetType":"Codex_Rate_Limits"}])",
         R"({"available":3,"applicable":null,"expiresAt":1772884801,)"
         R"("expirations":[1772884801,1772884900],"error":null})"},
        {R"({"available_count":-1,"availableCount":"4.9","applicableAvailableCount":0,"data":[{}]})",
         R"({"available":4,"applicable":0,"expiresAt":null,"expirations":[],"error":null})"},
        {"{\"items\":[1]}", "暂时无法获取额度恢复次数。"},
        {"{}", "暂时无法获取额度恢复次数。"},
    };
    for (const auto& [response, expected] : cases) {
        CAPTURE(response);
        std::string outcome;
        try {
            outcome = json::to_text(quota::parse_resets(json::parse(response), noon));
        } catch (const Failure& failure) {
            outcome = failure.message();
        }
        CHECK(outcome == expected);
    }
}
