/*
 * Holds the parts of decoding that don't depend on the target type, so that the templates in the
 * header stay small. `RecordReader::read` gets a list of fields with a callback for each, and
 * matches it with an object by key or with an array by position. The other functions check
 * integers and enumeration names. A value that doesn't fit ends in a DecodeError, and the tests
 * compare these messages word for word.
 */
#include "base/json/records.h"

namespace korvel::json::detail {

namespace {

std::string describe(const Value& value) {
    struct Describe {
        std::string operator()(std::monostate) { return "null"; }
        std::string operator()(bool boolean) { return fmt::format("boolean `{}`", boolean); }
        std::string operator()(std::uint64_t number) { return fmt::format("integer `{}`", number); }
        std::string operator()(std::int64_t number) { return fmt::format("integer `{}`", number); }
        std::string operator()(double number) {
            // `write` keeps the fraction of a whole number, so 2.0 appears as `2.0` and can't be
            // mistaken for an integer.
            return fmt::format("floating point `{}`", write(Value(number)));
        }
        // Don't quote the string, which may be a secret.
        std::string operator()(const std::string&) { return "string"; }
        std::string operator()(const Array&) { return "sequence"; }
        std::string operator()(const Object&) { return "map"; }
    };
    return std::visit(Describe(), value.data());
}

void check_integer(const Value& value, std::string_view type) {
    // Separates a wrong type from a wrong value: -1 passes here even for u32 and is refused later
    // for its range, while 2.0 or a string fails at once.
    if (!value.unsigned_integer() && !value.integer()) wrong_type(value, type);
}

std::string name_list(std::span<const std::string_view> names) {
    if (names.size() == 1) return fmt::format("`{}`", names[0]);
    if (names.size() == 2) return fmt::format("`{}` or `{}`", names[0], names[1]);
    // The outer backticks belong to the first and last name: a, b and c give "one of `a`, `b`,
    // `c`".
    return fmt::format("one of `{}`", fmt::join(names, "`, `"));
}

void read_by_keys(const Object& object, std::span<const RecordReader::FieldInfo> fields,
                  Repeated repeated, bool refuse_unknown) {
    std::vector<bool> given(fields.size());
    // Sorting brings equal keys together, with the last one given at the end of its run. It also
    // sets the order of errors: in `{"threadId":5,"afterSeq":"secret"}` the complaint is about
    // `afterSeq`, which sorts first.
    const auto members = object.sorted();
    for (std::size_t i = 0; i < members.size(); ++i) {
        const auto& [key, value] = *members[i];
        const bool again = i + 1 < members.size() && members[i + 1]->key == key;
        const auto field = std::ranges::find(fields, key, &RecordReader::FieldInfo::key);
        if (field == fields.end()) {
            if (refuse_unknown) throw DecodeError(fmt::format("unknown field `{}`", key));
            // Unknown keys are skipped before the check for repetition, so they may be repeated
            // even when repeated fields are refused.
            continue;
        }
        if (again && repeated == Repeated::refused) {
            throw DecodeError(fmt::format("duplicate field `{}`", key));
        }
        // Earlier copies are not decoded at all, so a value of the wrong type does no harm there
        // if the last copy fits.
        if (again) continue;
        field->read(value);
        // A null counts as given too. Whether it is acceptable is up to the type of the member.
        given[field - fields.begin()] = true;
    }
    for (std::size_t i = 0; i < fields.size(); ++i) {
        if (!given[i] && fields[i].presence == Presence::required) {
            throw DecodeError(fmt::format("missing field `{}`", fields[i].key));
        }
    }
}

// Stricter than reading by keys: only defaulted fields may be absent from the array, so optional
// ones need an explicit null. `["t"]` fails for PageInput at index 1, because `epoch` is optional
// but not defaulted.
void read_by_position(const Array& array, std::string_view record,
                      std::span<const RecordReader::FieldInfo> fields) {
    for (std::size_t i = 0; i < fields.size(); ++i) {
        if (i < array.size()) {
            fields[i].read(array[i]);
        } else if (fields[i].presence != Presence::defaulted) {
            throw DecodeError(fmt::format("invalid length {}, expected struct {} with {} elements",
                                          i, record, fields.size()));
        }
    }
    // Surplus items are noticed after the fields have been read, so an item of the wrong type is
    // reported first.
    if (array.size() > fields.size()) {
        throw DecodeError(
            fmt::format("invalid length {}, expected fewer elements in array", array.size()));
    }
}

}  // namespace

void wrong_type(const Value& found, std::string_view wanted) {
    throw DecodeError(fmt::format("invalid type: {}, expected {}", describe(found), wanted));
}

namespace {

// For a value of an acceptable type that is out of range or has the wrong shape. It must throw in
// all cases, because the integer functions dereference their optional right after calling it.
void wrong_value(const Value& found, std::string_view wanted) {
    throw DecodeError(fmt::format("invalid value: {}, expected {}", describe(found), wanted));
}

}  // namespace

std::uint64_t decode_unsigned(const Value& value, std::uint64_t most, std::string_view type) {
    check_integer(value, type);
    const auto number = value.unsigned_integer();
    // A negative number has no unsigned form and fails the first test; 4294967296 as u32 fails the
    // second, since `most` is 4294967295. What passes fits the type that `decode` casts to.
    if (!number || *number > most) wrong_value(value, type);
    return *number;
}

std::int64_t decode_signed(const Value& value, std::int64_t least, std::int64_t most,
                           std::string_view type) {
    check_integer(value, type);
    const auto number = value.integer();
    if (!number || *number < least || *number > most) wrong_value(value, type);
    return *number;
}

// Returns an index into `names`, which `decode` uses on the array from `json_names`, so both must
// have the same order.
std::size_t decode_name(const Value& value, std::span<const std::string_view> names) {
    const auto index_of = [&](std::string_view name) -> std::size_t {
        const auto found = std::ranges::find(names, name);
        if (found == names.end()) {
            throw DecodeError(
                fmt::format("unknown variant `{}`, expected {}", name, name_list(names)));
        }
        return found - names.begin();
    };
    if (const auto* name = value.string()) return index_of(*name);
    if (const auto* object = value.object()) {
        // The size has to be checked first, because `begin()` of an empty object must not be
        // dereferenced.
        if (object->size() != 1) wrong_value(value, "map with a single key");
        const auto index = index_of(object->begin()->key);
        if (!object->begin()->value.is_null()) wrong_type(object->begin()->value, "unit variant");
        return index;
    }
    wrong_type(value, "string or map");
}

void RecordReader::read(const Value& value, std::string_view record,
                        std::span<const FieldInfo> fields, Repeated repeated, bool refuse_unknown) {
    if (const auto* object = value.object()) {
        read_by_keys(*object, fields, repeated, refuse_unknown);
    } else if (const auto* array = value.array()) {
        read_by_position(*array, record, fields);
    } else {
        wrong_type(value, fmt::format("struct {}", record));
    }
}

}  // namespace korvel::json::detail
