/*
 * Checks reading, error positions and edits of TOML, mostly by comparing whole texts, so that a
 * change to an untouched line is noticed as well as a wrong edit. The larger tests run lists of
 * cases and parse a fresh document for each. The test of hidden items also carries an item from
 * one document into another, through `walk`, `replace` and `put_back`.
 */
#include "base/toml/document.h"

#include <doctest/doctest.h>

using namespace korvel;

TEST_CASE("an untouched document prints back byte for byte") {
    // In the fourth text, the keys a.b and a.c belong to one table, but x stands between them.
    // Writing them back in place needs the positions of the items, not just the tree.
    const std::string texts[] = {
        "",
        "\n\n# only a comment",
        "\xef\xbb\xbf# mark\r\nmodel = 'a'\r\n\r\n[ a . \"b c\" ] # header\r\n x=1\r\n",
        "a . b = 1\nx = 2\na.c = [ 1,\n  2, # two\n]\n\n[a.d]\n\n# end of a.d\n",
        "t = { a.b = 1, x = 2 , a.c = {} }\n[[p]]\n[p.q]\n[[p]] \n\t[p.q]\nlast = "
        "\"\"\"\nx\"\"\"\"",
        "t = {\n  a = 1, # one\n  b = 2,\n}\nempty = [ # none\n]\n[z.y]\n[x]\n[z]\nk=1",
    };
    for (const auto& text : texts) {
        const auto document = toml::parse(text);
        const auto copy = document;
        CHECK(document.text() == text);
        CHECK(copy.text() == text);
    }
}

TEST_CASE("values are read only as their own type") {
    const auto document = toml::parse(R"(
        escaped = "\x41\u00e9\U0001F600\e\t\"\\"
        lines = """
one \
    two
three""""
        literal = 'C:\new'
        hex = 0xff_ff
        least = -9223372036854775808
        time = 1979-05-27 07:32
        on = true
        "a b".'c.d' = { e.f = [1, { g = 'deep' }], }
    )");
    const auto& root = document.root();

    CHECK(root["escaped"].string() == "Aé😀\x1b\t\"\\");
    // The backslash at the end of a line removes the line end and the blanks after it. Of the four
    // closing quotes, the first belongs to the text.
    CHECK(root["lines"].string() == "one two\nthree\"");
    CHECK(root["literal"].string() == "C:\\new");
    CHECK(root["hex"].integer() == 65535);
    CHECK(root["least"].integer() == std::numeric_limits<std::int64_t>::min());
    CHECK(root["time"].kind() == toml::Kind::date_time);
    CHECK(root["on"].boolean() == true);
    CHECK(root["a b"]["c.d"]["e"]["f"].items().back()["g"].string() == "deep");

    CHECK(root["on"].string() == std::nullopt);
    CHECK(root["hex"].boolean() == std::nullopt);
    CHECK_FALSE(root["literal"]["no"]["such"].exists());
}

TEST_CASE("invalid TOML is refused with its position, but without its text") {
    struct Case {
        std::string text;
        int line, column;
    };
    // Columns count characters, not bytes: in "'é' = secret", the value starts at 7, though é
    // takes two bytes in UTF-8 and a count of bytes would give 8. An array without an end is
    // reported where it opens. 9223372036854775808 is one more than the largest 64-bit integer.
    const Case cases[] = {
        {"é = 1", 1, 1},
        {"'é' = secret", 1, 7},
        {"secret = 1\nsecret = 2", 2, 1},
        {"a = 'secret\n", 1, 5},
        {"a = \"\\q secret\"", 1, 6},
        {"a = 1 secret", 1, 7},
        {"a = 01", 1, 5},
        {"a = 9223372036854775808", 1, 5},
        {"a = 1979-02-29", 1, 5},
        {"# a\rb", 1, 4},
        {"a = '\xff'", 1, 6},
        {"a = [1, 2", 1, 5},
        {"a = { b = 1, b.c = 2 }", 1, 14},
        // Tables that have already been defined.
        {"[a]\n[a]", 2, 1},
        {"a.b = 1\n[a]", 2, 1},
        {"[a.b]\n[a]\nb.c = 1", 3, 1},
        {"a = [{}]\n[[a]]", 2, 1},
        {"a = {}\n[a.b]", 2, 1},
    };
    for (const auto& [text, line, column] : cases) {
        CAPTURE(text);
        try {
            toml::parse(text);
            FAIL_CHECK("accepted");
        } catch (const toml::ParseError& error) {
            CHECK(error.line == line);
            CHECK(error.column == column);
            CHECK(error.message().starts_with(fmt::format("第 {} 行第 {} 个字符：", line, column)));
            CHECK_FALSE(error.message().contains("secret"));
        }
    }
}

