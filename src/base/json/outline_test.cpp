/*
 * Tests the outline by comparing it with the value tree: one text goes through both `try_parse`
 * and `Outline::of`, and the results have to agree. The comparison sits in `check_like_parse`,
 * which two of the test cases feed with hand-picked texts, deep nesting and randomly damaged text.
 * It never states which texts are valid, only that both readers give the same verdict. The
 * remaining test case covers removing array items, which the value tree has no counterpart for
 * here.
 */
#include "base/json/outline.h"

#include <doctest/doctest.h>

#include <random>

#include "base/json/json.h"

using namespace korvel;

namespace {

// Removes all but the last one of repeated members, as `write_sorted` has to do.
json::Value with_last_members(const json::Value& value) {
    // Works from the leaves up, so repeated keys disappear at all depths. `set` is what drops
    // them; `value_at` uses `add` instead and keeps them.
    if (const auto* array = value.array()) {
        json::Array items;
        for (const auto& item : *array) items.push_back(with_last_members(item));
        return items;
    }
    if (const auto* object = value.object()) {
        json::Object members;
        for (const auto& [key, member] : *object) members.set(key, with_last_members(member));
        return members;
    }
    return value;
}

// Reads a value through the outline, each array item and object member on its own.
json::Value value_at(const json::Outline::Place& place) {
    json::Array items;
    for (const auto& item : place.items()) items.push_back(value_at(item));
    // An empty array yields no items and an empty object no members, so both fall through to
    // `value()` at the end, as do numbers, booleans and null.
    if (!items.empty()) return items;
    json::Object members;
    for (const auto& [key, member] : place.members()) members.add(key, value_at(member));
    if (!members.empty()) return members;
    std::string room;
    if (const auto text = place.string_in(room)) return *text;
    return *place.value();
}

void check_like_parse(const std::string& text) {
    CAPTURE(text);
    const auto value = json::try_parse(text);
    const auto outline = json::Outline::of(text);
    // This has to be REQUIRE: it stops the test case on a mismatch, so that `outline` is known to
    // hold a value wherever `value` does.
    REQUIRE(outline.has_value() == value.has_value());
    if (!value) return;

    CHECK(value_at(outline->root()) == *value);
    auto expected = with_last_members(*value);
    // Only an object that has the key is changed. For `["model"]` or `7` the expected text stays
    // as it was, so replacing a place that doesn't exist must have no effect.
    if (auto* object = expected.object(); object && object->find("model")) {
        object->set("model", "new \"名\"");
    }
    // The outline takes the replacement as finished JSON text, with quotes and escapes, while
    // `set` above takes the plain string.
    CHECK(outline->write_sorted({{outline->root()["model"], R"("new \"名\"")"}}) ==
          json::write(expected, json::Keys::sorted));
    const auto* model = (*value)["model"].string();
    CHECK(outline->string({"model"}) == (model ? std::optional(*model) : std::nullopt));
    // A path that leads nowhere counts as null on both sides, so this check doesn't tell an absent
    // member from a null one.
    CHECK(outline->value({"x", "a"}).value_or(nullptr) == (*value)["x"]["a"]);
}

}  // namespace

TEST_CASE("an outline reads and writes a text as the value tree does") {
    // The numbers include limits: 18446744073709551615 is the largest 64-bit unsigned integer, and
    // the one after it has to become floating-point. 1e-400 is too small for a double and is read
    // as zero, while 1e999 is too large and is refused.
    for (
        const auto* text : {
            R"( {"model":"a","b":[1,-2,{"z":1,"a":2,"é":3,"\u00e8":4}],"a":null} )",
            R"({"model":1,"model":"b\n\u0041\/","x":"\u001b[0m\u001B\u000a\u007f\ud83d\ude00","x":{"a":[2]}})",
            R"({"n":[0,-0,1.50,1e3,1E-7,1e-400,123456789012345678,18446744073709551615,18446744073709551616]})",
            R"(["model"])",
            R"("model")",
            "7",
            "",
            " ",
            "{}",
            "[ ]",
            "{} x",
            R"({"a":1,})",
            "[1,]",
            R"({"a" 1})",
            R"({1:2})",
            "01",
            "1.",
            "-",
            "1e",
            "1e999",
            "+1",
            "tru",
            "nul",
            "[",
            "{",
            R"(")",
            R"("\x")",
            R"("\u12")",
            R"("\u-123")",
            R"("\ud800")",
            R"("\ud800\u0041")",
            R"("\udc00")",
            "\"a\tb\"",
            "\"\x7f\"",
            "\"12345678\x01\"",
            "\"\xc3\xa9 \xe4\xbd\xa0\"",
            "\"\xc0\xaf\"",
            "\"\xed\xa0\x80\"",
            "\"\xf4\x90\x80\x80\"",
            "\"\xe4\xbd\"",
            "\"\x80\"",
        }) {
        check_like_parse(text);
    }
    for (const auto levels : {128, 129}) {
        check_like_parse(std::string(levels, '[') + std::string(levels, ']'));
    }
}

TEST_CASE("items leave an array whose new text is empty") {
    const auto outline = json::Outline::of("[1,2,3]");
    const auto items = outline->root().items();
    // The comma next to the removed item has to go too.
    CHECK(outline->write_sorted({{items[0], ""}}) == "[2,3]");
    // Here a removed item stands beside a replaced one, and exactly one comma must remain between
    // 1 and 4.
    CHECK(outline->write_sorted({{items[1], ""}, {items[2], "4"}}) == "[1,4]");
}

TEST_CASE("a damaged text is judged by an outline as by the value tree") {
    const std::string whole =
        R"({"model":"gpt","input":[{"type":"message","text":"naïve\n\"quoted\" \u00e9 \ud83d\ude00"},)"
        R"({"k":1.5,"n":-17,"deep":{"b":[true,false,null],"a":"","a":[{}]}}],"stream":true})";
    // The seed is fixed and the standard defines the generator's output, so a failing text turns
    // up again in the next run.
    std::mt19937 random(7);
    for (int i = 0; i < 20'000; ++i) {
        auto text = whole;
        for (auto changes = random() % 3 + 1; changes > 0; --changes) {
            const auto at = random() % text.size();
            switch (random() % 3) {
                case 0:
                    // Removes zero to three bytes, not characters, so it can split the two-byte
                    // `ï` and leave invalid UTF-8. `erase` stops at the end of the text by itself.
                    text.erase(at, random() % 4);
                    break;
                case 1:
                    text.insert(at, 1, "{}[],:\"\\u0e-. \n\x80\xc3"[random() % 16]);
                    break;
                case 2:
                    std::swap(text[at], text[random() % text.size()]);
            }
            // The next round computes a remainder by `text.size()`, which must not be zero.
            if (text.empty()) break;
        }
        check_like_parse(text);
    }
}
