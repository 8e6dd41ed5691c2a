/*
 * Builds a tree of items from TOML text and keeps the raw text of each piece, including the blanks
 * and comments around it. `parse` checks the encoding, notes the byte order mark and line ends,
 * and hands the rest to a Parser. That reads line by line: a header chooses the table that
 * receives the keys below it, and containers recurse into their values. The whole pass shares one
 * lexer position, so a piece runs from a remembered position to the current one. Errors throw and
 * end the parse.
 */
#include "base/text.h"
#include "base/toml/syntax.h"

namespace korvel::toml {
namespace {

// Deeper nesting is refused, because it would exhaust the stack.
constexpr std::size_t most_levels = 128;

// Returns the size of the comment at the start of `gap` that belongs to the table above it. `gap`
// is the text between the table's last key and the next header. The comment belongs to the table if
// it is directly below the key, and a blank line or the end of the file follows.
std::size_t own_comment_size(std::string_view gap, bool at_end_of_file) {
    std::size_t size = 0;
    while (size < gap.size()) {
        const auto line = gap.substr(size, gap.find('\n', size) - size);
        const auto first = line.find_first_not_of(" \t\r");
        // A blank line ends the comment. In "# a\n\n# b\n" the first line takes 4 characters, so
        // the result is 4 and "# b" is left for the next header.
        if (first == line.npos) return size;
        size = std::min(size + line.size() + 1, gap.size());
    }
    // Without a blank line the comment touches the next header and belongs to that, unless the
    // file ends here.
    return at_end_of_file ? size : 0;
}

// Names a child by its parent's address and its key. The key is only a view, so the item that owns
// the text must neither move nor be renamed while the index is in use.
struct Place {
    const Item* table;
    std::string_view key;

    bool operator==(const Place&) const = default;
};

struct PlaceHash {
    std::size_t operator()(const Place& place) const {
        return std::hash<std::string_view>()(place.key) ^
               reinterpret_cast<std::uintptr_t>(place.table);
    }
};

}  // namespace

class Parser {
 public:
    explicit Parser(std::string_view text) : lexer_(text) { index_.reserve(text.size() / 32); }

    // Each round starts at the beginning of a line, because both branches at the end of the loop
    // consume the rest of theirs.
    void read_into(Item& root) {
        section_ = &root;
        for (;;) {
            const auto above = lexer_.position();
            lexer_.skip_gap();
            const auto gap = lexer_.since(above);
            // Counts the blanks before the key or header, which go to its lead. For the gap "\n  "
            // this is 3 - 1 = 2. Without a line break, npos + 1 is 0 and the whole gap counts.
            const auto indentation = gap.size() - (gap.rfind('\n') + 1);
            if (lexer_.at_end()) {
                const auto own = keep_own_comment(gap, true);
                if (own < gap.size())
                    root.comments_.push_back(
                        {++order_, Where::between_tables, std::string(gap.substr(own))});
                return;
            }
            const auto above_size = gap.size() - indentation;
            const auto start = above + above_size;
            if (lexer_.peek() == '[') {
                // Must run before read_header changes `section_`, since the comment belongs to the
                // table that ends here.
                const auto own = keep_own_comment(gap.substr(0, above_size), false);
                read_header(root, gap.substr(own, above_size - own), start);
            } else {
                auto& item = read_key_and_value(*section_, start, section_depth_);
                item.above_ = gap.substr(0, above_size);
                const auto trail = lexer_.position();
                lexer_.skip_rest_of_line();
                item.trail_ = lexer_.since(trail);
            }
        }
    }

 private:
    using Where = Item::Comment::Where;

    // Comments draw their numbers from the same counter as items, which records where they stood
    // among them.
    std::size_t keep_own_comment(std::string_view gap, bool at_end_of_file) {
        const auto size = own_comment_size(gap, at_end_of_file);
        if (size > 0)
            section_->comments_.push_back(
                {++order_, Where::inside, std::string(gap.substr(0, size))});
        return size;
    }

