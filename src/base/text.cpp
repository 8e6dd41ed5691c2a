/*
 * Works on UTF-8 text by decoding it one character at a time with ICU. Most functions that walk
 * through a text share next_character(), so they agree on where a character ends and count each
 * broken piece as one. Functions that return a string_view copy nothing: their results point into
 * the caller's text and are valid only as long as it is.
 */
#include "base/text.h"

#include <unicode/locid.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>
#include <unicode/utf8.h>

namespace korvel::text {

namespace {

// Returns the character at `position` and moves `position` behind it. If the bytes aren't valid
// UTF-8, returns a negative number and skips as many of them as could have begun a character.
UChar32 next_character(std::string_view text, std::size_t& position) {
    // Show ICU only the next four bytes, because its sizes have 32 bits and the text may be larger.
    const auto* bytes = text.data() + position;
    // The position must lie before the end of the text, as a byte is read in any case. Four bytes
    // are enough for any character.
    const auto size = static_cast<int32_t>(std::min<std::size_t>(4, text.size() - position));
    int32_t used = 0;
    UChar32 character;
    U8_NEXT(bytes, used, size, character);
    position += used;
    return character;
}

// The counterpart of next_character() for the end of a text, which must not be empty. Sets `size`
// to the number of bytes that the character takes: for "a真", the position moves from 4 back to 1,
// so the size is 3.
UChar32 last_character(std::string_view text, std::size_t& size) {
    const auto window = text.substr(text.size() - std::min<std::size_t>(4, text.size()));
    auto position = static_cast<int32_t>(window.size());
    UChar32 character;
    U8_PREV(window.data(), 0, position, character);
    size = window.size() - position;
    return character;
}

// Broken bytes arrive here as a negative number, which isn't white space, so trim() stops at them
// and keeps them.
bool is_white_space(char32_t character) {
    return u_isUWhiteSpace(static_cast<UChar32>(character));
}

}  // namespace

std::string to_valid_utf8(std::string_view bytes) {
    std::string result;
    // Enough for valid text. Each U+FFFD takes three bytes, so broken text may grow beyond it.
    result.reserve(bytes.size());
    for (std::size_t position = 0; position < bytes.size();) {
        const auto start = position;
        if (next_character(bytes, position) < 0) {
            result += "\uFFFD";
        } else {
            result += bytes.substr(start, position - start);
        }
    }
    return result;
}

bool is_valid_utf8(std::string_view bytes) {
    for (std::size_t position = 0; position < bytes.size();) {
        if (next_character(bytes, position) < 0) return false;
    }
    return true;
}

std::string_view trim(std::string_view text) {
    while (!text.empty()) {
        // Serves as the position and starts at 0, so afterwards it is the length of the first
        // character.
        std::size_t size = 0;
        if (!is_white_space(next_character(text, size))) break;
        text.remove_prefix(size);
    }
    while (!text.empty()) {
        std::size_t size = 0;
        if (!is_white_space(last_character(text, size))) break;
        text.remove_suffix(size);
    }
    return text;
}

std::string_view strip(std::string_view text, std::string_view characters) {
    // If the text consists only of these characters, the search finds nothing and the whole text
    // is removed. In the next line, npos + 1 then wraps around to 0, which gives an empty result.
    text.remove_prefix(std::min(text.find_first_not_of(characters), text.size()));
    return text.substr(0, text.find_last_not_of(characters) + 1);
}

std::string with_single_blanks(std::string_view text) {
    std::string result;
    // A run of white space is only noted here and written before the next visible character. So a
    // run at the end leaves nothing, and one at the start is dropped because the result is still
    // empty: " a \t b " becomes "a b".
    bool blank = false;
    for (const auto character : characters(text)) {
        if (is_white_space(character)) {
            blank = true;
            continue;
        }
        if (std::exchange(blank, false) && !result.empty()) result += ' ';
        result += to_utf8(character);
    }
    return result;
}

std::vector<std::string_view> lines(std::string_view text) {
    std::vector<std::string_view> result;
    while (!text.empty()) {
        const auto end = text.find('\n');
        auto line = text.substr(0, end);
        // A "\r" belongs to the line break only before "\n": "a\r\nb\r" gives "a" and "b\r".
        if (end != text.npos && line.ends_with('\r')) line.remove_suffix(1);
        result.push_back(line);
        text.remove_prefix(end == text.npos ? text.size() : end + 1);
    }
    return result;
}

// The separator must not be empty: it would be found at the start each time, and the loop would
// never end. An empty text gives one empty part, and ",a," split at "," gives "", "a" and "".
std::vector<std::string_view> split(std::string_view text, std::string_view separator) {
    std::vector<std::string_view> parts;
    for (;;) {
        const auto end = text.find(separator);
        parts.push_back(text.substr(0, end));
        if (end == text.npos) return parts;
        text.remove_prefix(end + separator.size());
    }
}

bool contains(std::string_view text, std::string_view bytes) {
    return memmem(text.data(), text.size(), bytes.data(), bytes.size());
}

int hex_value(char character) {
    if (character >= '0' && character <= '9') return character - '0';
    if (character >= 'a' && character <= 'f') return character - 'a' + 10;
    if (character >= 'A' && character <= 'F') return character - 'A' + 10;
    return -1;
}

std::size_t length(std::string_view text) {
    std::size_t count = 0;
    for (std::size_t position = 0; position < text.size(); ++count) next_character(text, position);
    return count;
}

// Walks only as far as needed. If the text has fewer characters than `count`, all of it is
// returned.
std::string_view first_characters(std::string_view text, std::size_t count) {
    std::size_t position = 0;
    for (; count > 0 && position < text.size(); --count) next_character(text, position);
    return text.substr(0, position);
}

std::string clamp_text(std::string_view text, std::size_t count) {
    const auto start = first_characters(text, count);
    // Comparing sizes shows whether something was cut. The "…" comes on top of `count` characters.
    return std::string(start) + (start.size() < text.size() ? "…" : "");
}

// Broken pieces become U+FFFD, so the result has as many elements as length() counts.
std::u32string characters(std::string_view text) {
    std::u32string result;
    for (std::size_t position = 0; position < text.size();) {
        const auto character = next_character(text, position);
        result += character < 0 ? U'\uFFFD' : static_cast<char32_t>(character);
    }
    return result;
}

std::string to_utf8(char32_t character) {
    char bytes[U8_MAX_LENGTH];
    int32_t size = 0;
    // This macro doesn't check its input, so the character must be a Unicode scalar value.
    U8_APPEND_UNSAFE(bytes, size, character);
    return {bytes, static_cast<std::size_t>(size)};
}

std::string lower(std::string_view text) {
    std::string result;
    // The root locale keeps the result independent of the user's language; Turkish rules, for
    // example, would turn "I" into "ı". ICU takes a 32-bit size, so the text must be smaller than
    // 2 GiB.
    icu::UnicodeString::fromUTF8(icu::StringPiece(text.data(), static_cast<int32_t>(text.size())))
        .toLower(icu::Locale::getRoot())
        .toUTF8String(result);
    return result;
}

std::string lower_ascii(std::string_view text) {
    std::string result(text);
    for (auto& character : result) {
        // All bytes of a longer UTF-8 character lie outside ASCII, so changing single bytes can't
        // damage one.
        if (character >= 'A' && character <= 'Z') character += 'a' - 'A';
    }
    return result;
}

// Unicode's Alphabetic property covers more than letters. "Ⅷ" has it and is numeric as well, so
// the two classes overlap.
bool is_alphabetic(char32_t character) {
    return u_isUAlphabetic(static_cast<UChar32>(character));
}

bool is_numeric(char32_t character) {
    // The mask joins three categories: decimal digits, letter-like numbers and other numbers.
    return (U_GET_GC_MASK(static_cast<UChar32>(character)) & U_GC_N_MASK) != 0;
}

// Includes tabs and line breaks, as well as U+0085, which trim() treats as white space.
bool is_control(char32_t character) {
    return character < 0x20 || (character >= 0x7F && character < 0xA0);
}

}  // namespace korvel::text
