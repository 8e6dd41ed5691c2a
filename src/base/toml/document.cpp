/*
 * Edits a tree of items that keeps the spelling and comments of its source, and turns the tree
 * back into text. Replacing an item goes through `exchange`, which keeps its place, while removals
 * first call `release_comments`, which hands the comments that must survive to an item that stays.
 * The numbers in `order_` tie the tree to the order of lines, so a new item takes the highest
 * number found in its parent. `need` runs before anything is changed, so a refused edit leaves the
 * tree as it was.
 */
#include "base/toml/document.h"

#include "base/toml/syntax.h"
#include "base/toml/writer.h"

namespace korvel::toml {
namespace {

bool has_comment(std::string_view trail) {
    return trail.contains('#');
}

std::string_view without_line_end(std::string_view trail) {
    // If there is nothing but line ends, find_last_not_of returns npos, and adding 1 wraps to 0,
    // so the result is empty.
    return trail.substr(0, trail.find_last_not_of("\r\n") + 1);
}

// Returns the lines up to and including the last comment.
std::string up_to_comment(const std::string& lines) {
    return lines.substr(0, lines.find('\n', lines.rfind('#')) + 1);
}

}  // namespace

ParseError::ParseError(int line, int column, const std::string& reason)
    : Failure(fmt::format("第 {} 行第 {} 个字符：{}", line, column, reason)),
      line(line),
      column(column) {}

Item::Item(std::string_view text) : Item(Kind::string, quoted(text)) {}

Item array(std::vector<Item> elements) {
    Item array(Kind::array, "");
    for (auto& element : elements) {
        const bool first = array.children_.empty();
        array.children_.push_back(std::move(element));
        array.children_.back().lead_ = first ? "" : " ";
    }
    return array;
}

Item inline_table(std::initializer_list<std::pair<std::string_view, Item>> items) {
    Item table(Kind::inline_table, "");
    for (const auto& [key, value] : items) table.set(key, value);
    return table;
}

std::optional<std::string> Item::string() const {
    if (kind_ != Kind::string) return {};
    std::string text;
    Lexer(text_).read_string(&text);
    return text;
}

std::optional<std::int64_t> Item::integer() const {
    if (kind_ != Kind::integer) return {};
    return read_integer(text_);
}

std::optional<bool> Item::boolean() const {
    if (kind_ != Kind::boolean) return {};
    return text_ == "true";
}

const Item& Item::operator[](std::string_view key) const {
    static const Item missing;
    if (!is_table_or_inline()) return missing;
    const auto found = std::ranges::find(children_, key, &Item::key_);
    return found == children_.end() ? missing : *found;
}

Item& Item::operator[](std::string_view key) {
    // If there is no such key, the result is a constant item that stands for every missing one. The
    // cast is safe even then, because every edit refuses to change a missing item.
    return const_cast<Item&>(std::as_const(*this)[key]);
}

void Item::set(std::string_view key, Item value) {
    need(is_table_or_inline() && value.exists());
    auto& item = (*this)[key];
    (item.exists() ? item : add(key)).exchange(std::move(value));
}

bool Item::remove(std::string_view key) {
    auto& item = (*this)[key];
    if (!item.exists()) return false;
    // Take the comments out before the item is destroyed. `item` refers into `children_`, so it
    // must not be used after the next statement.
    std::ranges::move(item.release_comments(), std::back_inserter(comments_));
    children_.remove_if([&](const Item& child) { return &child == &item; });
    // `text_` may contain a comma, which isn't allowed in an empty inline table.
    if (is_value() && children_.empty()) text_.clear();
    return true;
}

void Item::clear() {
    need(is_table_or_inline());
    // Collect the numbers before anything goes, this table's own included. A header that directly
    // follows a removed line then counts as inside the removed part, and the comment above it goes
    // too.
    std::vector<int> orders;
    collect_orders(orders);
    std::ranges::sort(orders);
    std::erase_if(comments_, [](const Comment& comment) { return comment.where == Where::inside; });
    // The lines of a dotted table stand among its parent's keys, so the comments around them stay.
    // Below a header, they go.
    for (auto& child : children_) child.release_comments(form_ == Form::dotted, orders, comments_);
    children_.clear();
    text_.clear();
}

Item& Item::ensure_table(std::string_view key) {
    return ensure(key, Kind::table, Form::header);
}

Item& Item::ensure_parent(std::string_view key) {
    return ensure(key, Kind::table, Form::implicit);
}

Item& Item::ensure_array_of_tables(std::string_view key) {
    return ensure(key, Kind::array_of_tables, Form::header);
}

Item& Item::append_table() {
    need(kind_ == Kind::array_of_tables);
    auto& table = add("");
    table.kind_ = Kind::table;
    table.form_ = Form::element;
    return table;
}

void Item::remove_if(const std::function<bool(const Item&)>& condition) {
    need(kind_ == Kind::array_of_tables);
    for (auto table = children_.begin(); table != children_.end();) {
        if (condition(*table)) {
            std::ranges::move(table->release_comments(), std::back_inserter(comments_));
            table = children_.erase(table);
        } else {
            ++table;
        }
    }
}

Item Item::replace(std::string_view text) {
    need(exists());
    auto old = exchange(text);
    // `exchange` copied the trail, so the comment is now in both items. Leave it just in the old
    // one, from which `put_back` restores it.
    if (has_comment(trail_)) trail_.clear();
    return old;
}

void Item::put_back(const Item& item) {
    need(exists() && item.exists());
    exchange(item);
    // Between values, `exchange` keeps the trail of the line, not that of `item`, so a comment
    // stored with `item` must be added here. For example, " # old" and " # new" become " # old #
    // new".
    if (!is_value() || !has_comment(item.trail_)) return;
    // If there was a comment after the replaced value, too, keep both comments.
    trail_ =
        has_comment(trail_) ? std::string(without_line_end(item.trail_)) + trail_ : item.trail_;
}

void Item::walk(const std::function<bool(Item&)>& visit) {
    // For the tables of an array of tables, the condition is true before `visit` is called.
    // Otherwise `visit` runs first, so the walk goes on into whatever it left in the child's
    // place.
    for (auto& child : children_)
        if (kind_ == Kind::array_of_tables || visit(child)) child.walk(visit);
}

void Item::need(bool possible) const {
    if (!possible) throw std::logic_error("toml: this item can't be edited so");
}

int Item::last_order() const {
    int last = order_;
    for (const auto& comment : comments_) last = std::max(last, comment.order);
    for (const auto& child : children_) last = std::max(last, child.last_order());
    return last;
}

// Gives all items below the same number, so that a moved table is written in one piece at its new
// place, even if its parts were scattered before.
void Item::set_orders(int order) {
    order_ = order;
    for (auto& comment : comments_) comment.order = order + 1;  // After the keys.
    for (auto& child : children_) child.set_orders(order);
}

void Item::collect_orders(std::vector<int>& orders) const {
    orders.push_back(order_);
    for (const auto& comment : comments_) orders.push_back(comment.order);
    for (const auto& child : children_) child.collect_orders(orders);
}

Item& Item::add(std::string_view key) {
    const int order = last_order();
    auto& item = children_.emplace_back();
    item.key_ = key;
    item.order_ = order;
    // This is the blank before the closing brace: the first key in `{}` gives `{ a = 1 }`. A table
    // that already has keys keeps its own spacing.
    if (kind_ == Kind::inline_table && text_.empty() && children_.size() == 1) text_ = " ";
    return item;
}

Item& Item::ensure(std::string_view key, Kind kind, Form form) {
    need(is_table_or_inline());
    auto& there = (*this)[key];
    if (there.exists()) return there;
    auto& item = add(key);
    item.kind_ = kind;
    item.form_ = form;
    return item;
}

// Replaces this item with `next` and returns the old one. If a value replaces a value, the rest of
// the line stays as it is.
Item Item::exchange(Item next) {
    need(form_ != Form::root && form_ != Form::element);
    const bool same_line = is_value() && next.is_value();
    auto comments = same_line ? std::move(comments_) : release_comments();
    // The next item may be a plain value, which has no lines inside, so these comments go among
    // the keys of the table around it.
    for (auto& comment : comments)
        if (comment.where == Where::inside) comment.where = Where::beside;
    // Do this after the comments are taken out. The returned item then no longer holds those that
    // stay in the file, and `put_back` can't write them twice.
    Item old = std::move(*this);

    next.key_ = old.key_;
    next.set_orders(old.order_);
    // A dotted table has lines such as "name.key = 1". Here, it gets a header instead, so write its
    // keys anew, without the name.
    if (next.form_ == Form::dotted)
        for (auto& child : next.children_)
            if (child.is_value()) child.lead_.clear();
    if (next.is_value()) {
        next.form_ = Form::implicit;
        next.above_ = same_line ? old.above_ : "";
        next.lead_ = same_line ? old.lead_ : "";
        next.trail_ = same_line ? old.trail_ : "";
    } else if (next.form_ != Form::implicit) {
        next.form_ = Form::header;
    }
    std::ranges::move(comments, std::back_inserter(next.comments_));
    *this = std::move(next);
    return old;
}

std::vector<Item::Comment> Item::release_comments() {
    std::vector<int> orders;
    if (!is_value()) collect_orders(orders);
    std::ranges::sort(orders);
    std::vector<Comment> released;
    release_comments(true, orders, released);
    return released;
}

// Call this before removing an item. Moves the comments that must stay in the file, such as those
// above the item, to `released`. `orders` contains the positions of everything that is removed.
// `lines_stay` says whether the lines around this item stay.
void Item::release_comments(bool lines_stay, const std::vector<int>& orders,
                            std::vector<Comment>& released) {
    const bool keys_stay = lines_stay && !is_section();
    if (is_section()) {
        // The comment above a header stays only if the line before it stays. With [a] as 1, its
        // key x as 2, [b] as 3 and [a.c] as 4, removing `a` takes away 1, 2 and 4. Above [a.c],
        // number 3 isn't among them, so the comment is kept. The binary search needs `orders` to
        // be sorted.
        const bool outside = !std::ranges::binary_search(orders, order_ - 1);
        if (outside && has_comment(above_)) {
            released.push_back({order_, Where::between_tables, up_to_comment(above_)});
            above_.clear();
        }
    } else if (keys_stay && !above_.empty()) {
        released.push_back({order_, Where::inside, std::exchange(above_, "")});
    }
    std::erase_if(comments_, [&](Comment& comment) {
        if (comment.where == Where::inside && !keys_stay) return false;
        if (comment.where == Where::beside && !lines_stay) return false;
        // For the table that takes the comment over, it is among its own keys. `exchange` turns
        // this back, because there the new item takes it over.
        if (comment.where == Where::beside) comment.where = Where::inside;
        released.push_back(std::move(comment));
        return true;
    });
    if (is_value()) return;
    for (auto& child : children_) child.release_comments(keys_stay, orders, released);
}

Document::Document() : root_(std::make_unique<Item>()) {
    root_->kind_ = Kind::table;
    root_->form_ = Item::Form::root;
}

Document::Document(const Document& other)
    : root_(std::make_unique<Item>(*other.root_)),
      byte_order_mark_(other.byte_order_mark_),
      final_line_end_(other.final_line_end_),
      line_end_(other.line_end_) {}

// `other` is already a complete copy or a moved document, so a copy that fails leaves this one
// unchanged. The old items are destroyed with `other`, which ends references to them.
Document& Document::operator=(Document other) noexcept {
    std::swap(root_, other.root_);
    std::swap(byte_order_mark_, other.byte_order_mark_);
    std::swap(final_line_end_, other.final_line_end_);
    std::swap(line_end_, other.line_end_);
    return *this;
}

std::string Document::text() const {
    Writer writer(line_end_);
    writer.write(*root_);
    if (final_line_end_) writer.start_line();
    return (byte_order_mark_ ? "\xef\xbb\xbf" : "") + writer.take();
}

}  // namespace korvel::toml