    Item* find(const Item& table, std::string_view key) const {
        const auto found = index_.find({&table, key});
        return found == index_.end() ? nullptr : found->second;
    }

    // Moves the name out of `key`, so callers must look it up with `find` first and can't use it
    // afterwards.
    Item& add(Item& table, std::string& key, Kind kind, Item::Form form) {
        auto& item = table.children_.emplace_back();
        item.key_ = std::move(key);
        item.kind_ = kind;
        item.form_ = form;
        item.order_ = order_;
        index_.emplace(Place{&table, item.key_}, &item);
        return item;
    }

    void read_header(Item& root, std::string_view above, std::size_t start) {
        const auto at = lexer_.position();
        lexer_.take('[');
        const bool element = lexer_.take('[');
        lexer_.read_keys(keys_);
        if (!lexer_.take(']') || (element && !lexer_.take(']'))) lexer_.fail("缺少 ]");
        // Refuses 128 keys already, because a key below the header needs one more level.
        if (keys_.size() >= most_levels) lexer_.fail("嵌套层数过多", at);
        section_depth_ = keys_.size();
        ++order_;

        Item* table = &root;
        for (std::size_t i = 0; i + 1 < keys_.size(); ++i) {
            auto* next = find(*table, keys_[i]);
            if (!next) next = &add(*table, keys_[i], Kind::table, Item::Form::implicit);
            // After [[a]], the header [a.b] means the newest element of `a`. There is one, because
            // an element is added right after the array is created.
            if (next->kind_ == Kind::array_of_tables) next = &next->children_.back();
            if (!next->is_table()) lexer_.fail("这个名称已有一个值，不能再作为表", at);
            table = next;
        }

        auto* item = find(*table, keys_.back());
        if (element) {
            if (!item) item = &add(*table, keys_.back(), Kind::array_of_tables, Item::Form::header);
            if (item->kind_ != Kind::array_of_tables) lexer_.fail("这个名称已被使用", at);
            item = &item->children_.emplace_back();
            item->kind_ = Kind::table;
        } else {
            if (!item) item = &add(*table, keys_.back(), Kind::table, Item::Form::implicit);
            // [a.b] makes `a` implicit, and a later [a] may still define it. A second [a] is
            // refused, as is a header for a table made by dotted keys.
            if (!item->is_table() || item->form_ != Item::Form::implicit)
                lexer_.fail("这个名称已被使用", at);
        }
        item->form_ = element ? Item::Form::element : Item::Form::header;
        // A table that was implicit until now had the number of the header that first mentioned
        // it.
        item->order_ = order_;
        item->above_ = above;
        item->lead_ = lexer_.since(start);
        const auto trail = lexer_.position();
        lexer_.skip_rest_of_line();
        item->trail_ = lexer_.since(trail);
        section_ = item;
    }

    // `start` is where the line or item begins, including the blanks before the key.
    Item& read_key_and_value(Item& owner, std::size_t start, std::size_t depth) {
        const auto at = lexer_.position();
        const bool may_break_lines = owner.kind_ == Kind::inline_table;
        lexer_.read_keys(keys_);
        if (may_break_lines) lexer_.skip_gap();
        if (!lexer_.take('=')) lexer_.fail("键的后面缺少 =");
        // Below [a.b], the line `c.d = 1` reaches depth 2 + 2 = 4.
        depth += keys_.size();
        if (depth > most_levels) lexer_.fail("嵌套层数过多", at);
        ++order_;

        Item* table = &owner;
        for (std::size_t i = 0; i + 1 < keys_.size(); ++i) {
            auto* next = find(*table, keys_[i]);
            if (!next) next = &add(*table, keys_[i], owner.kind_, Item::Form::dotted);
            // After `a = 1`, the form of `a` is implicit and not dotted, so `a.b = 2` fails here.
            if (next->form_ != Item::Form::dotted) lexer_.fail("不能再向这个表中添加内容", at);
            table = next;
        }
        if (find(*table, keys_.back())) lexer_.fail("这个键重复出现", at);
        auto& item = add(*table, keys_.back(), Kind::missing, Item::Form::implicit);
        lexer_.skip_blanks();
        if (may_break_lines) lexer_.skip_gap();
        // Inline tables in the value overwrite `keys_`, so the names must not be used after this
        // call.
        read_value_with_lead(item, start, depth);
        return item;
    }

