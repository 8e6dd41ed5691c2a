#pragma once

#include <charconv>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Texts are UTF-8. A "character" here is a Unicode scalar value.
namespace korvel::text {

// Bytes from outside (paths, output of programs) as text: what is no UTF-8 becomes U+FFFD.
std::string to_valid_utf8(std::string_view bytes);
bool is_valid_utf8(std::string_view bytes);

// Without Unicode white space at the ends: U+0085, U+00A0 and U+3000 count too.
std::string_view trim(std::string_view text);
// Without any of these ASCII characters at the ends.
std::string_view strip(std::string_view text, std::string_view characters);

// A blank for each run of white space, none at the ends.
std::string with_single_blanks(std::string_view text);

// Without "\n" or "\r\n" at their ends; behind the last of these no further line begins.
std::vector<std::string_view> lines(std::string_view text);

// What stands between the separators, which may be nothing. The whole text where there is none.
std::vector<std::string_view> split(std::string_view text, std::string_view separator);

// Whether the text holds these bytes. Made for long texts, where it is several times as fast as the
// standard library's search.
bool holds(std::string_view text, std::string_view bytes);

// The number that the whole text is, a "+" before it allowed. Nothing when more stands there or
// when it doesn't fit the type.
template <class Number>
std::optional<Number> to_number(std::string_view text) {
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    Number number = 0;
    const auto* end = text.data() + text.size();
    const auto [stopped, error] = std::from_chars(text.data(), end, number);
    if (error != std::errc() || stopped != end) return std::nullopt;
    return number;
}

// What a hexadecimal digit stands for; -1 for any other character.
int hex_value(char character);

std::size_t length(std::string_view text);

std::string_view first_characters(std::string_view text, std::size_t count);
// The same, with "…" behind a text that was cut.
std::string clamp_text(std::string_view text, std::size_t count);

std::u32string characters(std::string_view text);
std::string to_utf8(char32_t character);

// Whole texts and single characters can differ: a sigma looks different at the end of a word.
std::string lower(std::string_view text);
// Changes A to Z only.
std::string lower_ascii(std::string_view text);

bool is_alphabetic(char32_t character);
// Digits, letter-like numbers and others such as "½".
bool is_numeric(char32_t character);
bool is_control(char32_t character);

}  // namespace korvel::text
