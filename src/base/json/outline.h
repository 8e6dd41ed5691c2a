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

// An index of the values in a JSON text. Made for texts of many megabytes of which little is read
// or changed, so it copies nothing. It accepts exactly the texts that `parse` accepts. The text
// must outlive it.
class Outline {
    struct Node;

 public:
    // Returns nothing if the text isn't JSON.
    static std::optional<Outline> of(std::string_view text);

    // A value in the text, or none. Valid until the outline is moved or destroyed.
    class Place {
     public:
        explicit operator bool() const { return node_; }
        bool is_array() const { return node_ && node_->kind == Kind::array; }

        // Returns the member of an object, the last one if the key is repeated. Returns none if
        // there is no such member or this isn't an object.
        Place operator[](std::string_view key) const;
        // Returns the members of an object. If a key is repeated, only its last member.
        std::map<std::string, Place> members() const;
        std::vector<Place> items() const;

        // Returns nothing if this isn't a string.
        std::optional<std::string> string() const;
        // Like `string`, but doesn't copy the text unless it contains escapes. Then it is decoded
        // into `room`.
        std::optional<std::string_view> string_in(std::string& room) const;
        std::optional<Value> value() const;
        // Returns the part of the text that contains the value, or nothing if there is no value.
        std::string_view text() const;

     private:
        friend class Outline;
        Place(const Outline& outline, const Node* node) : outline_(&outline), node_(node) {}

        const Outline* outline_;
        const Node* node_;
    };
    Place root() const { return {*this, nodes_.data()}; }

    // These two return the value that is reached from the root by these keys.
    std::optional<std::string> string(std::initializer_list<std::string_view> keys) const;
    std::optional<Value> value(std::initializer_list<std::string_view> keys) const;

    // Replaces the value at `place` with another JSON text. An empty `text` removes the value,
    // which must then be an item of an array. If there is no value at `place`, nothing changes.
    struct Change {
        Place place;
        std::string text;
    };
    // Returns the whole JSON text after these changes, compact and with sorted keys. If a key is
    // repeated, only its last member is written.
    std::string write_sorted(const std::vector<Change>& changes = {}) const;

 private:
    friend class OutlineReader;
    friend class OutlineWriter;

    enum class Kind : std::uint8_t { object, array, string, other };
    // One value. Nodes are in the order of the text. Each member of an object has two nodes: its
    // key, which is a string, and its value.
    struct Node {
        std::uint32_t start, size;
        std::uint32_t next;  // The index of the first node after this value.
        Kind kind;
        bool as_written;  // The text is exactly what `write` would write.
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
