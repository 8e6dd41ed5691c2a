#include "base/json/json.h"

#include <cmath>
#include <limits>

namespace korvel::json {

Value::Value(const Value&) = default;
Value& Value::operator=(const Value&) = default;
bool Value::operator==(const Value&) const = default;
Object::Object(const Object&) = default;
Object& Object::operator=(const Object&) = default;

Object::Object(std::initializer_list<Member> members) : members_(members) {}

// Searches from the back, so the last member with a repeated key wins: in {"a":1,"a":2} the key a
// gives 2.
const Value* Object::find(std::string_view key) const {
    for (auto member = members_.rbegin(); member != members_.rend(); ++member) {
        if (member->key == key) return &member->value;
    }
    return nullptr;
}

Value* Object::find(std::string_view key) {
    return const_cast<Value*>(std::as_const(*this).find(key));
}

// A present key keeps its place, and if it is repeated, only its last member changes. The returned
// reference holds until members are added or removed.
Value& Object::set(std::string_view key, Value value) {
    if (auto* present = find(key)) return *present = std::move(value);
    return members_.emplace_back(std::string(key), std::move(value)).value;
}

// Removes every member with this key. If an earlier one stayed, `find` would bring its old value
// back.
bool Object::erase(std::string_view key) {
    return std::erase_if(members_, [&](const Member& member) { return member.key == key; }) > 0;
}

void Object::add(std::string key, Value value) {
    members_.emplace_back(std::move(key), std::move(value));
}

void Object::reserve(std::size_t count) {
    members_.reserve(count);
}

std::vector<const Member*> Object::sorted() const {
    std::vector<const Member*> members;
    members.reserve(members_.size());
    for (const auto& member : members_) members.push_back(&member);
    // Members with the same key are ordered by address, which is their order in `members_`. The
    // writer relies on this to find the last one.
    std::ranges::sort(members, {}, [](const Member* member) {
        return std::pair<std::string_view, const Member*>(member->key, member);
    });
    return members;
}

bool Object::operator==(const Object& other) const {
    const auto last_of_each = [](const Object& object) {
        std::map<std::string_view, const Value*> members;
        // A later member overwrites an earlier one with the same key, and the map sorts by key, so
        // neither repeats nor order count: {"a":1,"b":3,"a":2} equals {"a":2,"b":3}.
        for (const auto& [key, value] : object) members[key] = &value;
        return members;
    };
    return std::ranges::equal(
        last_of_each(*this), last_of_each(other),
        [](const auto& a, const auto& b) { return a.first == b.first && *a.second == *b.second; });
}

std::optional<bool> Value::boolean() const {
    const auto* value = std::get_if<bool>(&data_);
    return value ? std::optional(*value) : std::nullopt;
}

std::optional<std::uint64_t> Value::unsigned_integer() const {
    const auto* value = std::get_if<std::uint64_t>(&data_);
    return value ? std::optional(*value) : std::nullopt;
}

std::optional<std::int64_t> Value::integer() const {
    if (const auto* negative = std::get_if<std::int64_t>(&data_)) return *negative;
    const auto positive = unsigned_integer();
    // Values above 9223372036854775807 don't fit and give nothing, as does a floating-point number
    // such as 1.0.
    if (!positive || *positive > std::numeric_limits<std::int64_t>::max()) return std::nullopt;
    return static_cast<std::int64_t>(*positive);
}

std::optional<double> Value::number() const {
    if (const auto* value = std::get_if<double>(&data_)) return *value;
    if (const auto* value = std::get_if<std::uint64_t>(&data_)) return static_cast<double>(*value);
    if (const auto* value = std::get_if<std::int64_t>(&data_)) return static_cast<double>(*value);
    return std::nullopt;
}

const std::string& Value::text() const {
    static const std::string none;
    return string() ? *string() : none;
}

// A missing key and a value that isn't an object both give the shared `none`, so look-ups can be
// chained without checks between them.
const Value& Value::operator[](std::string_view key) const {
    static const Value none;
    const auto* members = object();
    const auto* found = members ? members->find(key) : nullptr;
    return found ? *found : none;
}

// ---- Writing

namespace {

// Copies runs of plain bytes in one piece; `written` is where the next run starts. For a"b, the
// quote at index 1 first causes a to be copied, then sets `written` to 2, and b is copied after
// the loop.
void write_string(std::string& out, std::string_view text) {
    out += '"';
    std::size_t written = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // Where char is signed, bytes from 0x80 on would be negative without the cast and be
        // escaped like control characters, which would break UTF-8 text.
        const auto c = static_cast<unsigned char>(text[i]);
        if (c >= 0x20 && c != '"' && c != '\\') continue;
        out.append(text, written, i - written);
        written = i + 1;
        switch (c) {
            case '"':
                out += "\\\"";
                break;
            case '\\':
                out += "\\\\";
                break;
            case '\b':
                out += "\\b";
                break;
            case '\f':
                out += "\\f";
                break;
            case '\n':
                out += "\\n";
                break;
            case '\r':
                out += "\\r";
                break;
            case '\t':
                out += "\\t";
                break;
            default:
                fmt::format_to(std::back_inserter(out), "\\u{:04x}", c);
        }
    }
    out.append(text, written);
    out += '"';
}

// Writes as few digits as are needed to read the same number again. Uses an exponent below 1e-5 and
// from 1e16 on. Whole values get ".0", so that they are read as floating-point numbers again.
void write_double(std::string& out, double number) {
    if (!std::isfinite(number)) {
        out += "null";
        return;
    }
    char buffer[32];
    const auto end =
        std::to_chars(buffer, buffer + sizeof buffer, number, std::chars_format::scientific);
    std::string_view text(buffer, end.ptr);
    if (text.starts_with('-')) {
        out += '-';
        text.remove_prefix(1);
    }
    // 125 arrives as 1.25e+02 and becomes the digits 125 and the exponent 2.
    const auto e = text.find('e');
    std::string digits(1, text[0]);
    if (e > 1) digits += text.substr(2, e - 2);
    int exponent = 0;
    // `std::from_chars` accepts a minus sign but no plus sign, so a plus is skipped.
    const auto sign = text[e + 1] == '+' ? e + 2 : e + 1;
    std::from_chars(text.data() + sign, text.data() + text.size(), exponent);

    const auto count = static_cast<int>(digits.size());
    if (exponent < -5 || exponent > 15) {
        out += digits[0];
        if (count > 1) out.append(1, '.').append(digits, 1);
        fmt::format_to(std::back_inserter(out), "e{}{}", exponent > 0 ? "+" : "", exponent);
    } else if (exponent < 0) {
        // 0.00125 has the digits 125 and the exponent -3, so two zeros follow the point.
        out.append("0.").append(-exponent - 1, '0').append(digits);
    } else if (count <= exponent + 1) {
        // 1200 has the digits 12 and the exponent 3, so two zeros are added before the ".0".
        out.append(digits).append(exponent + 1 - count, '0').append(".0");
    } else {
        out.append(digits, 0, exponent + 1).append(1, '.').append(digits, exponent + 1);
    }
}

// A visitor with one overload for each kind of value. Nested values are visited with the same
// object, so `level_` counts how many arrays and objects are open.
class Writer {
 public:
    Writer(std::string& out, Keys keys, Layout layout) : out_(out), keys_(keys), layout_(layout) {}