TEST_CASE("nesting is limited, so that no file can exhaust the stack") {
    const auto repeated = [](std::string_view part, int times) {
        std::string text;
        for (int i = 0; i < times; ++i) text += part;
        return text;
    };
    // A hundred levels must be accepted, but a million must end in a ParseError, whether they come
    // from arrays, inline tables, the name in a header or a dotted key.
    CHECK_NOTHROW(toml::parse("a = " + repeated("[", 100) + repeated("]", 100)));
    CHECK_THROWS_AS(toml::parse("a = " + repeated("[", 1'000'000)), toml::ParseError);
    CHECK_THROWS_AS(toml::parse("a = " + repeated("{a=", 1'000'000)), toml::ParseError);
    CHECK_THROWS_AS(toml::parse("[a" + repeated(".a", 1'000'000) + "]"), toml::ParseError);
    CHECK_THROWS_AS(toml::parse(repeated("a.", 1'000'000) + "a = 1"), toml::ParseError);
}

TEST_CASE("an edit changes its own lines only") {
    using Root = toml::Item&;
    struct Case {
        std::string before;
        std::function<void(Root)> edit;
        std::string after;
    };
    // A blank line decides where a comment belongs. "# Tools" directly above [a] goes with that
    // header, so z = 3 is written between it and "# Mine.". A new key in a dotted table repeats
    // the whole name: p.a.y directly follows p.a.x, before z, because it takes the highest number
    // found within p.a.
    const Case cases[] = {
        // Keys.
        {"# mine\nmodel  =  'a'  # why\nx = 1\n", [](Root root) { root.set("model", "b\n"); },
         "# mine\nmodel  =  \"b\\n\"  # why\nx = 1\n"},
        {"# keep\nx = 1 # go\n# keep too\ny = 2\n", [](Root root) { root.remove("x"); },
         "# keep\n# keep too\ny = 2\n"},
        {"x = 1\r\n[a]\r\nb = 1", [](Root root) { root["a"].set("c d", true); },
         "x = 1\r\n[a]\r\nb = 1\r\n\"c d\" = true"},
        {"t = { a = 1 }\n", [](Root root) { root["t"].set("b", toml::array({"x", 2})); },
         "t = { a = 1, b = [\"x\", 2] }\n"},
        {"t = { a = 1, b = 2, }\n", [](Root root) { root["t"].remove("a"), root["t"].remove("b"); },
         "t = {}\n"},

        // New root keys stand above the first header.
        {"x = 1\n# y = 2\n\n[a]\n", [](Root root) { root.set("z", 3); },
         "x = 1\n# y = 2\nz = 3\n\n[a]\n"},
        {"# Mine.\n\n# Tools\n[a]\n", [](Root root) { root.set("z", 3); },
         "# Mine.\nz = 3\n\n# Tools\n[a]\n"},
        {"[a]\n", [](Root root) { root.set("z", 3); }, "z = 3\n\n[a]\n"},

        // A new table stands after the other tables of its parent. The parent gets a header only if
        // it has keys of its own.
        {"[p.a]\nx = 1\n\n# Other\n[o]\n",
         [](Root root) { root.ensure_parent("p").ensure_table("b").set("y", 2); },
         "[p.a]\nx = 1\n\n[p.b]\ny = 2\n\n# Other\n[o]\n"},
        {"x = 1\n# end", [](Root root) { root.ensure_parent("p").ensure_table("b").set("y", 2); },
         "x = 1\n# end\n\n[p.b]\ny = 2"},
        {"[o]\n\n[p.a.headers]\nx = 1\n", [](Root root) { root["p"]["a"].set("y", 2); },
         "[o]\n\n[p.a]\ny = 2\n\n[p.a.headers]\nx = 1\n"},
        {"p.a.x = 1\nz = 1\n", [](Root root) { root["p"]["a"].set("y", 2); },
         "p.a.x = 1\np.a.y = 2\nz = 1\n"},
        {"# top\n[a]\nx = 1\n\n# about b\n[b]\n\n# about a.c\n[a.c]\n# inside\ny = 1\n# "
         "inside\n\n[d]\n",
         [](Root root) { root.remove("a"); }, "# top\n\n# about b\n[b]\n\n# about a.c\n\n[d]\n"},
        {"[s]\ncommand = 'x'\n\n[s.env]\nKEY = '1'\n\n[t]\n",
         [](Root root) { root["s"].set("env", toml::inline_table({{"KEY", "2"}, {"a b", ""}})); },
         "[s]\ncommand = 'x'\nenv = { KEY = \"2\", \"a b\" = \"\" }\n\n[t]\n"},
        {"[p.a]\n# gone\nx = 1\n\n[o]\n# stays\n\n[p.a.headers]\ny = 1\n",
         [](Root root) {
             // This also removes [p.a.headers], although it stands after [o], while the comment
             // under [o] stays.
             root["p"]["a"].clear();
             root["p"]["a"].set("z", 1);
         },
         "[p.a]\nz = 1\n\n[o]\n# stays\n"},

        // Arrays of tables.
        {"", [](Root root) { root.ensure_table("s").ensure_array_of_tables("c"); }, "[s]\n"},
        {"[[s.c]]\npath = 'a' # one\n\n# two\n[[s.c]]\npath = 'b'\n[s.c.d]\n\n[[s.c]]\npath='c'\n",
         [](Root root) {
             auto& tables = root["s"]["c"];
             // [s.c.d] belongs to the last [[s.c]] before it, the one with path 'b', so it goes
             // too. The comment above the removed header stays, because the line before it does.
             tables.remove_if([](const auto& table) { return table["path"].string() == "b"; });
             tables.append_table().set("path", "d");
         },
         "[[s.c]]\npath = 'a' # one\n\n# two\n\n[[s.c]]\npath='c'\n\n[[s.c]]\npath = \"d\"\n"},
    };
    for (const auto& [before, edit, after] : cases) {
        auto document = toml::parse(before);
        edit(document.root());
        CHECK(document.text() == after);
    }
}