    void read_value_with_lead(Item& item, std::size_t start, std::size_t depth) {
        item.lead_ = lexer_.since(start);
        const auto value = lexer_.position();
        if (lexer_.peek() == '[' || lexer_.peek() == '{') {
            if (depth >= most_levels) lexer_.fail("嵌套层数过多");
            read_container(item, depth);
        } else {
            item.kind_ = lexer_.read_scalar();
            item.text_ = lexer_.since(value);
        }
    }

    void read_container(Item& container, std::size_t depth) {
        const auto opening = lexer_.position();
        const bool is_array = lexer_.take('[');
        if (!is_array) lexer_.take('{');
        const char closing = is_array ? ']' : '}';
        container.kind_ = is_array ? Kind::array : Kind::inline_table;

        auto start = lexer_.position();
        // `rest` is where the container's own closing text begins. In "[1, 2 ]" the last blank
        // becomes `text_`; in "[1, ]" it is the comma and the blank.
        auto rest = start;
        lexer_.skip_gap();
        while (lexer_.peek() != closing) {
            if (lexer_.at_end()) lexer_.fail("括号没有闭合", opening);
            Item* item = nullptr;
            if (is_array) {
                item = &container.children_.emplace_back();
                item->order_ = ++order_;
                read_value_with_lead(*item, start, depth + 1);
            } else {
                item = &read_key_and_value(container, start, depth);
            }
            const auto trail = lexer_.position();
            lexer_.skip_gap();
            // Keep the text between an item and the next comma or bracket with the item. But if
            // there are only blanks before the closing bracket, keep them with the bracket.
            const auto gap = lexer_.since(trail);
            const bool is_last = lexer_.peek() == closing && !gap.contains('#');
            if (!is_last) item->trail_ = gap;

            rest = is_last ? trail : lexer_.position();
            if (lexer_.take(',')) {
                start = lexer_.position();
                lexer_.skip_gap();
            } else if (lexer_.peek() != closing) {
                if (lexer_.at_end()) lexer_.fail("括号没有闭合", opening);
                lexer_.fail("缺少逗号或右括号");
            }
        }
        container.text_ = lexer_.since(rest);
        lexer_.take(closing);
    }

    Lexer lexer_;
    Item* section_ = nullptr;
    std::size_t section_depth_ = 0;
    // Grows with each header, key, array element and separately kept comment, so numbers follow
    // the order in the text.
    int order_ = 0;
    std::vector<std::string> keys_;
    // Holds pointers to items, so `children_` must not relocate its elements when it grows.
    std::unordered_map<Place, Item*, PlaceHash> index_;
};

Document parse(std::string_view text) {
    if (!text::is_valid_utf8(text)) {
        // The repaired copy first differs from the text at the faulty byte, and the lexer turns
        // that offset into a line and column.
        const auto first_fault = std::ranges::mismatch(text, text::to_valid_utf8(text)).in1;
        Lexer(text).fail("不是有效的 UTF-8 文本", first_fault - text.begin());
    }

    Document document;
    constexpr std::string_view byte_order_mark = "\xef\xbb\xbf";
    document.byte_order_mark_ = text.starts_with(byte_order_mark);
    // The lexer doesn't know the mark and would refuse it as the start of a key.
    if (document.byte_order_mark_) text.remove_prefix(byte_order_mark.size());
    document.final_line_end_ = text.empty() || text.ends_with('\n');
    const auto first_line_end = text.find('\n');
    // The first line alone decides: "a = 1\r\nb = 2\n" counts as "\r\n".
    if (first_line_end != text.npos && first_line_end > 0 && text[first_line_end - 1] == '\r')
        document.line_end_ = "\r\n";

    Parser(text).read_into(document.root());
    return document;
}

}  // namespace korvel::toml
