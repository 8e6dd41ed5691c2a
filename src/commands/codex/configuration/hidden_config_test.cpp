#include "commands/codex/configuration/hidden_config.h"

#include <doctest/doctest.h>

#include "base/files.h"

using namespace desktop_lib;
using commands::codex::HiddenConfig;

namespace {

// Shortens the placeholders in a text: "••••:korvel:0" becomes "?0".
std::string short_marks(std::string text) {
    constexpr std::string_view mark = "••••:korvel:";
    for (auto at = text.find(mark); at != text.npos; at = text.find(mark)) {
        text.replace(at, mark.size(), "?");
    }
    return text;
}

std::string long_marks(std::string_view text) {
    std::string result;
    for (const char c : text) (c == '?') ? result += "••••:korvel:" : result += c;
    return result;
}

}  // namespace

TEST_CASE("secrets come back to wherever their placeholders stand after an edit") {
    struct Case {
        std::string before, shown, edited, after;
    };
    const Case cases[] = {
        // Placeholders are numbered from the top, first those for values, then those in comments.
        // Values that the user doesn't edit stay as they were written.
        {"# api_key = sk-1 \n[p.a]\nexperimental_bearer_token  =  'sk-2'  # old: 'sk-3'\n"
         "http_headers = { Authorization = \"sk-4\", b = 1 }\n",
         "# api_key = \"?2\" \n[p.a]\nexperimental_bearer_token  =  \"?0\"\n"
         "http_headers = { Authorization = \"?1\", b = 1 }\n",
         "# api_key = \"?2\" \n[p.a]\nexperimental_bearer_token  =  \"?0\"\n"
         "http_headers = { Authorization = \"?1\", b = 2 }\n",
         "# api_key = sk-1 \n[p.a]\nexperimental_bearer_token  =  'sk-2'  # old: 'sk-3'\n"
         "http_headers = { Authorization = \"sk-4\", b = 2 }\n"},
        // One key is renamed and its value copied, one value is overwritten, and one is deleted.
        {"a_token = 'a'\nb_token = 'b'\nc_token = 'c'\n",
         "a_token = \"?0\"\nb_token = \"?1\"\nc_token = \"?2\"\n",
         "[x]\ny = [\"?0\", \"?0\"]\nb_token = \"new\"\n",
         "[x]\ny = ['a', 'a']\nb_token = \"new\"\n"},
        // One secret moves into a comment, another one out of it.
        {"a_token = 'a'\n# b_token = \"b\" # c\n", "a_token = \"?0\"\n# b_token = \"?1\" # c\n",
         "#a_token = \"?0\"\nb_token = \"?1\" # c\n", "#a_token = 'a'\nb_token = \"b\" # c\n"},
        // Comments needn't be TOML: words may follow a value, or the value is missing.
        {"# env = { A = \"x\" } only b_token = 'b', at home\n# needs A_KEY=, or a login\nc = 1\n",
         "# env = \"?0\" only b_token = \"?1\", at home\n# needs A_KEY=, or a login\nc = 1\n",
         "# env = \"?0\" only b_token = \"?1\", at home\n# needs A_KEY=, or a login\nc = 2\n",
         "# env = { A = \"x\" } only b_token = 'b', at home\n# needs A_KEY=, or a login\nc = 2\n"},
        // Secrets can also be numbers, arrays and tables.
        {"a.token = 5\nb_token = [\n  1,\n]\n[secrets]\nx = 1\n[secrets.y]\n\n[c]\n",
         "a.token = \"?0\"\nb_token = \"?1\"\nsecrets = \"?2\"\n\n[c]\n",
         "a.token = \"?0\"\nb_token = \"?1\"\nsecrets = \"?2\"\n\n[c]\nd = 1\n",
         "a.token = 5\nb_token = [\n  1,\n]\n[secrets]\nx = 1\n[secrets.y]\n\n[c]\nd = 1\n"},
        // A text that only looks like a placeholder comes back unchanged.
        {"x = '?1'\na_token = 'a'\n# b = \"?0\"\n", "x = \"?0\"\na_token = \"?1\"\n# b = \"?2\"\n",
         "x = \"?0\"\na_token = \"?1\"\n# b = \"?2\"\nc = 1\n",
         "x = '?1'\na_token = 'a'\n# b = \"?0\"\nc = 1\n"},
        // Secrets that are only a part of a text.
        {"args = [\"--api-key\", 'a b', '--token=a'] # it's\nurl = 'x://a/&key=c' # x://b/&key=d\n",
         "args = [\"--api-key\", '?0', '--token=?1'] # it's\nurl = 'x://a/&key=?2' # "
         "x://b/&key=?3\n",
         "args = [\"-v\", '--token=?1', '?0'] # it's\nurl = 'x://b/&key=?2' # x://b/&key=?3\n",
         "args = [\"-v\", '--token=a', 'a b'] # it's\nurl = 'x://b/&key=c' # x://b/&key=d\n"},
        // The page's text field removes every "\r". Saving adds them again.
        {"a_token = 'a'\r\n# b_token = 'b\r\nc = 1\r\n",
         "a_token = \"?0\"\r\n# b_token = \"?1\"\r\nc = 1\r\n",
         "a_token = \"?0\"\n# b_token = \"?1\"\nc = 2\n",
         "a_token = 'a'\r\n# b_token = 'b\r\nc = 2\r\n"},
    };
    for (const auto& [before, shown, edited, after] : cases) {
        const HiddenConfig hidden(toml::parse(long_marks(before)));
        CHECK(short_marks(hidden.text()) == shown);
        CHECK(short_marks(hidden.restore(hidden.text())) == before);
        CHECK(short_marks(hidden.restore(long_marks(edited))) == after);
    }
}

TEST_CASE("a placeholder that was changed, or that can't stand there, stops the edit") {
    const HiddenConfig hidden(toml::parse("a_token = 'a'\nb_token = [\n  1,\n]\n"));
    for (const auto* edited : {"x = \"?2\"", "x = \"?\"", "x = \"?0 \"", "x = \"?00\"",
                               "x = \"?99999999999999999999\"", "# x = \"?2\"", "# x = \"?1\""}) {
        CAPTURE(edited);
        CHECK_THROWS_AS(hidden.restore(long_marks(edited)), Failure);
    }
    CHECK(hidden.restore(long_marks("x = \"Bearer ?0\"")) == long_marks("x = \"Bearer ?0\""));
}

TEST_CASE("an edit of one line leaves all others of a file as they were") {
    for (const auto& file : std::filesystem::directory_iterator("tests/corpus/toml")) {
        CAPTURE(file.path().native());
        const auto text = files::read(file);
        const HiddenConfig hidden(toml::parse(text));
        CHECK_FALSE(hidden.text().contains("test-token"));
        const auto with_line = [](std::string_view text) {
            const auto start = text.find('\n') + 1;
            return fmt::format("{}# mine\n{}", text.substr(0, start), text.substr(start));
        };
        CHECK(hidden.restore(with_line(hidden.text())) == with_line(text));
    }
}
