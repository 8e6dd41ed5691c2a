#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/failure.h"

namespace korvel::json {

class Value;
struct Member;

using Array = std::vector<Value>;

// A JSON object with its members in their original order. If a text contains a key more than once,
// all its members are kept, and `find` returns the last one.
class Object {
 public:
    Object();
    Object(std::initializer_list<Member> members);
    Object(const Object&);
    Object(Object&&) noexcept;
    Object& operator=(const Object&);
    Object& operator=(Object&&) noexcept;
    ~Object();

    const Value* find(std::string_view key) const;
    Value* find(std::string_view key);

    // Sets the value of a key. A new key is added at the end.
    Value& set(std::string_view key, Value value);
    bool erase(std::string_view key);
    // Appends a member without checking whether the key already exists.
    void add(std::string key, Value value);
    // Allocates memory for `count` members.
    void reserve(std::size_t count);

    // Returns pointers to the members, sorted by the bytes of their keys. Members with the same key
    // stay in their order.
    std::vector<const Member*> sorted() const;

    std::vector<Member>::const_iterator begin() const;
    std::vector<Member>::const_iterator end() const;
    std::vector<Member>::iterator begin();
    std::vector<Member>::iterator end();
    bool empty() const;
    std::size_t size() const;

    // Compares keys and values. The order of the keys doesn't matter.
    bool operator==(const Object& other) const;

 private:
    std::vector<Member> members_;
};

// Any JSON value. Non-negative integers, negative integers and floating-point numbers are three
// kinds: 1 and 1.0 differ, and integers keep all their digits.
class Value {
 public:
    Value() = default;
    // Copying is defined in json.cpp: compiling it in every file would make the build a fifth
    // slower.
    Value(const Value&);
    Value(Value&&) noexcept = default;
    Value& operator=(const Value&);
    Value& operator=(Value&&) noexcept = default;
    ~Value() = default;
    Value(std::nullptr_t) {}
    Value(std::same_as<bool> auto boolean) : data_(boolean) {}
    template <std::integral T>
        requires(!std::same_as<T, bool>)
    Value(T number) {
        if (std::signed_integral<T> && number < 0) {
            data_ = static_cast<std::int64_t>(number);
        } else {
            data_ = static_cast<std::uint64_t>(number);
        }
    }
    Value(double number) : data_(number) {}
    Value(std::string text) : data_(std::move(text)) {}
    Value(std::string_view text) : data_(std::string(text)) {}
    Value(const char* text) : data_(std::string(text)) {}
    Value(Array array) : data_(std::move(array)) {}
    Value(Object object) : data_(std::move(object)) {}

    bool is_null() const { return std::holds_alternative<std::monostate>(data_); }

    // Returns the string, or an empty one if the value is of another kind.
    const std::string& text() const;

    // These return null or nothing if the value is of another kind.
    const std::string* string() const { return std::get_if<std::string>(&data_); }
    const Array* array() const { return std::get_if<Array>(&data_); }
    const Object* object() const { return std::get_if<Object>(&data_); }
    std::string* string() { return std::get_if<std::string>(&data_); }
    Array* array() { return std::get_if<Array>(&data_); }
    Object* object() { return std::get_if<Object>(&data_); }
    std::optional<bool> boolean() const;
    // These two return every integer that fits, but never a floating-point number, not even 2.0.
    std::optional<std::uint64_t> unsigned_integer() const;
    std::optional<std::int64_t> integer() const;
    // Returns any number. An integer may be rounded to the nearest double.
    std::optional<double> number() const;

    // Returns the member with this key, or a null value if there is none or this isn't an object.
    // So it can be chained to read unknown data: `response["error"]["message"].string()`.
    const Value& operator[](std::string_view key) const;

    const auto& data() const { return data_; }

    bool operator==(const Value&) const;

 private:
    std::variant<std::monostate, bool, std::uint64_t, std::int64_t, double, std::string, Array,
                 Object>
        data_;
};

struct Member {
    std::string key;
    Value value;
};

// Defined here, because these functions need the complete type Member.
inline Object::Object() = default;
inline Object::Object(Object&&) noexcept = default;
inline Object& Object::operator=(Object&&) noexcept = default;
inline Object::~Object() = default;
inline std::vector<Member>::const_iterator Object::begin() const {
    return members_.begin();
}
inline std::vector<Member>::const_iterator Object::end() const {
    return members_.end();
}
inline std::vector<Member>::iterator Object::begin() {
    return members_.begin();
}
inline std::vector<Member>::iterator Object::end() {
    return members_.end();
}
inline bool Object::empty() const {
    return members_.empty();
}
inline std::size_t Object::size() const {
    return members_.size();
}

// Thrown if a text isn't JSON. The message says where and why, but never quotes the text, which may
// contain a secret.
class ParseError : public Failure {
 public:
    using Failure::Failure;
};

// Deeper nesting is refused as invalid.
inline constexpr std::size_t most_levels = 128;

Value parse(std::string_view text);
// Returns nothing if the text isn't JSON.
std::optional<Value> try_parse(std::string_view text);

enum class Keys { as_given, sorted };  // `sorted`: in byte order, at every level.
enum class Layout { compact, indented };

// Never throws: bytes that aren't UTF-8 are written as they are.
std::string write(const Value& value, Keys keys = Keys::as_given, Layout layout = Layout::compact);

// Returns the strings in a list, and skips everything else in it.
std::vector<std::string> strings_in(const Value& list);

// Returns the text as a JSON string, including the quotes.
std::string quoted(std::string_view text);
// Appends `string` to `text` as a JSON string.
void append_quoted(std::string& text, std::string_view string);

}  // namespace korvel::json
