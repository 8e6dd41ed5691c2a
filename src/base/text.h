#pragma once

#include <charconv>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Texts are UTF-8. A "character" here is a Unicode scalar value.
namespace korvel::text {

// Turns bytes from outside (paths, output of programs) into text. Invalid UTF-8 becomes U+FFFD.
std::string to_valid_utf8(std::string_view bytes);
bool is_valid_utf8(std::string_view bytes);

// Removes Unicode white space at both ends, including U+0085, U+00A0 and U+3000.
std::string_view trim(std::string_view text);
// Removes any of these ASCII characters at both ends.
std::string_view strip(std::string_view text, std::string_view characters);

// Replaces each run of white space with one blank, and removes white space at both ends.
std::string with_single_blanks(std::string_view text);

// Splits a text into lines, without their "\n" or "\r\n". If the text ends with a line break, no
// empty line follows.
std::vector<std::string_view> lines(std::string_view text);

// Splits a text at each separator. Parts may be empty.
std::vector<std::string_view> split(std::string_view text, std::string_view separator);

// Returns whether the text contains these bytes. In long texts, this is several times as fast as
// the standard library's search.
bool contains(std::string_view text, std::string_view bytes);

// Reads the whole text as a number, which may begin with "+". Returns nothing if there is anything
// else in the text or if the number doesn't fit the type.
template <class Number>
std::optional<Number> to_number(std::string_view text) {
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    Number number = 0;
    const auto* end = text.data() + text.size();
    const auto [stopped, error] = std::from_chars(text.data(), end, number);
    if (error != std::errc() || stopped != end) return std::nullopt;
    return number;
}

// Returns the value of a hexadecimal digit, or -1 for any other character.
int hex_value(char character);

std::size_t length(std::string_view text);

std::string_view first_characters(std::string_view text, std::size_t count);
// Like `first_characters`, but adds "…" to a text that was cut.
std::string clamp_text(std::string_view text, std::size_t count);

std::u32string characters(std::string_view text);
std::string to_utf8(char32_t character);

// Returns the text in lower case. Don't call it for single characters, because some depend on their
// neighbours: a Greek sigma looks different at the end of a word.
std::string lower(std::string_view text);
// Changes A to Z only.
std::string lower_ascii(std::string_view text);

bool is_alphabetic(char32_t character);
// Returns true for digits and for other numbers, such as "Ⅷ" and "½".
bool is_numeric(char32_t character);
bool is_control(char32_t character);

}  // namespace korvel::text
