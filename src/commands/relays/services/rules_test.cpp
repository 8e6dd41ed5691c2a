#include "commands/relays/services/rules.h"

#include <doctest/doctest.h>

using namespace desktop_lib;
using namespace desktop_lib::commands::custom_relay;

namespace {

// Returns the text as it would be stored, or the error message if it isn't allowed.
std::string outcome(std::string (*rule)(std::string_view), const std::string& typed) {
    try {
        return rule(typed);
    } catch (const Failure& failure) {
        return failure.message();
    }
}

std::string repeated(std::string_view text, int times) {
    std::string all;
    while (times-- > 0) all += text;
    return all;
}

std::vector<CustomRelayService> named(std::initializer_list<std::string> names) {
    std::vector<CustomRelayService> services;
    for (const auto& name : names) {
        services.push_back({.id = name, .name = name, .slug_key = slug_key_from(name, services)});
    }
    return services;
}

}  // namespace

TEST_CASE("names, keys and addresses are stored tidied or refused with their reason") {
    struct Case {
        std::string (*rule)(std::string_view);
        std::string typed, expected;
    };
    const std::string wrong_character = "名称只能包含中英文、数字、空格和 - _ . 这几种字符",
                      wrong_address = "请填写有效的 API 地址",
                      insecure = "API 地址必须使用 HTTPS；仅本机 localhost 可使用 HTTP",
                      too_much = "API 地址不能包含账号、查询参数或片段",
                      endpoint = "请填写 API 的基础地址，不要带上具体接口路径";
    const Case cases[] = {
        {validate_name, " 我的\t\u3000 \u200bRelay ", "我的 Relay"},
        {validate_name, "\u200b \u2060", "请填写名称"},
        {validate_name, repeated("中", 21), repeated("中", 21)},
        {validate_name, repeated("中", 22), "名称过长，请精简后重试"},
        {validate_name, "Relay!", wrong_character},
        {sanitize_name_for_import, "/ Mine! ", "Mine"},
        {validate_api_key, " sk-1 ", "sk-1"},
        {validate_api_key, " ", "请填写 API Key"},
        {validate_api_key, repeated("k", 8192), repeated("k", 8192)},
        {validate_api_key, repeated("k", 8193), "API Key 格式不正确"},
        {validate_api_key, "a\nb", "API Key 格式不正确"},
        {validate_api_key, "qozoauth-1", "这是本机账号连接令牌，请通过账号登录添加供应商。"},
        {validate_api_key, "qozlocal-1",
         "这串 Key 是 Korvel 本机代理的临时令牌,不是该供应商的 API Key,请填写供应商提供的 Key"},
        {normalize_base_url, " https://API.example/v1// ", "https://API.example/v1"},
        {normalize_base_url, "http://localhost:8080", "http://localhost:8080"},
        {normalize_base_url, "//", wrong_address},
        {normalize_base_url, "https://a b", wrong_address},
        {normalize_base_url, "https://a.example\\.b.example/v1", wrong_address},
        {normalize_base_url, "http://api.example/v1", insecure},
        {normalize_base_url, "https://me@api.example/v1", too_much},
        {normalize_base_url, "https://api.example/v1?", too_much},
        {normalize_base_url, "https://api.example/v1#", too_much},
        {normalize_base_url, "https://api.example/v1/chat/completions/", endpoint},
        {normalize_base_url, "https://api.example/v1/responses", endpoint},
        {normalize_website_url, "  ", ""},
        {normalize_website_url, " http://a.example/?b#c ", "http://a.example/?b#c"},
        {normalize_website_url, "a.example", "请填写有效的官网地址"},
        {normalize_website_url, "ftp://a.example", "官网地址必须以 http:// 或 https:// 开头"},
        {normalize_website_url, "https://a:b@c.example", "官网地址不能包含账号信息"},
    };
    for (const auto& [rule, typed, expected] : cases) {
        CAPTURE(typed.substr(0, 80));
        CHECK(outcome(rule, typed) == expected);
    }
}

TEST_CASE("two services never share a name, whatever its letters' case") {
    const auto services = named({"Work"});
    CHECK(name_taken(services, "wORK"));
    CHECK_FALSE(name_taken(services, "WORK", "Work"));
    CHECK(name_taken({}, "KORVEL"));

    const auto longest = repeated("a", 64);
    auto store = CustomRelayStore{.accounts = {{"me", 0, named({"Work", longest})}}};
    CHECK(dedupe_name_for(store, "me", "work") == "work-2");
    CHECK(dedupe_name_for(store, "me", longest) == repeated("a", 62) + "-2");
    CHECK(dedupe_name_for(store, "you", "work") == "work");
    for (int i = 2; i <= 12; ++i) {
        store.accounts[0].services.push_back({.id = "x", .name = fmt::format("work-{}", i)});
    }
    CHECK(dedupe_name_for(store, "me", "work") == std::nullopt);
}

TEST_CASE("a new service's route key comes from its name and is its own") {
    struct Case {
        std::string name, expected;
    };
    const Case cases[] = {
        {"My  Relay", "my-relay-2"},
        {"中转 Ä", "中转-ä"},
        {"-_.", "relay"},
        {"Korvel.", "korvel-2"},
        {"abcdefghijklmno pqrs", "abcdefghijklmno"},
    };
    for (const auto& [name, expected] : cases) {
        CHECK(slug_key_from(name, named({"my-relay"})) == expected);
    }
    std::vector<CustomRelayService> crowd;
    for (int i = 0; i < 12; ++i) crowd.push_back({.slug_key = slug_key_from("a", crowd)});
    CHECK(crowd.back().slug_key == "a-12");
    CHECK(slug_key_from("a", crowd).size() == 8);
}
