#include "bridge/commands.h"

#include <doctest/doctest.h>

#include "shell/headless/headless_shell.h"

using namespace desktop_lib;

namespace {

struct Note {
    std::string text;
    std::optional<std::int64_t> revision;
    static constexpr auto fields = std::tuple{json::required("text", &Note::text),
                                              json::optional("revision", &Note::revision)};
};

std::string save_note(App&, const std::string& id, const Note& note) {
    if (id == "full") throw Failure("磁盘已满");
    return id + ":" + note.text;
}
Task<Note> find_note(std::string id, std::optional<std::string> in) {
    co_await sleep_for(std::chrono::microseconds(10));
    co_return Note{id + in.value_or("?"), 7};
}
void lose_job() {
    throw std::runtime_error("out of luck");
}

std::string answer_to(const std::string& name, std::optional<json::Value> arguments) {
    static const Commands commands = [] {
        Commands commands;
        commands.in_order("save_note", save_note, "id", "note");
        commands.in_background("find_note", find_note, "id", "in");
        commands.in_background("lose_job", lose_job);
        commands.set_unexpected_error_text("lose_job", "任务失败: {}");
        return commands;
    }();
    std::string outcome;
    shell::HeadlessShell shell({.main_window = {.label = "main"}}, {});
    App app(shell, {});
    const auto end = [&](std::string text) {
        outcome = std::move(text);
        shell.exit(0);
    };
    shell.call({.window = "main",
                .name = name,
                .arguments = std::move(arguments),
                .resolve = end,
                .reject = [&](const json::Value& why) { end("! " + *why.string()); }});
    shell.run({.command = [&](shell::Call call) { return commands.call(app, std::move(call)); }});
    return outcome;
}

}  // namespace

TEST_CASE("a command gets its arguments by name, and every call has one answer") {
    struct Case {
        std::string name;
        std::string_view arguments;
        std::string expected;
    };
    const Case cases[] = {
        {"save_note", R"({"id":"a","note":{"text":"x"},"more":1})", R"("a:x")"},
        {"save_note", R"({"id":"full","note":{"text":"x"}})", "! 磁盘已满"},
        {"save_note", R"({"note":{}})",
         "! invalid args `id` for command `save_note`: command save_note missing required key id"},
        {"save_note", R"({"id":"a","note":{}})",
         "! invalid args `note` for command `save_note`: missing field `text`"},
        {"find_note", R"({"id":"a","in":null})", R"({"text":"a?","revision":7})"},
        {"find_note", R"({"id":"a","in":"b"})", R"({"text":"ab","revision":7})"},
        {"find_note", R"([])",
         "! invalid args `id` for command `find_note`: command find_note missing required key id"},
        {"lose_job", "{}", "! 任务失败: out of luck"},
        {"Save_note", "{}", "! Command Save_note not found"},
        {"save_not", "{}", "! Command save_not not found"},
        {"", "{}", "! Command  not found"},
    };
    for (const auto& [name, arguments, expected] : cases) {
        CAPTURE(name);
        CAPTURE(arguments);
        CHECK(answer_to(name, json::parse(arguments)) == expected);
    }
    CHECK(answer_to("find_note", std::nullopt) ==
          "! invalid args `id` for command `find_note`: command find_note expected a value for key "
          "id "
          "but the IPC call used a bytes payload");
    CHECK(answer_to("lose_job", std::nullopt) == "! 任务失败: out of luck");
}

TEST_CASE("the page's contract names arguments, results and events") {
    Commands commands;
    commands.in_order("save_note", save_note, "id", "note");
    commands.in_background("find_note", find_note, "id", "in");
    commands.event(Event<Note>{"note-changed"});
    const auto contract = commands.contract();
    for (const std::string_view line : {
             "export interface Note {\n  text: string;\n  revision: number | null;\n}",
             "  save_note: { arguments: { id: string; note: Note }; result: string };",
             "  find_note: { arguments: { id: string; in?: string | null }; result: Note };",
             "  \"note-changed\": Note;",
             "  find_note: [\"id\", \"in\"],",
         }) {
        CAPTURE(line);
        CHECK(contract.contains(line));
    }
}