    void operator()(std::monostate) { out_ += "null"; }
    void operator()(bool value) { out_ += value ? "true" : "false"; }
    void operator()(std::uint64_t value) { write_integer(value); }
    void operator()(std::int64_t value) { write_integer(value); }
    void operator()(double value) { write_double(out_, value); }
    void operator()(const std::string& value) { write_string(out_, value); }

    void operator()(const Array& array) {
        write_items('[', ']', array, [&](const Value& item) { std::visit(*this, item.data()); });
    }
    void operator()(const Object& object) {
        if (keys_ == Keys::as_given) {
            write_items('{', '}', object, [&](const Member& member) { write_member(member); });
        } else {
            auto members = object.sorted();
            // If a key is repeated, write only its last member.
            const auto counting = std::unique(members.rbegin(), members.rend(),
                                              [](const Member* later, const Member* member) {
                                                  return later->key == member->key;
                                              });
            // Going backwards, `std::unique` keeps the last member of each key and gathers the
            // kept ones at the back. With a1, a2, b, the kept ones are a2 and b, `counting.base()`
            // points to a2, and a1 is erased.
            members.erase(members.begin(), counting.base());
            write_items('{', '}', members, [&](const Member* member) { write_member(*member); });
        }
    }

 private:
    void write_integer(auto value) {
        char buffer[24];
        out_.append(buffer, std::to_chars(buffer, buffer + sizeof buffer, value).ptr);
    }

    void write_member(const Member& member) {
        write_string(out_, member.key);
        out_ += layout_ == Layout::compact ? ":" : ": ";
        std::visit(*this, member.value.data());
    }

    void write_items(char open, char close, const auto& items, const auto& write_item) {
        out_ += open;
        ++level_;
        bool first = true;
        for (const auto& item : items) {
            if (!first) out_ += ',';
            first = false;
            new_line();
            write_item(item);
        }
        // Lowered before the last line break, so that the closing bracket is indented like the
        // line that opened it. Without items `first` is still true, and the result is just [] or
        // {}.
        --level_;
        if (!first) new_line();
        out_ += close;
    }

    void new_line() {
        if (layout_ == Layout::indented) out_.append(1, '\n').append(2 * level_, ' ');
    }

    std::string& out_;
    Keys keys_;
    Layout layout_;
    std::size_t level_ = 0;
};

}  // namespace

std::string write(const Value& value, Keys keys, Layout layout) {
    std::string out;
    std::visit(Writer(out, keys, layout), value.data());
    return out;
}

std::vector<std::string> strings_in(const Value& list) {
    std::vector<std::string> texts;
    if (!list.array()) return texts;
    for (const auto& item : *list.array()) {
        if (item.string()) texts.push_back(*item.string());
    }
    return texts;
}

std::string quoted(std::string_view text) {
    std::string out;
    write_string(out, text);
    return out;
}

// `string` must not point into `text`, because appending can move the buffer of `text`.
void append_quoted(std::string& text, std::string_view string) {
    write_string(text, string);
}

}  // namespace korvel::json
