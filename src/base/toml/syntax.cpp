/*
 * Reads the smallest parts of TOML: keys, strings, numbers, dates, comments and line ends. The
 * Lexer moves one position through the text, and its methods leave it directly behind what they
 * accepted or throw a ParseError with line and column. Unquoted values are first cut out as a word
 * and then tested against each format. The helpers for that remove what they recognise from the
 * front of the word, so a word is valid only if nothing is left over. Two functions go the other
 * way and write strings and keys as TOML.
 */
#include "base/toml/syntax.h"

#include "base/text.h"

namespace korvel::toml {
namespace {

bool is_digit(char c) {
    return c >= '0' && c <= '9';
}

bool is_bare_key(char c) {
    return is_digit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == '-';
}

bool is_control(char c) {
    // Without the cast, the bytes of non-ASCII characters would be negative where char is signed,
    // and would pass for control characters.
    const auto byte = static_cast<unsigned char>(c);
    return (byte < 0x20 && byte != '\t') || byte == 0x7f;
}

// Removes the digits at the start of the word and returns them. They may be separated by single
// underscores, which are left out. Returns an empty text if there are no digits, or if there is an
// underscore anywhere else.
std::string take_digits(std::string_view& word, int base = 10) {
    std::string digits;
    std::size_t i = 0;
    for (; i < word.size(); ++i) {
        // `digits` isn't empty here, so `i` is at least 1 and `word[i - 1]` exists.
        const bool between = word[i] == '_' && !digits.empty() && word[i - 1] != '_';
        int value = 0;
        // Tests a single character, which makes the check work for every base. The value itself
        // isn't used.
        if (std::from_chars(&word[i], &word[i] + 1, value, base).ptr != &word[i]) {
            digits += word[i];
        } else if (!between) {
            break;
        }
    }
    // Catches both "1_" and "1__0", since the second underscore stops the loop behind the first.
    if (i > 0 && word[i - 1] == '_') return "";
    word.remove_prefix(i);
    return digits;
}

bool take(std::string_view& word, std::string_view any_of) {
    if (word.empty() || !any_of.contains(word[0])) return false;
    word.remove_prefix(1);
    return true;
}

bool has_leading_zero(std::string_view digits) {
    return digits.size() > 1 && digits[0] == '0';
}

bool is_float(std::string_view word) {
    take(word, "+-");
    if (word == "inf" || word == "nan") return true;

    auto number = take_digits(word);
    // A word that ends after its digits is an integer, not a float.
    if (number.empty() || has_leading_zero(number) || word.empty()) return false;
    const bool below_one = number == "0";
    bool tiny = false;
    if (take(word, ".")) {
        const auto fraction = take_digits(word);
        if (fraction.empty()) return false;
        // Rebuilds the number without underscores, which from_chars doesn't accept: "1_0.5e+3"
        // becomes "10.5e3". Digits are required on both sides of the point, so "1." and ".5" fail.
        number += "." + fraction;
    }
    if (take(word, "eE")) {
        tiny = word.starts_with('-');
        const std::string sign = tiny ? "-" : "";
        take(word, "+-");
        const auto exponent = take_digits(word);
        if (exponent.empty()) return false;
        number += "e" + sign + exponent;
    }
    double value = 0;
    const auto result = std::from_chars(number.data(), number.data() + number.size(), value);
    // from_chars reports numbers that are too large and too close to zero with the same error.
    // 1e400 is refused, but 1e-400 passes because `tiny` is set.
    const bool too_large = result.ec == std::errc::result_out_of_range && !tiny && !below_one;
    return word.empty() && !too_large;
}

// Removes a number of exactly `width` digits from the start of the word and returns it, or returns
// -1 if it is missing or out of bounds.
int take_number(std::string_view& word, std::size_t width, int low, int high) {
    int value = 0;
    // The digit check also keeps out a minus sign, which from_chars would accept.
    if (word.size() < width || !std::ranges::all_of(word.substr(0, width), is_digit)) return -1;
    std::from_chars(word.data(), word.data() + width, value);
    word.remove_prefix(width);
    return value >= low && value <= high ? value : -1;
}

bool take_date(std::string_view& word) {
    const int year = take_number(word, 4, 0, 9999);
    if (year < 0 || !take(word, "-")) return false;
    const int month = take_number(word, 2, 1, 12);
    if (month < 0 || !take(word, "-")) return false;
    const int day = take_number(word, 2, 1, 31);
    // The bounds above allow 31 days in any month. `ok` knows the calendar and refuses 2023-02-30,
    // but accepts 2024-02-29.
    return day > 0 && std::chrono::year_month_day(std::chrono::year(year),
                                                  std::chrono::month(month), std::chrono::day(day))
                          .ok();
}

// Seconds are optional, so "07:32" is a time, and 60 allows for a leap second. Text after the time
// stays in `word` for the caller to judge.
bool take_time(std::string_view& word) {
    if (take_number(word, 2, 0, 23) < 0 || !take(word, ":")) return false;
    if (take_number(word, 2, 0, 59) < 0) return false;
    if (!take(word, ":")) return true;
    if (take_number(word, 2, 0, 60) < 0) return false;
    if (!take(word, ".")) return true;
    const auto digits = std::ranges::find_if_not(word, is_digit) - word.begin();
    word.remove_prefix(digits);
    return digits > 0;
}

bool is_date_time(std::string_view word) {
    // A colon in third place means a time without a date, as in "07:32:00".
    if (word.size() > 2 && word[2] == ':') return take_time(word) && word.empty();
    if (!take_date(word)) return false;
    if (word.empty()) return true;
    if (!take(word, "Tt ") || !take_time(word)) return false;
    if (word.empty() || word == "Z" || word == "z") return true;
    return take(word, "+-") && take_number(word, 2, 0, 23) >= 0 && take(word, ":") &&
           take_number(word, 2, 0, 59) >= 0 && word.empty();
}

}  // namespace

std::optional<std::int64_t> read_integer(std::string_view word) {
    const auto prefix = word.substr(0, 2);
    const int base = prefix == "0x" ? 16 : prefix == "0o" ? 8 : prefix == "0b" ? 2 : 10;
    if (base != 10) word.remove_prefix(2);
    // The minus sign is put back before conversion, because -9223372036854775808 fits only as a
    // negative number. Other bases take no sign: "-0x1" is read as decimal and fails at the "x".
    const std::string sign = base == 10 && word.starts_with('-') ? "-" : "";
    if (base == 10) take(word, "+-");

    const auto digits = take_digits(word, base);
    // Leading zeros are refused only in decimal numbers, so "0x0F" is 15 but "07" is invalid.
    if (digits.empty() || !word.empty() || (base == 10 && has_leading_zero(digits))) return {};
    const auto number = sign + digits;
    std::int64_t value = 0;
    const auto result = std::from_chars(number.data(), number.data() + number.size(), value, base);
    if (result.ec != std::errc()) return {};
    return value;
}

std::string quoted(std::string_view text) {
    std::string out = "\"";
    for (const char c : text::to_valid_utf8(text)) {
        if (c == '"' || c == '\\')
            out += {'\\', c};
        else if (c == '\n')
            out += "\\n";
        else if (c == '\t')
            out += "\\t";
        else if (is_control(c))
            out += fmt::format("\\u{:04x}", c);
        else
            out += c;
    }
    return out + '"';
}

// Quotes a key that is empty or has characters other than those of bare keys: `a`, `b c` and an
// empty key give a."b c"."".
std::string written_keys(const std::vector<std::string_view>& keys) {
    std::string out;
    for (const auto key : keys) {
        if (!out.empty()) out += '.';
        out +=
            !key.empty() && std::ranges::all_of(key, is_bare_key) ? std::string(key) : quoted(key);
    }
    return out;
}

void Lexer::fail(const char* reason, std::size_t position) const {
    const auto before = text_.substr(0, position);
    const auto line_start = before.rfind('\n') + 1;
    const auto starts_character = [](char c) { return (c & 0xc0) != 0x80; };
    throw ParseError(
        static_cast<int>(std::ranges::count(before, '\n')) + 1,
        static_cast<int>(std::ranges::count_if(before.substr(line_start), starts_character)) + 1,
        reason);
}

bool Lexer::take(char expected) {
    // The test for the end keeps whatever peek() gives there from counting as a match.
    if (peek() != expected || at_end()) return false;
    ++at_;
    return true;
}

// A carriage return alone is no line end and gives 0, so comments and strings refuse it as a
// control character.
std::size_t Lexer::line_end_size() const {
    const auto rest = text_.substr(at_, 2);
    return rest.starts_with('\n') ? 1 : rest == "\r\n" ? 2 : 0;
}

void Lexer::skip_blanks() {
    while (peek() == ' ' || peek() == '\t') ++at_;
}

// Stops before the line end, which callers still need to see.
void Lexer::skip_comment() {
    while (!at_end() && line_end_size() == 0) {
        if (is_control(peek())) fail("注释中有控制字符");
        ++at_;
    }
}

// Stops at the first character that is neither blank, comment nor line end, or at the end of the
// text.
void Lexer::skip_gap() {
    for (;;) {
        skip_blanks();
        if (peek() == '#') skip_comment();
        const auto line_end = line_end_size();
        if (line_end == 0) return;
        at_ += line_end;
    }
}

void Lexer::skip_rest_of_line() {
    skip_blanks();
    if (peek() == '#') skip_comment();
    const auto line_end = line_end_size();
    if (line_end == 0 && !at_end()) fail("这里应当换行");
    at_ += line_end;
}

std::string Lexer::read_key() {
    std::string key;
    if (peek() == '"' || peek() == '\'') {
        // read_string would accept three quotes as a multi-line string. Two quotes are fine and
        // make an empty key.
        if (text_.substr(at_).starts_with("\"\"\"") || text_.substr(at_).starts_with("'''"))
            fail("键不能是多行字符串");
        read_string(&key);
        return key;
    }
    const auto start = at_;
    while (is_bare_key(peek())) ++at_;
    if (at_ == start) fail("这里应当是一个键；只有由 A-Z、a-z、0-9、- 和 _ 组成的键不需要引号");
    return std::string(since(start));
}

// Skips blanks around each key but no line breaks, so afterwards the caller can directly expect a
// bracket or equals sign.
void Lexer::read_keys(std::vector<std::string>& keys) {
    keys.clear();
    do {
        skip_blanks();
        keys.push_back(read_key());
        skip_blanks();
    } while (take('.'));
}

void Lexer::read_escape(std::string* decoded, bool may_join_lines) {
    constexpr std::string_view letters = "btnfre\"\\", meanings = "\b\t\n\f\r\x1b\"\\";
    const auto start = at_++;
    // A backslash at the end of a line, even with blanks behind it, drops the line break and all
    // blanks and empty lines that follow. If no line end comes, the position goes back and the
    // blank is refused as an escape.
    if (may_join_lines) {
        const auto behind = at_;
        skip_blanks();
        if (line_end_size() > 0) {
            while (line_end_size() > 0) {
                at_ += line_end_size();
                skip_blanks();
            }
            return;
        }
        at_ = behind;
    }

    const char letter = peek();
    ++at_;
    // Both texts run in parallel: `n` is at index 2 of `letters`, and index 2 of `meanings` is a
    // line break.
    if (const auto i = letters.find(letter); i != letters.npos && letter != '\0') {
        if (decoded) *decoded += meanings[i];
        return;
    }
    const std::size_t width = letter == 'x' ? 2 : letter == 'u' ? 4 : letter == 'U' ? 8 : 0;
    // If the text ends right after the backslash, `at_` is now one past the end, where substr
    // would throw its own exception instead of a ParseError.
    const auto digits = text_.substr(std::min(at_, text_.size()), width);
    std::uint32_t c = 0;
    const auto end = std::from_chars(digits.data(), digits.data() + digits.size(), c, 16).ptr;
    const bool whole = width > 0 && digits.size() == width && end == digits.data() + width;
    if (!whole || c > 0x10ffff || (c >= 0xd800 && c < 0xe000))
        fail("字符串中有无效的转义字符", start);
    at_ += width;
    if (decoded) *decoded += text::to_utf8(c);
}

// With a null `decoded` the string is only checked and skipped.
void Lexer::read_string(std::string* decoded) {
    const auto start = at_;
    const char quote = peek();
    const std::string triple(3, quote);
    const bool many_lines = text_.substr(at_).starts_with(triple);
    const auto append = [&](std::string_view text) {
        if (decoded) *decoded += text;
    };
    at_ += many_lines ? 3 : 1;
    // A line break directly after the opening quotes isn't part of the string.
    if (many_lines) at_ += line_end_size();

    while (!at_end()) {
        const char c = peek();
        if (c == quote) {
            if (!many_lines) {
                ++at_;
                return;
            }
            // The string itself may end with up to two quotes, directly before the closing three.
            std::size_t run = 0;
            while (run < 5 && at_ + run < text_.size() && text_[at_ + run] == quote) ++run;
            // Four quotes are one quote of text and the closing three. One or two quotes are plain
            // text, and reading goes on.
            append(text_.substr(at_, run < 3 ? run : run - 3));
            at_ += run;
            if (run >= 3) return;
        } else if (c == '\\' && quote == '"') {
            read_escape(decoded, many_lines);
        } else if (const auto line_end = line_end_size()) {
            if (!many_lines) break;
            // Decoded text gets "\n" even where the source has "\r\n".
            append("\n");
            at_ += line_end;
        } else {
            if (is_control(c)) fail("字符串中有控制字符");
            if (decoded) *decoded += c;
            ++at_;
        }
    }
    fail("字符串缺少右引号", start);
}

Kind Lexer::read_scalar() {
    if (peek() == '"' || peek() == '\'') {
        read_string(nullptr);
        return Kind::string;
    }

    const auto start = at_;
    const auto skip_word = [&] {
        while (is_bare_key(peek()) || peek() == '+' || peek() == '.' || peek() == ':') ++at_;
    };
    skip_word();
    // Date and time may be separated by a blank.
    auto date = since(start);
    // `date` is a copy that take_date may shorten. The blank joins the word only if a digit
    // follows, so "1979-05-27 07:32:00" is one value, while "1979-05-27 # note" ends at the date.
    if (date.size() == 10 && take_date(date) && peek() == ' ' && at_ + 1 < text_.size() &&
        is_digit(text_[at_ + 1])) {
        ++at_;
        skip_word();
    }

    const auto word = since(start);
    if (word == "true" || word == "false") return Kind::boolean;
    if (read_integer(word)) return Kind::integer;
    if (is_float(word)) return Kind::floating;
    if (is_date_time(word)) return Kind::date_time;
    // Only chooses the message: a word that starts like a number gets the one about numbers and
    // dates, for example an integer too large for 64 bits.
    const bool number =
        !word.empty() && (is_digit(word[0]) || std::string_view("+-.").contains(word[0]));
    fail(number ? "数字或日期格式不正确" : "这里应当是一个值；文字需要加英文引号", start);
}

}  // namespace korvel::toml
