#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

namespace korvel::json {

// Where the values of a JSON text lie. Made for texts of many megabytes of which little is read or
// changed: it copies nothing, and takes for JSON exactly what `parse` does. The text must outlive
// it.
class Outline {
 public:
    // Nothing when the text is no JSON.
    static std::optional<Outline> of(std::string_view text);

    // What these keys lead to, the whole without any; nothing when there is no such value.
    std::optional<std::string> string(std::initializer_list<std::string_view> keys) const;
    std::optional<Value> value(std::initializer_list<std::string_view> keys) const;

    // The text as `write` gives it with sorted keys, compact, and of repeated members only the
    // last. Where the whole is an object that has a member of this key, it gets the new string as
    // value.
    std::string write_sorted(std::string_view key, std::string_view new_string) const;

 private:
    friend class OutlineReader;
    friend class OutlineWriter;

    enum class Kind : std::uint8_t { object, array, string, other };
    // In the order of the text. Members of an object are a string and a value each.
    struct Node {
        std::uint32_t start, size;
        std::uint32_t next;  // The index of the first node behind this value.
        Kind kind;
        bool as_written;  // Stands in the text as `write` would write it.
    };

    explicit Outline(std::string_view text) : text_(text) {}

    std::string_view text_of(const Node& node) const { return text_.substr(node.start, node.size); }
    std::string string_of(const Node& node) const;
    const Node* member(const Node& object, std::string_view key) const;
    const Node* find(std::initializer_list<std::string_view> keys) const;

    std::string_view text_;
    std::vector<Node> nodes_;
};

}  // namespace korvel::json
