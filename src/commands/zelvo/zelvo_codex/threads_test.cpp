#include "commands/zelvo/zelvo_codex/threads.h"

#include <doctest/doctest.h>
#include <fcntl.h>
#include <sys/file.h>

#include "base/descriptor.h"
#include "base/sqlite.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace commands::zelvo_codex;

namespace {

const Projects project_a = {{"p", "/a"}};

struct CodexHome : TestHome {
    const Path state_db = path() / "100% mine.sqlite";
    sqlite::Database database = sqlite::Database::open(state_db, std::chrono::seconds(1));

    std::string ids(const Projects& projects = project_a) const {
        std::string ids;
        for (const auto& thread : list_codex_threads(state_db, projects)) {
            ids += thread.codex_thread_id + " ";
        }
        return ids;
    }
};

constexpr auto newest_schema =
    "CREATE TABLE threads (id, title, name, preview, cwd, rollout_path, updated_at DEFAULT 1, "
    "updated_at_ms DEFAULT 0, recency_at_ms DEFAULT 0, archived DEFAULT 0, archived_at, "
    "thread_source, source);";

// Returns the record of a turn's start. If `end` isn't empty, a record of this type follows, which
// ends the turn.
std::string turn(std::string_view end = "") {
    std::string lines;
    for (const auto type : {std::string_view("task_started"), end}) {
        if (type.empty()) continue;
        lines +=
            fmt::format(
                R"({{"timestamp":"2026-01-01T00:00:00Z","type":"event_msg","payload":{{"type":"{}"}}}})",
                type) +
            "\n";
    }
    return lines;
}

}  // namespace

TEST_CASE("a folder belongs to the innermost project around it") {
    const Projects projects = {
        {" outer ", " /a/ "}, {"inner", "/a/b"}, {"twin", "/a//b"}, {"blank", "  "}};
    const std::pair<std::string, std::string> cases[] = {
        {"/a/b/c", "inner"}, {" /a/b ", "inner"}, {"/a/bc", " outer "}, {"/ab", "-"}, {"", "-"},
    };
    for (const auto& [cwd, expected] : cases) {
        CAPTURE(cwd);
        CHECK(project_for_cwd(cwd, projects).value_or("-") == expected);
    }
}

TEST_CASE("only the user's own conversations in the projects are listed, the newest first") {
    const CodexHome codex;
    codex.database.run_script(newest_schema);
    codex.database.run_script(R"(
        INSERT INTO threads (id, title, cwd, source, thread_source, recency_at_ms) VALUES
            ('app', 't', '/a/x', 'vscode', NULL, 9), ('json', 't', '/a', ' {"custom":1}', ' ', 8),
            ('script', 't', '/a', 'exec', 'user', 7), ('agent', 't', '/a', 'cli', ' subagent ', 7),
            ('aside', 't', '/a', 'cli', 'tui_side_chat', 7),
            ('other', 't', '/a', '{"subagent":1}', NULL, 7), ('unknown', 't', '/a', NULL, NULL, 7),
            ('outside', 't', '/b', 'cli', NULL, 7), ('nameless', ' ', '/a', 'cli', NULL, 7);
        INSERT INTO threads (id, name, title, preview, cwd, source, archived, updated_at_ms) VALUES
            ('named', ' ', ' Title ', 'p', '/a', 'cli', 0, 5), ('archived', 't', 't', 't', '/a', 'cli', 1, 6);)");
    CHECK(codex.ids() == "app json named ");
    CHECK(codex.ids({}) == "");

    const auto scope = codex_thread_scope(codex.state_db, project_a, "named");
    CHECK((!scope && "it has no rollout file"));
    codex.database.run("UPDATE threads SET rollout_path = '/r'");
    const auto named = codex_thread_scope(codex.state_db, project_a, "named");
    REQUIRE(named);
    CHECK((named->title == "Title" && named->cwd == "/a" && named->updated_at_ms == 5));
    CHECK(codex_thread_scope(codex.state_db, project_a, "archived"));
    for (const auto* id : {"script", "outside", "gone", " "}) {
        CAPTURE(id);
        CHECK_FALSE(codex_thread_scope(codex.state_db, project_a, id));
    }
}

