// Makes random edits in realistic TOML files. Another TOML library (`judge`) must then read the
// intended values, and all lines outside of the edited part must still be there.

#include <doctest/doctest.h>

#include <fstream>
#include <random>

#include <toml++/toml.h>

#include "base/toml/document.h"

namespace {

namespace judge = ::toml;
using korvel::toml::Document;
using korvel::toml::Item;
using korvel::toml::Kind;

// The keys and indexes that lead from the root to an item.
using Path = std::vector<std::variant<std::string, std::size_t>>;

struct Place {
    Item* item;
    Path path;
};

void collect(Item& item, const Path& path, std::vector<Place>& places) {
    std::size_t index = 0;
    for (auto& child : item.items()) {
        auto child_path = path;
        if (item.is_table_or_inline())
            child_path.emplace_back(child.key());
        else
            child_path.emplace_back(index++);
        places.push_back({&child, child_path});
        collect(child, child_path, places);
    }
}

judge::node* child_of(judge::node& node, const std::variant<std::string, std::size_t>& step) {
    if (const auto* key = std::get_if<std::string>(&step)) return node.as_table()->get(*key);
    return node.as_array()->get(std::get<std::size_t>(step));
}

judge::node* node_at(judge::table& root, const Path& path) {
    judge::node* node = &root;
    for (const auto& step : path)
        if (node) node = child_of(*node, step);
    return node;
}

// Removes empty tables and arrays, so that comparisons ignore them. A table without a header of its
// own, such as "a" in "[a.b]", vanishes from the text with its last key. The expected result still
// contains it as an empty table.
void drop_empty(judge::node& node) {
    if (auto* table = node.as_table())
        for (auto item = table->begin(); item != table->end();) {
            drop_empty(item->second);
            const bool empty = (item->second.is_table() && item->second.as_table()->empty()) ||
                               (item->second.is_array() && item->second.as_array()->empty());
            item = empty ? table->erase(item) : std::next(item);
        }
    if (auto* array = node.as_array())
        for (auto& element : *array) drop_empty(element);
}

judge::table meaning_of(const std::string& text) {
    auto table = judge::parse(text);
    drop_empty(table);
    return table;
}

std::vector<std::string> lines_of(const std::string& text) {
    std::vector<std::string> lines;
    std::istringstream stream(text.starts_with("\xef\xbb\xbf") ? text.substr(3) : text);
    for (std::string line; std::getline(stream, line);) {
        if (line.ends_with('\r')) line.pop_back();
        lines.push_back(line);
    }
    return lines;
}

void add_lines(const judge::node& node, std::set<std::size_t>& lines) {
    for (auto line = node.source().begin.line; line <= node.source().end.line; ++line)
        lines.insert(line);
    if (const auto* table = node.as_table())
        for (const auto& [key, child] : *table) add_lines(child, lines);
    if (const auto* array = node.as_array())
        for (const auto& child : *array) add_lines(child, lines);
}

// Returns the lines that may change when the item at `path` is edited. If the item is part of an
// array or inline table, those are all lines of that array or table.
std::set<std::size_t> lines_at(judge::table&& root, const Path& path) {
    std::set<std::size_t> lines;
    judge::node* node = &root;
    for (const auto& step : path) {
        node = child_of(*node, step);
        if (!node) return lines;
        const bool is_value = node->source().begin.column > 1;
        if (is_value) break;
    }
    add_lines(*node, lines);
    return lines;
}

bool is_blank(const std::string& line) {
    return line.find_first_not_of(" \t") == line.npos;
}

bool is_comment(const std::string& line) {
    return !is_blank(line) && line[line.find_first_not_of(" \t")] == '#';
}

void check_other_lines(const std::string& before, const std::string& after,
                       const std::set<std::size_t>& edited) {
    const auto old_lines = lines_of(before), new_lines = lines_of(after);
    auto next = new_lines.begin();
    bool in_edited_table = false;
    for (std::size_t i = 0; i < old_lines.size(); ++i) {
        const auto& line = old_lines[i];
        if (edited.contains(i + 1)) {
            in_edited_table |= line.starts_with('[');
            continue;
        }
        if (is_blank(line)) continue;
        if (is_comment(line) && in_edited_table) {
            // The edit may have removed this TOML comment together with the edited table, unless
            // the comment is directly above a line that wasn't edited.
            auto below = i;
            while (below < old_lines.size() && is_comment(old_lines[below])) ++below;
            if (below == old_lines.size() || is_blank(old_lines[below]) ||
                edited.contains(below + 1))
                continue;
        }
        in_edited_table &= is_comment(line);
        INFO("line ", i + 1, ": ", line);
        next = std::find(next, new_lines.end(), line);
        REQUIRE_MESSAGE(next != new_lines.end(), "lost");
        ++next;
    }
}

std::string text_of(const Path& path) {
    std::string text;
    for (const auto& step : path)
        text += "/" + (std::holds_alternative<std::string>(step)
                           ? std::get<std::string>(step)
                           : std::to_string(std::get<std::size_t>(step)));
    return text;
}

// Makes random edits to a document. Makes the same edits to `expected`, which another TOML library
// (`judge`) has read from the document's text, and compares the results.
class Editor {
 public:
    explicit Editor(unsigned seed) : random_(seed) {}

