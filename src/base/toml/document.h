#pragma once

#include <concepts>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <list>
#include <memory>
#include <optional>
#include <ranges>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/failure.h"

// Reads and edits TOML files of other programs. Everything that isn't edited is written back byte
// for byte: comments, blank lines, quoting, line ends. An edit changes only its own lines.
//
//     auto document = toml::parse(text);
//     auto& root = document.root();
//
//     if (root["profile"].string() == "work") root.remove("profile");
//     for (auto& provider : root["model_providers"].items())
//         if (provider["wire_api"].string() == "chat") provider.set("wire_api", "responses");
//     root.set("model", "gpt-5");
//
//     auto& providers = root.ensure_parent("model_providers");
//     if (!providers.is_table()) throw Failure("config.toml 中 model_providers 不是表");
//     auto& custom = providers.ensure_table("custom");
//     if (!custom.is_table()) throw Failure("config.toml 中 provider 节点不是表");
//     custom.clear();
//     custom.set("name", "Korvel");
//     custom.set("http_headers", toml::inline_table({{"x-client", "desktop"}}));
//
//     write(document.text());
namespace korvel::toml {

// Thrown if a text isn't TOML. The message gives line, column and reason, but never quotes the
// text, which may contain a user's API key.
class ParseError : public Failure {
 public:
    ParseError(int line, int column, const std::string& reason);

    int line;
    int column;  // In characters, from 1.
};

enum class Kind {
    missing,
    string,
    integer,
    floating,
    boolean,
    date_time,
    array,
    inline_table,
    table,            // Has its own header, or only sub-tables or dotted keys that imply it.
    array_of_tables,  // [[name]]. An array that contains inline tables is an `array`.
};

// The value of a key, a table with its own items, or a missing item.
//
// Items stay at their address until they are removed, so references to them survive other edits.
// Copies are deep. An impossible edit, such as setting a key of a number or of a missing item,
// throws std::logic_error.
class Item {
 public:
    Item() = default;
    Item(std::string_view text);
    Item(const std::string& text) : Item(std::string_view(text)) {}
    Item(const char* text) : Item(std::string_view(text)) {}
    template <std::integral T>
        requires(std::signed_integral<T> || sizeof(T) < sizeof(std::int64_t))
    Item(T value) : Item(std::same_as<T, bool> ? Kind::boolean : Kind::integer, written(value)) {}

    Item(const Item&) = default;
    Item(Item&&) = default;

    Kind kind() const { return kind_; }
    bool exists() const { return kind_ != Kind::missing; }
    bool is_table() const { return kind_ == Kind::table; }
    bool is_table_or_inline() const { return is_table() || kind_ == Kind::inline_table; }

    // Returns the item's key, which is empty for an element of an array.
    const std::string& key() const { return key_; }

    // These return the value if it has exactly this type, else nothing.
    std::optional<std::string> string() const;
    std::optional<std::int64_t> integer() const;
    std::optional<bool> boolean() const;

    // Returns the item with this key in a table or inline table. Returns a missing item if there is
    // no such key, or if it is looked up in anything else, such as a number. So a whole path can be
    // read at once: `root["a"]["b"]`.
    const Item& operator[](std::string_view key) const;
    Item& operator[](std::string_view key);

    // Returns the items of a table, the elements of an array or the tables of an array of tables,
    // in the order of the file.
    auto items() const { return std::ranges::subrange(children_.begin(), children_.end()); }
    auto items() { return std::ranges::subrange(children_.begin(), children_.end()); }
    std::size_t size() const { return children_.size(); }

    // Sets the value of a key in this table. An existing key keeps its place, its spelling and the
    // comment after it. A new one is added after the others.
    void set(std::string_view key, Item value);

    // Removes a key. If it is a table, its sub-tables are removed too, wherever they are in the
    // file. Comment lines outside of what is removed stay. Returns false if there is no such key.
    bool remove(std::string_view key);

    // Removes everything in this table, including comments. The table itself stays.
    void clear();

