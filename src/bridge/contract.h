#pragma once

#include "base/json/records.h"

namespace desktop_lib {

// Collects the types that commands and events exchange with the page, as TypeScript.
class Contract {
 public:
    // Returns the TypeScript form of a type. Records and enumerations are declared once, under
    // their own name. A type can also define its form itself with `contract_type`, or use the form
    // of another type with `PageType`.
    template <class T>
    std::string type() {
        using namespace json;
        if constexpr (std::is_void_v<T>) {
            return "null";
        } else if constexpr (requires { T::contract_type; }) {
            return std::string(T::contract_type);
        } else if constexpr (requires { typename T::PageType; }) {
            return type<typename T::PageType>();
        } else if constexpr (IsRecord<T>) {
            const auto name = name_of<T>();
            if (!begin_declaration(name, &tag<T>)) return name;
            std::string members;
            std::apply([&](const auto&... field) { ((members += member<T>(field)), ...); },
                       T::fields);
            declare(name, "interface " + name + " {\n" + members + "}");
            return name;
        } else if constexpr (IsNamed<T>) {
            const auto name = name_of<T>();
            std::string names;
            for (const auto& entry : json_names(T{})) {
                names += (names.empty() ? "" : " | ") + quoted(entry.name);
            }
            if (begin_declaration(name, &tag<T>))
                declare(name, "type " + name + " = " + names + ";");
            return name;
        } else if constexpr (json::detail::is_optional<T>) {
            return type<typename T::value_type>() + " | null";
        } else if constexpr (json::detail::is_vector<T>) {
            const auto item = type<typename T::value_type>();
            return item.contains(' ') ? "(" + item + ")[]" : item + "[]";
        } else if constexpr (json::detail::is_map<T>) {
            return "Record<string, " + type<typename T::mapped_type>() + ">";
        } else if constexpr (std::same_as<T, Value>) {
            return "unknown";
        } else if constexpr (std::same_as<T, bool>) {
            return "boolean";
        } else if constexpr (std::is_arithmetic_v<T>) {
            return "number";
        } else {
            return "string";
        }
    }

    // Returns all declarations, sorted by name.
    std::string declarations() const;

 private:
    template <class T>
    static std::string name_of() {
        if constexpr (requires { T::contract_name; }) {
            return std::string(T::contract_name);
        } else {
            return std::string(json::detail::type_name<T>());
        }
    }

    template <class Record, class Field>
    std::string member(const Field& field) {
        using T = std::remove_cvref_t<decltype(std::declval<Record>().*field.member)>;
        const bool may_miss = field.presence == json::Presence::left_out;
        return fmt::format("  {}{}: {};\n", field.key, may_miss ? "?" : "", type<T>());
    }

    // The address of `tag<T>` identifies the type T.
    template <class T>
    static constexpr char tag = 0;

    // Returns false if the type has already been declared, or is being declared. Throws if two
    // types have the same name: one of them needs a `static constexpr std::string_view
    // contract_name`.
    bool begin_declaration(const std::string& name, const void* type);
    void declare(const std::string& name, std::string text);

    struct Declaration {
        const void* type;
        std::string text;
    };
    std::map<std::string, Declaration> declarations_;
};

}  // namespace desktop_lib
