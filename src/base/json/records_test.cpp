/*
 * Tests the conversion of records and enumerations through the public `read` and `to_text`.
 * `outcome` reduces a whole round trip to one string, either the record written again or the error
 * message, so the test cases are mostly tables of input and expected text. The types below are
 * small samples that between them use the four kinds of presence, an enumeration, and a list of
 * nested records.
 */
#include "base/json/records.h"

#include <doctest/doctest.h>

using namespace korvel;

namespace {

enum class Mode { direct, system };
// Found through the namespace of its argument, so it must stay beside `Mode`. The argument's value
// doesn't matter, only its type.
constexpr auto json_names(Mode) {
    return std::array{json::named("direct", Mode::direct), json::named("system", Mode::system)};
}

struct PageInput {
    std::string thread_id;
    std::optional<std::string> epoch;
    std::int64_t after_seq = 0;
    std::optional<std::uint32_t> limit;

    // The order matters twice: members are written in it, and an array is matched to it by
    // position. Moving a line changes both.
    static constexpr auto fields = std::tuple{
        json::required("threadId", &PageInput::thread_id),
        json::optional("epoch", &PageInput::epoch),
        json::defaulted("afterSeq", &PageInput::after_seq),
        json::left_out("limit", &PageInput::limit),
    };
};

struct Route {
    Mode mode = Mode::direct;
    std::vector<PageInput> pages;

    static constexpr auto fields = std::tuple{
        json::required("mode", &Route::mode),
        json::defaulted("pages", &Route::pages),
    };
};

// Reads with `last_counts`, unlike the default. Only a DecodeError becomes text; a ParseError from
// a malformed input escapes and fails the test case.
template <class T>
std::string outcome(std::string_view text) {
    try {
        return json::to_text(json::read<T>(text, json::Repeated::last_counts));
    } catch (const json::DecodeError& error) {
        return error.message();
    }
}

}  // namespace

TEST_CASE("a record is read from an object or an array, and says what is wrong") {
    struct Case {
        std::string_view text, expected;
    };
    // Where a record comes back, `epoch` is written as null but an empty `limit` disappears, which
    // is the difference between `optional` and `left_out`. Keys are case-sensitive, so `ThreadId`
    // counts as unknown. The limit 4294967296 is one more than u32 can hold. The text "secret"
    // must not show up in its error message.
    const Case cases[] = {
        {R"({"threadId":"t","other":1})", R"({"threadId":"t","epoch":null,"afterSeq":0})"},
        {R"({"threadId":"t","afterSeq":-5,"limit":3})",
         R"({"threadId":"t","epoch":null,"afterSeq":-5,"limit":3})"},
        {R"({"threadId":"a","threadId":"b"})", R"({"threadId":"b","epoch":null,"afterSeq":0})"},
        {"{}", "missing field `threadId`"},
        {R"({"ThreadId":"t"})", "missing field `threadId`"},
        {R"({"threadId":5,"afterSeq":"secret"})", "invalid type: string, expected i64"},
        {R"({"threadId":"t","afterSeq":null})", "invalid type: null, expected i64"},
        {R"({"threadId":"t","limit":-1})", "invalid value: integer `-1`, expected u32"},
        {R"({"threadId":"t","limit":4294967296})",
         "invalid value: integer `4294967296`, expected u32"},
        {R"({"threadId":"t","limit":2.0})", "invalid type: floating point `2.0`, expected u32"},
        {R"(["t",null,0,null])", R"({"threadId":"t","epoch":null,"afterSeq":0})"},
        {R"(["t"])", "invalid length 1, expected struct PageInput with 4 elements"},
        {R"(["t",null,0,null,1])", "invalid length 5, expected fewer elements in array"},
        {"7", "invalid type: integer `7`, expected struct PageInput"},
    };
    for (const auto& [text, expected] : cases) {
        CAPTURE(text);
        CHECK(outcome<PageInput>(text) == expected);
    }
}

TEST_CASE("enumerations are read by name, alone or as the only key") {
    struct Case {
        std::string_view text, expected;
    };
    // The form with a single key accepts only null as its value, since these enumerators carry no
    // data.
    const Case cases[] = {
        {R"("system")", R"("system")"},
        {R"({"system":null})", R"("system")"},
        {R"("pac")", "unknown variant `pac`, expected `direct` or `system`"},
        {"{}", "invalid value: map, expected map with a single key"},
        {"1", "invalid type: integer `1`, expected string or map"},
    };
    for (const auto& [text, expected] : cases) {
        CAPTURE(text);
        CHECK(outcome<Mode>(text) == expected);
    }
    // An error inside a list item comes out unchanged: the message names the missing field, but
    // not the page or the list around it.
    CHECK(outcome<Route>(R"({"mode":"direct","pages":[{}]})") == "missing field `threadId`");
}

TEST_CASE("stored records refuse repeated keys") {
    // No mode is passed, so this also pins down that `read` refuses repeated keys by default.
    CHECK_THROWS_WITH(json::read<PageInput>(R"({"threadId":"a","threadId":"b"})"),
                      "duplicate field `threadId`");
    // `x` is not a field of the record, so repeating it is allowed even here.
    CHECK_NOTHROW(json::read<PageInput>(R"({"threadId":"a","x":1,"x":2})"));
}