    // These two return the item with this key, whatever it is: check it with is_table(). If there
    // is none, they add a table. `ensure_table` gives it a header; `ensure_parent` does so only
    // once the table has keys of its own besides sub-tables.
    Item& ensure_table(std::string_view key);
    Item& ensure_parent(std::string_view key);

    // Like `ensure_table`, but adds an array of tables.
    Item& ensure_array_of_tables(std::string_view key);

    // Adds an empty table at the end of this array of tables.
    Item& append_table();

    // Removes those tables of this array of tables for which the condition is true.
    void remove_if(const std::function<bool(const Item&)>& condition);

    // Replaces this item, which may be a whole table, with a string. Returns the old item with its
    // formatting and the comment after it, for `put_back`.
    Item replace(std::string_view text);

    // Replaces this item with a copy of `item`, with its formatting and the comment after it.
    void put_back(const Item& item);

    // Calls `visit` for every item below this one, also in arrays and inline tables. `visit` may
    // replace the item, and returns whether to go on with the items inside. The single tables of an
    // array of tables are not visited, but the items inside them are.
    void walk(const std::function<bool(Item&)>& visit);

 private:
    friend class Document;
    friend class Parser;
    friend class Writer;
    friend Item array(std::vector<Item> elements);
    friend Item inline_table(std::initializer_list<std::pair<std::string_view, Item>> items);

    // How a table is written in the file.
    enum class Form : std::uint8_t { implicit, dotted, header, element, root };

    // Comment and blank lines that don't belong to the key or header below them. `where` says where
    // they are written: among the keys of the item that stores them (inside), among the keys of the
    // table that contains this item (beside), or between two tables.
    struct Comment {
        enum class Where : std::uint8_t { inside, beside, between_tables };

        int order;
        Where where;
        std::string text;
    };

    using Where = Comment::Where;

    Item(Kind kind, std::string text) : kind_(kind), text_(std::move(text)) {}
    Item& operator=(Item&&) = default;

    static std::string written(bool value) { return value ? "true" : "false"; }
    template <std::integral T>
    static std::string written(T value) {
        return std::to_string(value);
    }

    bool is_value() const { return kind_ >= Kind::string && kind_ <= Kind::inline_table; }
    bool is_section() const { return kind_ >= Kind::table && form_ != Form::dotted; }
    void need(bool possible) const;
    int last_order() const;
    void set_orders(int order);
    void collect_orders(std::vector<int>& orders) const;
    Item& add(std::string_view key);
    Item& ensure(std::string_view key, Kind kind, Form form);
    Item exchange(Item next);
    std::vector<Comment> release_comments();
    void release_comments(bool lines_stay, const std::vector<int>& orders,
                          std::vector<Comment>& released);

    Kind kind_ = Kind::missing;
    Form form_ = Form::implicit;

    // The item's position in the file: headers, keys and comments are numbered from the top. A new
    // item gets the number of the item after which it is written. Items with the same number are
    // written in their order in the tree of items.
    int order_ = 0;

    std::string key_;
    std::string above_;  // Comment and blank lines above a key or header.
    std::string lead_;   // The text up to the value, or the header. Empty for a new item.
    std::string text_;   // A plain value, or what follows the last element in an array.
    std::string trail_;  // Blanks, comment and line end after the value or header.
    std::list<Item> children_;
    std::vector<Comment> comments_;
};

// New values for `set`.
Item array(std::vector<Item> elements);
Item inline_table(std::initializer_list<std::pair<std::string_view, Item>> items);

// A TOML file. Copies are deep. References to items stay valid when the document is moved.
class Document {
 public:
    Document();
    Document(const Document& other);
    Document(Document&&) = default;
    Document& operator=(Document other) noexcept;

    Item& root() { return *root_; }
    const Item& root() const { return *root_; }

    std::string text() const;

 private:
    friend Document parse(std::string_view text);

    std::unique_ptr<Item> root_;
    bool byte_order_mark_ = false;
    bool final_line_end_ = true;
    std::string_view line_end_ = "\n";
};

// Reads TOML 1.1. Throws a ParseError.
Document parse(std::string_view text);

}  // namespace korvel::toml
