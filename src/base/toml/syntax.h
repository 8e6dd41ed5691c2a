#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/toml/document.h"

namespace korvel::toml {

// Reads a TOML text piece by piece: keys, values, and what is between them.
class Lexer {
 public:
    explicit Lexer(std::string_view text) : text_(text) {}

    std::size_t position() const { return at_; }
    bool at_end() const { return at_ == text_.size(); }
    char peek() const { return at_end() ? '\0' : text_[at_]; }
    bool take(char expected);
    std::string_view since(std::size_t start) const { return text_.substr(start, at_ - start); }

    void skip_blanks();

    // Skips blanks, comments and line ends.
    void skip_gap();

    // Skips what is allowed after a value or header: blanks, a comment and the end of the line.
    void skip_rest_of_line();

    // Reads a dotted key into its parts, without their quotes.
    void read_keys(std::vector<std::string>& keys);

    // Reads a string and appends its content to `decoded`, unless that is null.
    void read_string(std::string* decoded);

    // Reads any value except arrays and inline tables, and returns its kind.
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

// Returns the keys as a header contains them: with dots between them, and quoted where needed.
std::string written_keys(const std::vector<std::string_view>& keys);

}  // namespace korvel::toml
