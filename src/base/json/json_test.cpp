/*
 * Checks the JSON reader and writer against each other and against fixed texts. Most cases parse a
 * text and then either write it back or ask the value for its kinds, so a mismatch can come from
 * either side. The refused texts go through `try_parse`, except one that checks the position in
 * the error message.
 */
#include "base/json/json.h"

#include <doctest/doctest.h>

#include <cmath>
#include <random>

using namespace korvel;

TEST_CASE("what was read is written back with its numbers, order and repeated keys") {
    const std::string_view texts[] = {
        R"({"b":1,"a":[true,false,null],"b":{"":"é\n\u0001/"}})",
        R"([18446744073709551615,-9223372036854775808,9007199254740993,-0.0,1.0,0.1])",
        R"([1e+16,1000000000000000.0,1.5e-7,0.00001,1.7976931348623157e+308,5e-324])",
        R"("\"\\\b\f\n\r\t")",
    };
    for (const auto text : texts) {
        CAPTURE(text);
        CHECK(json::write(json::parse(text)) == text);
    }
    // These change form: -0 and 2^65 don't fit the integer kinds and become doubles, and 1e-999
    // underflows to zero instead of being refused.
    CHECK(json::write(json::parse("[-0, 36893488147419103232, 1e-999]")) ==
          "[-0.0,3.6893488147419103e+19,0.0]");
}

TEST_CASE("doubles survive exactly") {
    // The fixed seed makes a failure repeatable. Random bits also give subnormal numbers and
    // extreme exponents.
    std::mt19937_64 random(7);
    for (int i = 0; i < 20'000; ++i) {
        const double number = std::bit_cast<double>(random());
        if (!std::isfinite(number)) continue;
        const auto text = json::write(number);
        CAPTURE(text);
        REQUIRE(json::parse(text).number() == number);
    }
}

TEST_CASE("invalid JSON is refused") {
    // Needs a name of its own, because `texts` holds only views.
    const std::string deep = std::string(100'000, '[');
    const std::string_view texts[] = {
        "",      " ",      "{",        "[1,]",     "{\"a\":1,}",  "01",
        "1 2",   "nul",    "\"\x01\"", "\"\xff\"", "\"\\ud800\"", "\xef\xbb\xbf{}",
        "1e999", "-1e999", "'a'",      "NaN",      deep,
    };
    for (const auto text : texts) {
        CAPTURE(text.substr(0, 20));
        CHECK_FALSE(json::try_parse(text));
    }
    CHECK(json::try_parse(std::string(128, '[') + std::string(128, ']')));
    CHECK_FALSE(json::try_parse(std::string(129, '[') + std::string(129, ']')));
    // In the second line, two blanks, five characters of key, a colon and a blank put the `s` at
    // column 10.
    CHECK_THROWS_WITH(json::parse("{\n  \"key\": secret}"), doctest::Contains("line 2 column 10"));
}

TEST_CASE("the kinds of numbers stay apart") {
    // The last number is 2^63, one more than a signed integer can hold.
    const auto values = json::parse("[1, 1.0, -1, 9223372036854775808]");
    const auto& array = *values.array();
    CHECK(array[0] != array[1]);
    CHECK(array[0].integer() == 1);
    CHECK_FALSE(array[1].integer());
    CHECK(array[2].integer() == -1);
    CHECK_FALSE(array[2].unsigned_integer());
    CHECK_FALSE(array[3].integer());
    CHECK(array[3].unsigned_integer() == 9223372036854775808u);
}

TEST_CASE("writing sorts keys at every level and indents on demand") {
    const auto value = json::parse(R"({"b":[],"a":{"d":1,"c":[1,2]},"e":{}})");
    CHECK(json::write(value, json::Keys::sorted) == R"({"a":{"c":[1,2],"d":1},"b":[],"e":{}})");
    CHECK(json::write(value, json::Keys::sorted, json::Layout::indented) ==
          "{\n  \"a\": {\n    \"c\": [\n      1,\n      2\n    ],\n    \"d\": 1\n  },\n"
          "  \"b\": [],\n  \"e\": {}\n}");
}

TEST_CASE("the last of repeated keys counts, and missing ones read as null") {
    auto value = json::parse(R"({"a":1,"a":{"b":"x"}})");
    CHECK(*value["a"]["b"].string() == "x");
    CHECK(value["a"]["c"]["d"].is_null());
    CHECK(value == json::parse(R"({"a":{"b":"x"}})"));
    value.object()->set("a", 2);
    // `set` replaced the last member and left the first, which only sorted writing drops.
    CHECK(json::write(value) == R"({"a":1,"a":2})");
    CHECK(json::write(value, json::Keys::sorted) == R"({"a":2})");
}