TEST_CASE("a hidden item is restored unchanged, even if its placeholder has moved") {
    struct Case {
        // `hidden` is the text of `before` once `key` is replaced. `moved` is a text that contains
        // the placeholder, perhaps elsewhere, and `after` is the result of putting the item back
        // there.
        std::string before, hidden, moved, after;
    };
    // The new place decides how the item is written. A table put into an inline table becomes one
    // too: [a.key.z] with y = 1 turns into { z = { y = 1 } }. Dotted keys come back below the
    // header [key], which stands after x = 1, because x would otherwise become a key of that
    // table.
    const Case cases[] = {
        {"# above\nkey  = 'k' # old: j\nx = 1\n", "# above\nkey  = \"?\"\nx = 1\n",
         "# above\nkey  = \"?\" # new\nx = 1\n", "# above\nkey  = 'k' # old: j # new\nx = 1\n"},
        {"a = [ { key = [1,2] } ]\n", "a = [ { key = \"?\" } ]\n", "b = [\"?\"]\n",
         "b = [[1,2]]\n"},
        // Here, `key` is a table or an array of tables.
        {"[a]\nx = 1\n\n# about\n[ a.key ] # k\ny = 1\n[a.key.z]\n\n[b]\n",
         "[a]\nx = 1\nkey = \"?\"\n\n# about\n\n[b]\n",
         "[a]\nx = 1\nkey = \"?\"\n\n# about\n\n[b]\n",
         "[a]\nx = 1\n[ a.key ] # k\ny = 1\n[a.key.z]\n\n# about\n\n[b]\n"},
        {"[[a]]\n[a.key.z]\ny = 1\n[[a]]\n", "[[a]]\nkey = \"?\"\n[[a]]\n", "i = { k = \"?\" }\n",
         "i = { k = { z = { y = 1 } } }\n"},
        {"[b.key]\n\n[c]\n", "[b]\nkey = \"?\"\n\n[c]\n", "t.u = \"?\"\n[c]\n", "[t.u]\n[c]\n"},
        {"key.a = 1\nx = 1\nkey.b = 2\n", "key = \"?\"\nx = 1\n", "key = \"?\"\nx = 1\n",
         "x = 1\n\n[key]\na = 1\nb = 2\n"},
        {"[[key]]\nx = 1\n\n[[key]]\n", "key = \"?\"\n", "[t]\nkey = \"?\"\n",
         "[t]\n[[t.key]]\nx = 1\n\n[[t.key]]\n"},
    };
    for (const auto& [before, hidden, moved, after] : cases) {
        auto document = toml::parse(before);
        std::vector<toml::Item> items;
        document.root().walk([&](toml::Item& item) {
            if (item.key() == "key") items.push_back(item.replace("?"));
            // Once replaced, the item is "?" and the result is false, so the walk doesn't go into
            // it. For a table or an array, string() gives nothing, which differs from "?", so
            // these are entered.
            return item.string() != "?";
        });
        REQUIRE(items.size() == 1);
        CHECK(document.text() == hidden);

        auto edited = toml::parse(moved);
        edited.root().walk([&](toml::Item& item) {
            if (item.string() != "?") return true;
            item.put_back(items[0]);
            // Don't go into the restored item, where a string "?" of its own would be taken for a
            // placeholder.
            return false;
        });
        CHECK(edited.text() == after);
    }
}

TEST_CASE("an edit that can't be made is refused and does nothing") {
    auto document = toml::parse("x = 1\n[[a]]\n");
    auto& root = document.root();
    CHECK_THROWS_AS(root["missing"].set("x", 1), std::logic_error);
    CHECK_THROWS_AS(root["missing"].replace("x"), std::logic_error);
    CHECK_THROWS_AS(root["x"].set("y", 1), std::logic_error);
    // This table exists, but it is an element of an array of tables and has no key of its own, so
    // `exchange` refuses to replace it.
    CHECK_THROWS_AS(root["a"].items().front().replace("x"), std::logic_error);
    CHECK_FALSE(root.remove("missing"));
    CHECK(document.text() == "x = 1\n[[a]]\n");
}
