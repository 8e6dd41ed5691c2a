#include "base/toml/document.h"

#include <doctest/doctest.h>

using namespace korvel;

TEST_CASE("an untouched document prints back byte for byte") {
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

TEST_CASE("an edit changes only its own lines") {
    using Root = toml::Item&;
    struct Case {
        std::string before;
        std::function<void(Root)> edit;
        std::string after;
    };
    const Case cases[] = {
        {"# mine\nmodel  =  'a'  # why\nx = 1\n", [](Root root) { root.set("model", "b"); },
         "# mine\nmodel  =  \"b\"  # why\nx = 1\n"},
        {"x = 1\n\n[a]\n", [](Root root) { root.set("y", true); }, "x = 1\ny = true\n\n[a]\n"},
        {"# Mine.\n\n# Tools\n[a]\n", [](Root root) { root.set("y", 2); },
         "# Mine.\ny = 2\n\n# Tools\n[a]\n"},
        {"# keep\nx = 1 # go\ny = 2\n", [](Root root) { root.remove("x"); }, "# keep\ny = 2\n"},
    };
    for (const auto& [before, edit, after] : cases) {
        auto document = toml::parse(before);
        edit(document.root());
        CHECK(document.text() == after);
    }
}
