#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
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
    struct Node;

 public:
    // Nothing when the text is no JSON.
    static std::optional<Outline> of(std::string_view text);

    // One value of the text, or none. To be used while the outline stays where it is.
    class Place {
     public:
        explicit operator bool() const { return node_; }
        bool is_array() const { return node_ && node_->kind == Kind::array; }

        // The member of an object, of repeated ones the last; none when this is no object.
        Place operator[](std::string_view key) const;
        // All of them; of repeated ones the last.
        std::map<std::string, Place> members() const;
        std::vector<Place> items() const;

        // Nothing when this is no string.
        std::optional<std::string> string() const;
        // The same without a copy. Where the text holds escapes, the string is decoded into `room`.
        std::optional<std::string_view> string_in(std::string& room) const;
        std::optional<Value> value() const;
        // The value as it stands there; empty when there is none.
        std::string_view text() const;

     private:
        friend class Outline;
        Place(const Outline& outline, const Node* node) : outline_(&outline), node_(node) {}

        const Outline* outline_;
        const Node* node_;
    };
    Place root() const { return {*this, nodes_.data()}; }

    // What these keys lead to.
    std::optional<std::string> string(std::initializer_list<std::string_view> keys) const;
    std::optional<Value> value(std::initializer_list<std::string_view> keys) const;

    // Another JSON text for a value. Where there is none, nothing changes. An item of an array
    // leaves it when the text is empty.
    struct Change {
        Place place;
        std::string text;
    };
    // The text as `write` gives it with sorted keys, compact, and of repeated members only the
    // last.
    std::string write_sorted(const std::vector<Change>& changes = {}) const;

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
    bool is_string(const Node& node, std::string_view string) const;
    Place find(std::initializer_list<std::string_view> keys) const;

    std::string_view text_;
    std::vector<Node> nodes_;
};

}  // namespace korvel::json
