#include "base/toml/writer.h"

#include "base/toml/syntax.h"

namespace korvel::toml {
namespace {

// Returns whether `written`, the original text of a key or header, still contains exactly the keys
// in `path`. It doesn't if the key or table has been moved.
bool names(std::string_view written, const std::vector<std::string_view>& path, int brackets = 0) {
    Lexer lexer(written);
    lexer.skip_gap();
    while (lexer.take('[')) --brackets;
    std::vector<std::string> keys;
    lexer.read_keys(keys);
    return brackets == 0 && std::ranges::equal(keys, path);
}

bool is_open_comment(std::string_view trail) {
    const auto comment = trail.rfind('#');
    return comment != trail.npos && !trail.substr(comment).contains('\n');
}

}  // namespace

void Writer::write(const Item& root) {
    std::vector<Piece> sections;
    Path path;
    collect_sections(root, path, sections);
    sort(sections);

    for (const auto& section : sections) {
        start_line();
        if (section.comment) {
            out_ += *section.comment;
        } else {
            if (section.item != &root) write_header(*section.item, section.path);
            write_lines(*section.item);
        }
    }
}

// Collects the headers, and the comments between tables. Parent tables come before their
// sub-tables, and existing sub-tables before new ones.
void Writer::collect_sections(const Item& item, Path& path, std::vector<Piece>& sections) {
    for (const auto& comment : item.comments_)
        if (comment.where == Where::between_tables)
            sections.push_back({comment.order, nullptr, &comment.text, {}});
    if (item.is_value()) return;

    const bool implicit = item.form_ == Item::Form::implicit;
    if (item.is_table() && item.form_ != Item::Form::dotted && (!implicit || has_lines(item)))
        sections.push_back({item.order_, &item, nullptr, path});
    for (const auto& child : item.children_) {
        const bool named = item.is_table();
        if (named) path.push_back(child.key_);
        collect_sections(child, path, sections);
        if (named) path.pop_back();
    }
}

// Sorts the pieces (headers, keys and comments) by their position in the file. A new piece has the
// position of the piece after which it is written, so pieces with equal positions keep their order.
void Writer::sort(std::vector<Piece>& pieces) {
    if (std::ranges::is_sorted(pieces, {}, &Piece::order)) return;
    for (std::size_t i = 0; i < pieces.size(); ++i) pieces[i].rank = i;
    std::ranges::sort(pieces, {},
                      [](const Piece& piece) { return std::pair(piece.order, piece.rank); });
}

bool Writer::has_lines(const Item& table) {
    return std::ranges::any_of(table.children_, [](const Item& child) {
        return child.is_value() || (!child.is_section() && has_lines(child));
    });
}

void Writer::collect_lines(const Item& table, Path& path, std::vector<Piece>& lines) {
    const auto add_comments = [&](const Item& item, Where where) {
        for (const auto& comment : item.comments_)
            if (comment.where == where)
                lines.push_back({comment.order, nullptr, &comment.text, {}});
    };
    const bool inside_value = table.is_value();
    add_comments(table, Where::inside);
    for (const auto& child : table.children_) {
        add_comments(child, Where::beside);
        path.push_back(child.key_);
        if (child.is_table_or_inline() && child.form_ == Item::Form::dotted)
            collect_lines(child, path, lines);
        else if (child.is_value() || inside_value)
            lines.push_back({child.order_, &child, nullptr, path.size() > 1 ? path : Path()});
        path.pop_back();
    }
}

std::vector<Writer::Piece> Writer::lines_of(const Item& table) {
    std::vector<Piece> lines;
    lines.reserve(table.children_.size());
    Path path;
    collect_lines(table, path, lines);
    sort(lines);
    return lines;
}

std::string Writer::spelled(const Item& item, const Path& path) {
    return written_keys(path.empty() ? Path{item.key_} : path) + " = ";
}

void Writer::start_line() {
    if (!out_.empty() && !out_.ends_with('\n')) out_ += line_end_;
}

void Writer::start_paragraph() {
    start_line();
    if (!out_.empty() && !out_.ends_with("\n\n") && !out_.ends_with("\n\r\n")) out_ += line_end_;
}

void Writer::write_header(const Item& table, const Path& path) {
    const bool stands_apart = table.above_.starts_with('\n') || table.above_.starts_with("\r\n");
    if ((table.lead_.empty() || new_root_keys_) && !stands_apart) start_paragraph();
    new_root_keys_ = false;

    out_ += table.above_;
    const bool element = table.form_ == Item::Form::element;
    if (!table.lead_.empty() && names(table.lead_, path, element ? 2 : 1)) {
        out_ += table.lead_;
    } else {
        out_ += element ? "[[" : "[";
        out_ += written_keys(path);
        out_ += element ? "]]" : "]";
    }
    out_ += table.trail_;
}

void Writer::write_lines(const Item& table) {
    const auto lines = lines_of(table);
    for (const auto& line : lines) {
        start_line();
        if (line.comment) {
            out_ += *line.comment;
            continue;
        }
        out_ += line.item->above_;
        write_key(*line.item, line.path, "");
        write_value(*line.item);
        out_ += line.item->trail_;
    }
    // If new keys were added above the first header, a blank line has to follow them.
    new_root_keys_ = table.form_ == Item::Form::root && !lines.empty() && lines.back().item &&
                     lines.back().item->lead_.empty();
}

void Writer::write_key(const Item& item, const Path& path, std::string_view before_new) {
    if (!item.lead_.empty() && (path.empty() || names(item.lead_, path))) {
        out_ += item.lead_;
    } else {
        out_ += before_new;
        out_ += spelled(item, path);
    }
}

void Writer::write_value(const Item& value) {
    if (value.kind_ == Kind::array || value.kind_ == Kind::inline_table)
        write_container(value);
    else if (value.is_value())
        out_ += value.text_;
    else
        write_inline(value);
}

void Writer::write_container(const Item& container) {
    const bool is_array = container.kind_ == Kind::array;
    out_ += is_array ? '[' : '{';
    bool first = true;
    for (const auto& line : lines_of(container)) {
        if (line.comment) continue;
        if (!std::exchange(first, false)) out_ += ',';
        const auto& item = *line.item;
        if (!item.is_value()) {
            // Elsewhere, this item would get a header. Arrays and inline tables can't contain
            // headers, so write the item inline.
            out_ += is_array ? " " : " " + spelled(item, line.path);
            write_inline(item);
            continue;
        }
        if (is_array)
            out_ += item.lead_;
        else
            write_key(item, line.path, " ");
        write_value(item);
        out_ += item.trail_;
        if (is_open_comment(item.trail_)) out_ += line_end_;
    }
    out_ += container.text_;
    out_ += is_array ? ']' : '}';
}

// Writes a table as an inline table, and an array of tables as an array. Used inside arrays and
// inline tables, because those can't contain headers.
void Writer::write_inline(const Item& table) {
    const bool is_array = table.kind_ == Kind::array_of_tables;
    out_ += is_array ? '[' : '{';
    for (const auto& child : table.children_) {
        if (&child != &table.children_.front()) out_ += ',';
        out_ += ' ';
        if (!is_array) out_ += spelled(child, {});
        write_value(child);
    }
    if (!table.children_.empty()) out_ += ' ';
    out_ += is_array ? ']' : '}';
}

}  // namespace korvel::toml
