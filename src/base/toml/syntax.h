#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/toml/document.h"

namespace korvel::toml {

// Reads the words of a TOML text one after the other.
class Lexer {
 public:
    explicit Lexer(std::string_view text) : text_(text) {}

    std::size_t position() const { return at_; }
    bool at_end() const { return at_ == text_.size(); }
    char peek() const { return at_end() ? '\0' : text_[at_]; }
    bool take(char expected);
    std::string_view since(std::size_t start) const { return text_.substr(start, at_ - start); }

    void skip_blanks();

    // Over blanks, comments and line ends, to whatever stands there.
    void skip_gap();

    // Over what may stand behind a value or header, including the end of the line.
    void skip_rest_of_line();

    // Dotted keys, each without its quotes.
    void read_keys(std::vector<std::string>& keys);

    // A string, appended to `decoded` unless that is null.
    void read_string(std::string* decoded);

    // Anything but arrays and inline tables.
    Kind read_scalar();

    [[noreturn]] void fail(const char* reason) const { fail(reason, at_); }
    [[noreturn]] void fail(const char* reason, std::size_t position) const;

 private:
    std::size_t line_end_size() const;
    void skip_comment();
    void read_escape(std::string* decoded, bool may_join_lines);
    std::string read_key();

    std::string_view text_;
    std::size_t at_ = 0;
};

std::optional<std::int64_t> read_integer(std::string_view word);

std::string quoted(std::string_view text);

// Keys as they stand in a header, quoted where needed.
std::string written_keys(const std::vector<std::string_view>& keys);

}  // namespace korvel::toml
