/*
 * Tests the shell's operations from a page's point of view: `talk` sends calls through a shell
 * without a screen and returns everything the page and the native code get, in order. Each `talk`
 * creates a new shell, so only the files in the TestHome carry over from one talk to the next. The
 * last test calls `renew` directly, because no page operation does so.
 */
#include <doctest/doctest.h>

#include "base/program.h"
#include "shell/headless/headless_shell.h"
#include "shell/launch_at_login.h"
#include "support/test_home.h"

using namespace korvel;

namespace {

// One call from a page. The operation is given without "plugin:", and the arguments are JSON text.
struct PageCall {
    std::string operation;
    std::string arguments = "{}";
    std::string window = "main";
};

// Makes these calls and returns what the page gets: the answers, rejections with "!" in front, and
// the events in between.
std::vector<std::string> talk(const TestHome& home, const std::vector<PageCall>& calls) {
    // Declared before the shell, because the shell's handlers hold a reference to it.
    std::vector<std::string> seen;
    shell::HeadlessShell shell(
        {.name = "Korvel",
         .version = "0.41.50",
         .identifier = "com.brellan.desktop",
         .data_folder = home / "data",
         .main_window = {.label = "main", .title = "Korvel"}},
        [&](std::string_view event, const std::string& payload, const auto&) {
            seen.push_back(fmt::format("to pages: {} {}", event, payload));
        });
    // These calls are made before `run` and wait there until the setup step has ended.
    for (const auto& [operation, arguments, window] : calls) {
        shell.call({
            .window = window,
            .name = "plugin:" + operation,
            .arguments = json::parse(arguments),
            .resolve = [&](const std::string& result) { seen.push_back(result); },
            .reject = [&](const json::Value& reason) { seen.push_back("!" + *reason.string()); },
        });
    }
    shell.run({
        .set_up = [&] { shell.exit(0); },
        .page_event =
            [&](const std::string& event, const json::Value& payload) {
                seen.push_back(fmt::format("to native code: {} {}", event, json::write(payload)));
            },
    });
    return seen;
}

}  // namespace

TEST_CASE("pages use the shell's operations") {
    TestHome home;
    using Seen = std::vector<std::string>;
    struct Case {
        PageCall call;
        Seen seen;
    };
    // The two refusals near the ends of the table differ: "window|hide" fails the check of the
    // grants, while "updater|check" passes it but has no entry in the tables of operations. The
    // folder dialog gives null because the shell without a screen answers as if the user had
    // cancelled.
    const Case cases[] = {
        {{"app|version"}, {R"("0.41.50")"}},
        {{"event|emit", R"({"event": "show-main", "payload": [1]})"},
         {"to native code: show-main [1]", "to pages: show-main [1]", "null"}},
        {{"window|set_title", R"({"title": "3 tasks"})"}, {"null"}},
        {{"window|title"}, {R"("Korvel")"}},
        {{"window|set_title", "{}"}, {"!missing field `title`"}},
        {{"window|hide"}, {"!Command plugin:window|hide not allowed by ACL"}},
        {{"store|get", R"({"file": "settings.json", "key": "a"})", "pet-overlay"},
         {"!Command plugin:store|get not allowed by ACL"}},
        {{"store|set", R"({"file": "../a.json", "key": "a", "value": 1})"},
         {R"(!"../a.json" is no name of a settings file)"}},
        {{"opener|open_url", R"({"url": "file:///etc/passwd"})"},
         {"!Not allowed to open file:///etc/passwd"}},
        {{"opener|open_url", R"({"url": "https://korvel.example", "with": "sh"})"},
         {"!Not allowed to open https://korvel.example"}},
        {{"dialog|open", R"({"directory": true, "title": "?"})"}, {"null"}},
        {{"updater|check"}, {"!Korvel's window can't do updater|check"}},
    };
    // Each case has its own shell, so the title "3 tasks" set in one case is "Korvel" again in the
    // next.
    for (const auto& [call, seen] : cases) {
        CAPTURE(call.operation);
        CHECK(talk(home, {call}) == seen);
    }
}

TEST_CASE("a settings file with automatic saving is written at each change") {
    TestHome home;
    // Both files are changed, and no call asks for "store|save", so a file on disk can only come
    // from automatic saving.
    talk(home, {
                   {"store|load", R"({"file": "power.json", "autoSave": true})"},
                   {"store|set", R"({"file": "power.json", "key": "awake", "value": true})"},
                   {"store|load", R"({"file": "session.json", "autoSave": false})"},
                   {"store|set", R"({"file": "session.json", "key": "session", "value": {}})"},
               });
    CHECK(home.read("data/power.json") == "{\n  \"awake\": true\n}");
    CHECK_FALSE(files::is_file(home / "data/session.json"));
}

TEST_CASE("launch at login starts this program hidden") {
    TestHome home;
    // The two talks use the same home, so the second one removes the entry that the first has
    // written.
    CHECK(talk(home, {{"autostart|is_enabled"}, {"autostart|enable"}, {"autostart|is_enabled"}}) ==
          std::vector<std::string>{"false", "null", "true"});
    // The line breaks around the command make sure that it is a whole line of the entry, with
    // nothing after "--autostart".
    CHECK(home.read(".config/autostart/com.brellan.desktop.desktop")
              .contains(fmt::format("\nExec=\"{}\" --autostart\n", program_path().string())));
    CHECK(talk(home, {{"autostart|disable"}, {"autostart|is_enabled"}}) ==
          std::vector<std::string>{"null", "false"});
}

TEST_CASE("launch at login follows the program to another folder, but keeps the user's changes") {
    const TestHome home;
    // The command that `renew` should write: the path of the running test program, in quotation
    // marks.
    const auto own = fmt::format("Exec=\"{}\" --autostart", program_path().string());
    const std::string old = R"(Exec="/before/korvel" --autostart)";
    struct Case {
        std::string before, after;
    };
    const auto unchanged = [](const std::string& entry) { return Case{entry, entry}; };
    // In the first two cases the command is a single quoted path with "--autostart", so the path
    // is replaced, even one with escaped characters, and the lines around it stay. The others stay
    // as they are: "Hidden=true" means that launch at login is off, the two with "env" have more
    // than one quoted path before the argument, and "--more" follows the argument.
    const Case cases[] = {
        {"Name=K\n" + old + "\nX-GNOME-Autostart-Delay=20\n",
         "Name=K\n" + own + "\nX-GNOME-Autostart-Delay=20\n"},
        {R"(Exec="/with \\"quotes\\" and %%/korvel" --autostart)", own},
        unchanged(old + "\nHidden=true\n"),
        unchanged(R"(Exec=env https_proxy=http://proxy "/before/korvel" --autostart)"),
        unchanged(R"(Exec="env" "https_proxy=http://proxy" "/before/korvel" --autostart)"),
        unchanged(old + " --more"),
    };
    for (const auto& [before, after] : cases) {
        CAPTURE(before);
        // The file is named after the identifier passed to `renew` below. Each case overwrites the
        // entry of the one before.
        home.write(".config/autostart/korvel.desktop", before);
        shell::launch_at_login::renew({.name = "Korvel", .identifier = "korvel"});
        CHECK(home.read(".config/autostart/korvel.desktop") == after);
    }
}