TEST_CASE("a database of an older Codex is read too") {
    const CodexHome codex;
    codex.database.run_script(R"(
        CREATE TABLE threads (id, title, cwd, rollout_path, updated_at, archived, archived_at);
        INSERT INTO threads VALUES ('old', 't', '/a', '/r', 1, 0, 0), ('new', 't', '/a', '/r', 2, 0, 0),
            ('archived', 't', '/a', '/r', 3, 1, 4);)");
    CHECK(codex.ids() == "new old ");
    CHECK(codex_thread_scope(codex.state_db, project_a, "old")->updated_at_ms == 1000);
    CHECK(codex_thread_facts(codex.state_db, {"archived"}).by_id.at("archived").archived_at_ms ==
          4000);
    CHECK(running_codex_threads(codex.state_db).empty());
}

TEST_CASE("facts tell a missing thread from a database that can't be read") {
    const CodexHome codex;
    CHECK_FALSE(codex_thread_facts(codex.state_db, {"a"}).complete);
    codex.database.run_script(newest_schema);
    codex.database.run_script(R"(
        INSERT INTO threads (id, title, archived, archived_at, updated_at_ms, updated_at) VALUES
            ('a', NULL, 0, 7, 0, 1), ('b', 'B', 1, 0, 5000, 1), ('c', 'C', 1, 0, 0, 0);)");
    const auto [facts, complete] = codex_thread_facts(codex.state_db, {"a", "b", "c", "gone"});
    CHECK(complete);
    CHECK(facts.size() == 3);
    CHECK((facts.at("a").title == "" && !facts.at("a").archived_at_ms));
    CHECK((facts.at("b").title == "B" && facts.at("b").archived_at_ms == 5000));
    CHECK_FALSE(facts.at("c").archived_at_ms);

    CHECK(codex_thread_facts("", {}).complete);
    files::rename(codex.state_db, codex / "a?.sqlite");
    CHECK_FALSE(codex_thread_facts(codex / "a?.sqlite", {"a"}).complete);
    CHECK_FALSE(codex_thread_facts(codex.path(), {"a"}).complete);
}

TEST_CASE("a thread runs while its file is fresh and its last turn has not ended") {
    const CodexHome codex;
    codex.database.run_script(newest_schema);
    const std::pair<std::string, std::string> files[] = {{"running", turn()},
                                                         {"done", turn("task_complete")},
                                                         {"aborted", turn("turn_aborted")},
                                                         {"empty", ""}};
    for (const auto& [id, lines] : files) {
        codex.write(id, lines);
        codex.database.run(
            "INSERT INTO threads (id, title, cwd, source, rollout_path) VALUES (?1, ?1, '/a', "
            "'cli', ?2)",
            {id, (codex / id).native()});
        CAPTURE(id);
        CHECK(codex_thread_running(codex.state_db, id) == (id == "running"));
    }
    const auto running = running_codex_threads(codex.state_db);
    REQUIRE(running.size() == 1);
    CHECK(running.front().codex_thread_id == "running");

    const auto rollout = (codex / "running").native();
    const auto changed = files::info(rollout)->modified_ns / 1'000'000;
    CHECK(thread_status_of(rollout, changed + 600'000, "running") == CodexThreadStatus::running);
    CHECK(thread_status_of(rollout, changed + 600'001, "running") == CodexThreadStatus::idle);
}

TEST_CASE("the lock file tells whether another program holds the thread") {
    const CodexHome codex;
    codex.database.run_script(newest_schema);
    codex.write("r", turn());
    codex.database.run("INSERT INTO threads (id, rollout_path) VALUES ('busy', ?1)",
                       {(codex / "r").native()});
    codex.write("thread-writer-locks/busy.lock", "");
    codex.write("thread-writer-locks/idle.lock", "");
    const auto state = [&](const char* id) {
        return codex_writer_state(codex.path(), codex.state_db, id);
    };
    using enum CodexWriterState;
    for (const auto* id : {"busy", "idle", "free"}) CHECK(state(id) == writable);
    for (const auto* id : {"../x", "a/b", "a\\b", " "}) CHECK(state(id) == unknown);

    const Descriptor busy(::open((codex / "thread-writer-locks/busy.lock").c_str(), O_RDWR));
    const Descriptor idle(::open((codex / "thread-writer-locks/idle.lock").c_str(), O_RDWR));
    REQUIRE((flock(busy.number(), LOCK_EX) == 0 && flock(idle.number(), LOCK_EX) == 0));
    CHECK(state(" busy ") == local_running);
    CHECK(state("idle") == local_writer_idle);
}
