/*
 * Checks the text functions with short samples, chiefly where bytes, characters and Unicode's
 * classes differ. Broken input is written as escaped bytes, so that this source remains valid
 * UTF-8.
 */
#include "base/text.h"

#include <doctest/doctest.h>

using namespace korvel;

TEST_CASE("invalid UTF-8 becomes one U+FFFD for each broken character") {
    struct Case {
        std::string_view bytes, expected;
    };
    const Case cases[] = {
        {"真abc😀", "真abc😀"},
        {"a\xFF\xFE b", "a\uFFFD\uFFFD b"},
        {"cut \xF0\x9F\x98", "cut \uFFFD"},
        {"\xE7\x9C\xE7\x9C\x9F", "\uFFFD真"},
        {"\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},  // A lone surrogate.
        {"\xC0\xAF", "\uFFFD\uFFFD"},            // "/" in two bytes instead of one.
    };
    for (const auto& [bytes, expected] : cases) {
        CAPTURE(expected);
        CHECK(text::to_valid_utf8(bytes) == expected);
        // A text is valid exactly if the conversion leaves it unchanged, so the table needs no
        // column for this.
        CHECK(text::is_valid_utf8(bytes) == (bytes == expected));
    }
}

TEST_CASE("texts are trimmed by Unicode white space") {
    CHECK(text::trim("\u3000\t a\u00A0b \u0085\r\n") == "a\u00A0b");
    CHECK(text::trim(" \u2003 ") == "");
    // A zero-width space isn't white space in Unicode, so it stays.
    CHECK(text::trim("\u200B") == "\u200B");
    CHECK(text::trim("\x80 \xFF") == "\x80 \xFF");
    CHECK(text::strip("[[a]b]", "[]") == "a]b");
    CHECK(text::strip("''", "'") == "");
}

TEST_CASE("lengths and cuts count characters, not bytes") {
    // Four characters in 1 + 3 + 4 + 1 = 9 bytes.
    constexpr std::string_view text = "a真😀b";
    CHECK(text::length(text) == 4);
    CHECK(text::first_characters(text, 3) == "a真😀");
    // A text of exactly the permitted length gets no "…".
    CHECK(text::clamp_text(text, 4) == text);
    CHECK(text::clamp_text(text, 2) == "a真…");
}

TEST_CASE("lower case follows Unicode") {
    // The second sigma ends its word and becomes "ς", while the first becomes "σ". "İ" turns into
    // two characters.
    CHECK(text::lower("ÄΣΑΣ İX") == "äσας i\u0307x");
    CHECK(text::lower("Σ") == "σ");
    CHECK(text::lower_ascii("Ä-AZ") == "Ä-az");
}

TEST_CASE("characters belong to Unicode's classes") {
    struct Case {
        char32_t character;
        bool alphabetic, numeric;
    };
    // "Ⅷ" is in both classes and "_" in neither. U+0345 is a combining mark, yet alphabetic.
    const Case cases[] = {{U'真', true, false},    {U'٣', false, true},  {U'½', false, true},
                          {U'Ⅷ', true, true},      {U'_', false, false}, {U'ª', true, false},
                          {U'\u0345', true, false}};
    for (const auto& [character, alphabetic, numeric] : cases) {
        CAPTURE(text::to_utf8(character));
        CHECK(text::is_alphabetic(character) == alphabetic);
        CHECK(text::is_numeric(character) == numeric);
    }
}
