#pragma once

#include <array>
#include <concepts>
#include <map>
#include <tuple>

#include "base/json/json.h"

// Converts records and enumerations to JSON and back. A record lists its fields once, in the order
// in which they are written:
//
//     struct Service {
//         std::string id;
//         std::optional<std::string> website_url;
//         std::int64_t position = 0;
//
//         static constexpr auto fields = std::tuple{
//             json::required("id", &Service::id),
//             json::optional("websiteUrl", &Service::website_url),
//             json::defaulted("position", &Service::position),
//         };
//     };
//
//     enum class Mode { direct, system };
//     constexpr auto json_names(Mode) {
//         return std::array{json::named("direct", Mode::direct),
//                           json::named("system", Mode::system)};
//     }
//
// Members can be numbers, texts, bools, std::optional, std::vector, std::map with text keys,
// json::Value and other records. A type that has `static T from_json(const json::Value&)` and
// `json::Value to_json() const` converts itself.
namespace korvel::json {

enum class Presence {
    required,   // Must be given.
    optional,   // May be absent or null; written as null.
    left_out,   // May be absent or null; not written if empty.
    defaulted,  // May be absent; the member then keeps its default value.
};

template <class Record, class T>
struct Field {
    std::string_view key;
    T Record::* member;
    Presence presence;
};

template <class Record, class T>
constexpr Field<Record, T> required(std::string_view key, T Record::* member) {
    return {key, member, Presence::required};
}
template <class Record, class T>
constexpr Field<Record, std::optional<T>> optional(std::string_view key,
                                                   std::optional<T> Record::* member) {
    return {key, member, Presence::optional};
}
template <class Record, class T>
constexpr Field<Record, std::optional<T>> left_out(std::string_view key,
                                                   std::optional<T> Record::* member) {
    return {key, member, Presence::left_out};
}
// A list may be absent, but not null.
template <class Record, class T>
constexpr Field<Record, std::vector<T>> left_out(std::string_view key,
                                                 std::vector<T> Record::* member) {
    return {key, member, Presence::left_out};
}
template <class Record, class T>
constexpr Field<Record, T> defaulted(std::string_view key, T Record::* member) {
    return {key, member, Presence::defaulted};
}

template <class E>
struct Named {
    std::string_view name;
    E value;
};
template <class E>
constexpr Named<E> named(std::string_view name, E value) {
    return {name, value};
}

// Thrown if a value doesn't fit the type that it is converted to. The message says what is wrong,
// and names a missing field.
class DecodeError : public Failure {
 public:
    using Failure::Failure;
};

// What happens if an object contains a key twice.
enum class Repeated { last_counts, refused };

template <class T>
concept IsRecord = requires { T::fields; };
template <class T>
concept IsNamed = std::is_enum_v<T> && requires(T value) { json_names(value); };
template <class T>
concept ReadsItself = requires(const Value& value) {
    { T::from_json(value) } -> std::same_as<T>;
};

namespace detail {

template <class T>
inline constexpr bool is_optional = false;
template <class T>
inline constexpr bool is_optional<std::optional<T>> = true;
template <class T>
inline constexpr bool is_vector = false;
template <class T>
inline constexpr bool is_vector<std::vector<T>> = true;
template <class T>
inline constexpr bool is_map = false;
template <class T, class... Rest>
inline constexpr bool is_map<std::map<std::string, T, Rest...>> = true;

template <class T>
constexpr bool is_left_out(Presence presence, const T& member) {
    if constexpr (is_optional<T>) return presence == Presence::left_out && !member;
    if constexpr (is_vector<T>) return presence == Presence::left_out && member.empty();
    return false;
}

// Returns the name of a type without its namespaces. This name appears in error messages, and in
// the TypeScript types that are generated for the user interface.
template <class T>
constexpr std::string_view type_name() {
    std::string_view name = __PRETTY_FUNCTION__;
    name = name.substr(name.find("T = ") + 4);
    name = name.substr(0, name.find(']'));
    const auto last = name.rfind(':');
    return last == std::string_view::npos ? name : name.substr(last + 1);
}

[[noreturn]] void wrong_type(const Value& found, std::string_view wanted);
std::uint64_t decode_unsigned(const Value& value, std::uint64_t most, std::string_view type);
std::int64_t decode_signed(const Value& value, std::int64_t least, std::int64_t most,
                           std::string_view type);
std::size_t decode_name(const Value& value, std::span<const std::string_view> names);

template <class T>
constexpr std::string_view integer_name() {
    constexpr std::array signed_names = {"i8", "i16", "i32", "i64"};
    constexpr std::array unsigned_names = {"u8", "u16", "u32", "u64"};
    constexpr auto width = std::bit_width(sizeof(T)) - 1;
    return std::signed_integral<T> ? signed_names[width] : unsigned_names[width];
}

// Sets the members of a record: from an object by their keys, from an array by their positions.
class RecordReader {
 public:
    struct FieldInfo {
        std::string_view key;
        Presence presence;
        std::function<void(const Value&)> read;
    };
    static void read(const Value& value, std::string_view record, std::span<const FieldInfo> fields,
                     Repeated repeated, bool refuse_unknown);
};

}  // namespace detail

template <class T>
T decode(const Value& value, Repeated repeated = Repeated::refused) {
    if constexpr (std::same_as<T, Value>) {
        return value;
    } else if constexpr (ReadsItself<T>) {
        return T::from_json(value);
    } else if constexpr (IsRecord<T>) {
        T record{};
        const auto fields = std::apply(
            [&](const auto&... field) {
                return std::array{detail::RecordReader::FieldInfo{
                    field.key, field.presence, [&record, &field, repeated](const Value& member) {
                        record.*field.member =
                            decode<std::remove_cvref_t<decltype(record.*field.member)>>(member,
                                                                                        repeated);
                    }}...};
            },
            T::fields);
        detail::RecordReader::read(
            value, detail::type_name<T>(), fields, repeated, requires { T::refuses_unknown_keys; });
        return record;
    } else if constexpr (IsNamed<T>) {
        constexpr auto all = json_names(T{});
        std::array<std::string_view, all.size()> names;
        for (std::size_t i = 0; i < all.size(); ++i) names[i] = all[i].name;
        return all[detail::decode_name(value, names)].value;
    } else if constexpr (detail::is_optional<T>) {
        if (value.is_null()) return std::nullopt;
        return decode<typename T::value_type>(value, repeated);
    } else if constexpr (detail::is_vector<T>) {
        if (!value.array()) detail::wrong_type(value, "a sequence");
        T list;
        list.reserve(value.array()->size());
        for (const auto& item : *value.array()) {
            list.push_back(decode<typename T::value_type>(item, repeated));
        }
        return list;
    } else if constexpr (detail::is_map<T>) {
        if (!value.object()) detail::wrong_type(value, "a map");
        T map;
        for (const auto* member : value.object()->sorted()) {
            map.insert_or_assign(member->key,
                                 decode<typename T::mapped_type>(member->value, repeated));
        }
        return map;
    } else if constexpr (std::same_as<T, bool>) {
        if (!value.boolean()) detail::wrong_type(value, "a boolean");
        return *value.boolean();
    } else if constexpr (std::unsigned_integral<T>) {
        return static_cast<T>(detail::decode_unsigned(value, std::numeric_limits<T>::max(),
                                                      detail::integer_name<T>()));
    } else if constexpr (std::signed_integral<T>) {
        return static_cast<T>(detail::decode_signed(value, std::numeric_limits<T>::min(),
                                                    std::numeric_limits<T>::max(),
                                                    detail::integer_name<T>()));
    } else if constexpr (std::same_as<T, double>) {
        if (!value.number()) detail::wrong_type(value, "f64");
        return *value.number();
    } else {
        static_assert(std::same_as<T, std::string>, "this type has no JSON form");
        if (!value.string()) detail::wrong_type(value, "a string");
        return *value.string();
    }
}

template <class T>
Value encode(const T& data) {
    if constexpr (std::same_as<T, Value>) {
        return data;
    } else if constexpr (requires { data.to_json(); }) {
        return data.to_json();
    } else if constexpr (IsRecord<T>) {
        Object object;
        object.reserve(std::tuple_size_v<std::remove_cvref_t<decltype(T::fields)>>);
        const auto add = [&](const auto& field) {
            const auto& member = data.*field.member;
            if (detail::is_left_out(field.presence, member)) return;
            object.add(std::string(field.key), encode(member));
        };
        std::apply([&](const auto&... field) { (add(field), ...); }, T::fields);
        return object;
    } else if constexpr (IsNamed<T>) {
        for (const auto& [name, value] : json_names(data)) {
            if (value == data) return name;
        }
        return nullptr;
    } else if constexpr (detail::is_optional<T>) {
        return data ? encode(*data) : Value();
    } else if constexpr (detail::is_vector<T>) {
        Array array;
        array.reserve(data.size());
        for (const auto& item : data) array.push_back(encode(item));
        return array;
    } else if constexpr (detail::is_map<T>) {
        Object object;
        for (const auto& [key, item] : data) object.add(key, encode(item));
        return object;
    } else {
        return Value(data);
    }
}

namespace detail {

// Appends the same text as `write(encode(data))`, but faster, because it creates no Value. The keys
// of a record must be plain words, because they are written without escapes.
template <class T>
void append(std::string& text, const T& data) {
    // `mark` is 0 before the first item, and then a comma.
    char mark = 0;
    const auto next = [&](char open) { text += std::exchange(mark, ',') ? ',' : open; };
    const auto end = [&](char open, char close) {
        if (!mark) text += open;
        text += close;
    };

    if constexpr (requires { data.to_json(); }) {
        text += write(data.to_json());
    } else if constexpr (IsRecord<T>) {
        static const auto keys = std::apply(
            [](const auto&... field) { return std::array{fmt::format("\"{}\":", field.key)...}; },
            T::fields);
        auto key = keys.begin();
        const auto append_field = [&](const auto& field) {
            const auto& member = data.*field.member;
            const auto& key_text = *key++;
            if (is_left_out(field.presence, member)) return;
            next('{');
            text += key_text;
            append(text, member);
        };
        std::apply([&](const auto&... field) { (append_field(field), ...); }, T::fields);
        end('{', '}');
    } else if constexpr (is_optional<T>) {
        data ? append(text, *data) : void(text += "null");
    } else if constexpr (is_vector<T>) {
        for (const auto& item : data) {
            next('[');
            append<typename T::value_type>(text, item);
        }
        end('[', ']');
    } else if constexpr (is_map<T>) {
        for (const auto& [key, item] : data) {
            next('{');
            append_quoted(text, key);
            text += ':';
            append(text, item);
        }
        end('{', '}');
    } else if constexpr (std::convertible_to<const T&, std::string_view>) {
        append_quoted(text, data);
    } else if constexpr (std::integral<T> && !std::same_as<T, bool>) {
        std::array<char, 24> digits;
        text.append(digits.data(), std::to_chars(digits.begin(), digits.end(), +data).ptr);
    } else {
        text += write(encode(data));
    }
}

}  // namespace detail

// `read` converts a JSON text to a record, `to_text` a record to a JSON text. `read` throws a
// Failure if the text doesn't fit the record. Unknown keys are ignored, unless the record has a
// member `refuses_unknown_keys`.
template <class T>
T read(std::string_view text, Repeated repeated = Repeated::refused) {
    return decode<T>(parse(text), repeated);
}
template <class T>
std::string to_text(const T& data, Keys keys, Layout layout = Layout::compact) {
    return write(encode(data), keys, layout);
}
template <class T>
std::string to_text(const T& data) {
    std::string text;
    if constexpr (IsRecord<T>) text.reserve(32 * std::tuple_size_v<decltype(T::fields)>);
    detail::append(text, data);
    return text;
}

}  // namespace korvel::json
