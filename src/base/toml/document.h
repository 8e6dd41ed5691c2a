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

// Reads and edits TOML files that belong to somebody else. What is not edited prints back byte for
// byte: comments, blank lines, quoting, line ends. An edit changes only its own lines.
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

// The text is not TOML. The message tells line, column and reason, never what stands there: that
// may be somebody's key.
class ParseError : public Failure {
 public:
    ParseError(int line, int column, const std::string& reason);

    int line;
    int column;  // in characters, from 1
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
    table,  // with a header of its own, through its sub-tables only, or through dotted keys
    array_of_tables,  // [[name]]; an array that holds inline tables is an `array`
};

// What stands under a key: a value, a table with items of its own, or nothing.
//
// Items stay where they are in memory until they are removed, so a reference survives edits around
// it. A copy is deep and belongs to the caller. Editing something that can't be edited so, such as
// setting a key of a number or of a missing item, throws std::logic_error.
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

    // The key under which the item stands; empty in arrays.
    const std::string& key() const { return key_; }

    // The value if it is of exactly this type.
    std::optional<std::string> string() const;
    std::optional<std::int64_t> integer() const;
    std::optional<bool> boolean() const;

    // What stands under a key of this table or inline table. Anything else has only missing items,
    // so a whole path can be asked for at once.
    const Item& operator[](std::string_view key) const;
    Item& operator[](std::string_view key);

    // The items of a table, the elements of an array or the tables of an array of tables, in the
    // order of the file.
    auto items() const { return std::ranges::subrange(children_.begin(), children_.end()); }
    auto items() { return std::ranges::subrange(children_.begin(), children_.end()); }
    std::size_t size() const { return children_.size(); }

    // Gives a key of this table a value. A key that is there keeps its place, its spelling and the
    // comment behind it; a new one comes after the others.
    void set(std::string_view key, Item value);

    // Removes a key; a table with its sub-tables, wherever in the file they stand. Comment lines
    // outside of what is removed stay. False when there is no such key.
    bool remove(std::string_view key);

    // Removes everything in this table, comments too. The table itself stays.
    void clear();

    // What stands under the key, whatever it is: check with is_table(). When nothing does, a new
    // table with a header of its own, or one that needs none as long as it holds only tables.
    Item& ensure_table(std::string_view key);
    Item& ensure_parent(std::string_view key);

    // The same for an array of tables.
    Item& ensure_array_of_tables(std::string_view key);

    // Adds an empty table at the end of this array of tables.
    Item& append_table();

    // Removes the tables of this array of tables for which the condition holds.
    void remove_if(const std::function<bool(const Item&)>& condition);

    // Puts a text in this item's place, even in that of a whole table, and gives back what stood
    // there with its formatting. A comment behind it leaves with it.
    Item replace(std::string_view text);

    // Puts an item here as it stood elsewhere: with its formatting and the comment behind it.
    void put_back(const Item& item);

    // Visits every item below this one, each before what it holds, also in arrays and inline
    // tables. `visit` tells whether to go on into the item; it may replace it.
    void walk(const std::function<bool(Item&)>& visit);

 private:
    friend class Document;
    friend class Parser;
    friend class Writer;
    friend Item array(std::vector<Item> elements);
    friend Item inline_table(std::initializer_list<std::pair<std::string_view, Item>> items);

    // How a table stands in the file.
    enum class Form : std::uint8_t { implicit, dotted, header, element, root };

    // Comment and blank lines that belong to no key or header that follows. They stand among the
    // keys of the item that holds them, among those of the table around it, or between tables.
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

    // The place in the file, counted over headers, keys and comments. New items share the number of
    // the item behind which they stand; the order in the tree decides between them.
    int order_ = 0;

    std::string key_;
    std::string above_;  // comment and blank lines above a key or header
    std::string lead_;   // the key up to the value, or the header; empty when still to be written
    std::string text_;   // a plain value as written; what an array holds behind its last element
    std::string trail_;  // blanks, comment and line end behind it
    std::list<Item> children_;
    std::vector<Comment> comments_;
};

// New values for `set`.
Item array(std::vector<Item> elements);
Item inline_table(std::initializer_list<std::pair<std::string_view, Item>> items);

// A TOML file. Copies are deep; references to items survive moving the document.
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