    void edit(Document& document) {
        const auto before = document.text();
        const bool fresh = pick(2) == 0;
        if (fresh) document = korvel::toml::parse(before);
        auto expected = judge::parse(before);

        std::vector<Place> places{{&document.root(), {}}};
        collect(document.root(), {}, places);
        const auto& [item, path] = places[pick(places.size())];
        // Skip a table that has neither a header nor keys: it doesn't appear in the text from which
        // `expected` was read.
        auto* node = node_at(expected, path);
        if (!node) return;
        const auto& other = *places[pick(places.size())].item;

        auto edited = path;
        std::string what;
        if (item->kind() == Kind::array_of_tables)
            what = edit_array_of_tables(*item, edited, *node->as_array());
        else if (item->is_table_or_inline())
            what = edit_table(*item, edited, *node->as_table(), other);

        const auto after = document.text();
        INFO(what, " at ", text_of(edited), "\n", before, "\n---- became\n", after);
        drop_empty(expected);
        REQUIRE(meaning_of(after) == expected);
        REQUIRE(korvel::toml::parse(after).text() == after);
        // Check the lines outside of the edited part only if the document has just been parsed.
        // After earlier edits, this edit may also remove a table header that isn't needed any more.
        if (fresh) check_other_lines(before, after, lines_at(judge::parse(before), edited));
    }

    // Replaces a random item with a string, puts the item back, and checks that nothing was lost.
    void hide(const std::string& before) {
        auto document = korvel::toml::parse(before);
        std::vector<Place> places;
        collect(document.root(), {}, places);
        if (places.empty()) return;
        const auto& [item, path] = places[pick(places.size())];
        if (item->is_table() && item->key().empty()) return;

        const bool was_value = item->kind() < Kind::inline_table;
        const auto hidden = item->replace("hidden");
        const auto between = document.text();
        auto reread = korvel::toml::parse(between);
        std::vector<Place> places_now;
        collect(reread.root(), {}, places_now);
        const auto now = std::ranges::find(places_now, path, &Place::path);
        INFO("hidden ", text_of(path), "\n", before, "\n---- became\n", between);
        REQUIRE(now != places_now.end());
        CHECK(now->item->string() == "hidden");

        now->item->put_back(hidden);
        const auto after = reread.text();
        INFO("---- and then\n", after);
        REQUIRE(meaning_of(after) == meaning_of(before));
        if (was_value) CHECK(after == before);
        check_other_lines(before, after, lines_at(judge::parse(before), path));
    }

 private:
    std::size_t pick(std::size_t count) { return random_() % count; }

    std::string edit_table(Item& table, Path& path, judge::table& expected, const Item& other) {
        static const std::string new_keys[] = {"name", "新 key", "model"};
        auto key = new_keys[pick(3)];
        if (table.size() > 0 && pick(3) > 0)
            key = std::next(table.items().begin(), pick(table.size()))->key();

        const auto what = pick(5);
        if (what == 0) {
            table.clear();
            table.set("first", 1);
            expected.clear();
            expected.insert("first", 1);
            return "clear";
        }
        path.emplace_back(key);
        if (what == 1) {
            table.remove(key);
            expected.erase(key);
            return "remove";
        }
        if (what == 2 && !table[key].exists()) {
            table.ensure_parent(key).ensure_table("sub").set("deep", 7);
            expected.insert(key, judge::table{{"sub", judge::table{{"deep", 7}}}});
            return "new table";
        }
        if (what == 3) {
            Document copy;
            copy.root().set("copy", other);
            table.set(key, other);
            const auto reread = judge::parse(copy.text());
            expected.erase(key);
            if (reread.contains("copy")) expected.insert(key, *reread.get("copy"));
            return "copy";
        }
        table.set(key, korvel::toml::inline_table(
                           {{"a b", "\"\n"}, {"c", korvel::toml::array({1, true})}}));
        expected.insert_or_assign(key, judge::table{{"a b", "\"\n"}, {"c", judge::array{1, true}}});
        return "set";
    }

    std::string edit_array_of_tables(Item& tables, Path& path, judge::array& expected) {
        if (pick(2) == 0 || tables.size() == 0) {
            path.emplace_back(tables.size());
            tables.append_table().set("added", true);
            expected.push_back(judge::table{{"added", true}});
            return "append";
        }
        const auto index = pick(tables.size());
        path.emplace_back(index);
        const auto* gone = &*std::next(tables.items().begin(), index);
        tables.remove_if([&](const Item& table) { return &table == gone; });
        expected.erase(expected.begin() + index);
        return "remove one";
    }

    std::mt19937 random_;
};

std::vector<std::string> corpus() {
    std::vector<std::string> texts;
    for (const auto& file : std::filesystem::directory_iterator("tests/corpus/toml")) {
        std::ifstream stream(file.path(), std::ios::binary);
        texts.emplace_back(std::istreambuf_iterator<char>(stream),
                           std::istreambuf_iterator<char>());
    }
    return texts;
}

}  // namespace

TEST_CASE("random edits mean what they say and leave all other lines alone") {
    const auto texts = corpus();
    REQUIRE(texts.size() >= 3);
    for (unsigned seed = 0; seed < 200; ++seed) {
        CAPTURE(seed);
        auto document = korvel::toml::parse(texts[seed % texts.size()]);
        Editor editor(seed);
        for (int i = 0; i < 4; ++i) editor.edit(document);
        editor.hide(document.text());
    }
}
