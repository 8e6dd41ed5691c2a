/*
 * Turns a JSON text into a Value tree with Boost.JSON's event parser, whose definitions `src.hpp`
 * compiles into this translation unit. `parse` hands over the whole text, and the parser calls the
 * `on_` methods of Builder as it recognizes pieces. Builder keeps a stack of open containers and
 * puts each finished value into the innermost one, or into `result` when none is open. Errors
 * leave as a ParseError with a position, which `try_parse` turns into an empty optional.
 */
#include <boost/json/basic_parser_impl.hpp>
#include <boost/json/src.hpp>
#include <cmath>

#include "base/json/json.h"

namespace korvel::json {

namespace {

using boost::json::error_code;
using boost::json::string_view;

// Builds a value from what Boost.JSON's parser reports. Reads floating-point numbers from their
// text again, because the parser's own results are not exact.
class Builder {
 public:
    // Converted to std::size_t, -1 is the largest value, so sizes are in effect unlimited. Nesting
    // is limited separately, by `max_depth` in `parse`.
    static constexpr std::size_t max_object_size = -1;
    static constexpr std::size_t max_array_size = -1;
    static constexpr std::size_t max_key_size = -1;
    static constexpr std::size_t max_string_size = -1;

    bool on_document_begin(error_code&) { return true; }
    bool on_document_end(error_code&) { return true; }

    bool on_object_begin(error_code&) { return open(Object()); }
    bool on_object_end(std::size_t, error_code&) { return close(); }
    bool on_array_begin(error_code&) { return open(Array()); }
    bool on_array_end(std::size_t, error_code&) { return close(); }

    // The parser may deliver a key, string or number in several parts, and the last part comes
    // with the closing call. All of them share `text_`, so each closing call must leave it empty
    // for the next.
    bool on_key_part(string_view part, std::size_t, error_code&) { return gather(part); }
    bool on_key(string_view part, std::size_t, error_code&) {
        gather(part);
        // The key waits in its level while its value is read, because a string value or a nested
        // object needs `text_` again.
        levels_.back().key = std::exchange(text_, {});
        return true;
    }
    bool on_string_part(string_view part, std::size_t, error_code&) { return gather(part); }
    bool on_string(string_view part, std::size_t, error_code&) {
        gather(part);
        return add(std::exchange(text_, {}));
    }

    bool on_number_part(string_view part, error_code&) { return gather(part); }
    // The text is gathered only for its sign, which the integer 0 can't carry.
    bool on_int64(std::int64_t number, string_view part, error_code&) {
        gather(part);
        // "-0" becomes the floating-point number -0.0, because integers have no negative zero.
        const bool minus_zero = number == 0 && text_.starts_with('-');
        text_.clear();
        return minus_zero ? add(-0.0) : add(number);
    }
    bool on_uint64(std::uint64_t number, string_view part, error_code&) {
        (void)part;
        // Earlier parts of the number may be in `text_` and would otherwise run into the next
        // string or number.
        text_.clear();
        return add(number);
    }
    bool on_double(double rough, string_view part, error_code& error) {
        gather(part);
        double number = 0;
        const auto read = std::from_chars(text_.data(), text_.data() + text_.size(), number);
        const bool negative = text_.starts_with('-');
        text_.clear();
        // `from_chars` reports the same error for numbers too large and too small, so the rough
        // value decides. With 1e-400 it is near 0 and the result is 0.0, or -0.0 after a minus
        // sign; a rough value beyond 1 means overflow and stops the parser.
        if (read.ec == std::errc::result_out_of_range) {
            if (std::abs(rough) > 1) {
                error = boost::json::error::exponent_overflow;
                return false;
            }
            number = negative ? -0.0 : 0.0;
        }
        return add(number);
    }

    bool on_bool(bool value, error_code&) { return add(value); }
    bool on_null(error_code&) { return add(nullptr); }
    bool on_comment_part(string_view, error_code&) { return true; }
    bool on_comment(string_view, error_code&) { return true; }

    Value result;

 private:
    // An array or object that is still being filled. `key` belongs to the member whose value comes
    // next, and stays empty in arrays.
    struct Level {
        Value container;
        std::string key;
    };

    bool gather(string_view part) {
        text_.append(part.data(), part.size());
        return true;
    }
    bool open(Value container) {
        levels_.push_back({std::move(container), {}});
        return true;
    }
    bool close() {
        // The level has to be gone before `add` runs, so that the finished container goes into its
        // parent and not into itself.
        auto finished = std::move(levels_.back().container);
        levels_.pop_back();
        return add(std::move(finished));
    }
    bool add(Value value) {
        if (levels_.empty()) {
            result = std::move(value);
            return true;
        }
        auto& level = levels_.back();
        if (auto* array = level.container.array()) {
            array->push_back(std::move(value));
        } else {
            // `open` receives nothing but arrays and objects, so this is an object. Repeated keys
            // are kept here; readers decide later which one counts.
            level.container.object()->add(std::move(level.key), std::move(value));
        }
        return true;
    }

    std::vector<Level> levels_;
    std::string text_;
};

}  // namespace

Value parse(std::string_view text) {
    boost::json::parse_options options;
    options.max_depth = most_levels;
    boost::json::basic_parser<Builder> parser(options);
    error_code error;
    // `false` says that no more text follows, so an unfinished text such as `[` is an error.
    auto read = parser.write_some(false, text.data(), text.size(), error);
    if (!error) {
        // If only white space is left, the search returns npos, which `min` turns into the end of
        // the text. For `{} x` it finds index 3, which is reported as column 4.
        read = std::min(text.find_first_not_of(" \t\r\n", read), text.size());
        if (read < text.size()) error = boost::json::error::extra_data;
    }
    if (error) {
        const auto before = text.substr(0, read);
        const auto line = std::ranges::count(before, '\n') + 1;
        // On the first line `rfind` returns npos, and adding 1 wraps it to 0, the start of the
        // text. Columns count bytes, starting from 1.
        const auto column = read - (before.rfind('\n') + 1) + 1;
        throw ParseError(fmt::format("{} at line {} column {}", error.message(), line, column));
    }
    return std::move(parser.handler().result);
}

std::optional<Value> try_parse(std::string_view text) {
    try {
        return parse(text);
    } catch (const ParseError&) {
        return std::nullopt;
    }
}

}  // namespace korvel::json
