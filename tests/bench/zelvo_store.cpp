/*
 * Compares Korvel's `accept_turn` with plain SQLite statements that write similar rows to the same
 * database file. The store creates the file, and a first accepted turn comes before the plain
 * statements, which refer to its workspace and thread. One counter numbers the turns of both, so
 * no number is used twice.
 */
#include <sqlite3.h>

#include "base/files.h"
#include "bench/bench.h"
#include "commands/zelvo/zelvo_store/queue.h"
#include "commands/zelvo/zelvo_store/schema.h"
#include "commands/zelvo/zelvo_store/turns.h"

namespace korvel::bench {

namespace {

using namespace desktop_lib::commands;

// `number` becomes the operation's id, so each call needs a new one to be a new turn.
zelvo_store::AcceptTurnInput turn(int number, int thread) {
    return {.client_operation_id = std::to_string(number),
            .device_id = "phone",
            .thread_id = fmt::format("thread {}", thread),
            .project_id = "project",
            .workspace_id = "workspace",
            .workspace_kind = "shared_local",
            .root_ref = "/home/me/project",
            .runtime_cwd = "/home/me/project",
            .billing_scope_id = "scope",
            .prompt = "Why does the test of the parser fail on the third line?"};
}

// Writes the same rows as `accept_turn` with plain SQLite, to show what Korvel's own code costs.
class PlainTurns {
 public:
    // Prepares the statements once, in the order in which `add` runs them. The tables must already
    // exist, because SQLite looks them up while preparing.
    explicit PlainTurns(const std::string& path) {
        sqlite3_open(path.c_str(), &connection_);
        // These settings belong to the connection, not to the file. FULL makes SQLite flush to the
        // disk at each commit, which is a large part of the cost of a small transaction.
        run("PRAGMA synchronous = FULL; PRAGMA foreign_keys = ON;");
        for (const auto* sql : {
                 "BEGIN IMMEDIATE",
                 "UPDATE zelvo_workspaces SET updated_at = ?1 WHERE workspace_id = 'workspace'",
                 "INSERT INTO zelvo_operations VALUES ('operation ' || ?1, ?1, 'plain', 'thread 0',"
                 " 'turn.submit', '{\"artifactIds\":[],\"attachmentPaths\":[],\"billingScopeId\":"
                 "\"scope\",\"effort\":null,\"model\":null,\"prompt\":\"Why does the test of the "
                 "parser fail on the third line?\"}', 'accepted', 'none', 'queued', NULL, ?1, 1, "
                 "1)",
                 "INSERT INTO zelvo_timeline_events VALUES ('thread 0', 'plain', ?1,"
                 " 'operation ' || ?1, 'user.message', '{\"artifactIds\":[],\"attachmentCount\":0,"
                 "\"clientOperationId\":\"1\",\"text\":\"Why does the test of the parser fail on "
                 "the third line?\"}', 1)",
                 "UPDATE zelvo_threads SET last_seq = ?1 WHERE thread_id = 'thread 0'",
                 "COMMIT",
             }) {
            // SQLite writes the pointer into the new element during this call, so it doesn't
            // matter that the vector may move its elements later.
            sqlite3_prepare_v2(connection_, sql, -1, &statements_.emplace_back(), nullptr);
        }
    }
    ~PlainTurns() {
        // Statements go first: `sqlite3_close` refuses to close a connection that still has some.
        std::ranges::for_each(statements_, sqlite3_finalize);
        sqlite3_close(connection_);
    }

    // Runs the whole transaction with `number` as ?1, so 7 writes "operation 7" and event 7. BEGIN
    // and COMMIT have no parameter, so binding has no effect there. Without the reset, the
    // statement couldn't be bound again for the next turn.
    void add(int number) {
        for (auto* statement : statements_) {
            sqlite3_bind_int(statement, 1, number);
            if (sqlite3_step(statement) != SQLITE_DONE) {
                throw Failure(sqlite3_errmsg(connection_));
            }
            sqlite3_reset(statement);
        }
    }

 private:
    void run(const char* sql) { sqlite3_exec(connection_, sql, nullptr, nullptr, nullptr); }

    sqlite3* connection_ = nullptr;
    std::vector<sqlite3_stmt*> statements_;
};

}  // namespace

void zelvo_store() {
    // Measure on a disk. The system's temporary folder may be in memory, so use the current folder.
    const files::TemporaryFolder folder(".", "bench-");
    const auto path = folder.path() / "zelvo.sqlite";
    const zelvo_store::Store store(zelvo_store::open(path));
    int number = 0;
    accept_turn(store, turn(++number, 0));

    {
        // The block closes this second connection before Korvel's own code is measured.
        PlainTurns plain(path);
        measure("a turn's rows by plain SQLite", [&] { plain.add(++number); });
    }
    // Uses thread 1, because the plain statements have changed the last event number of thread 0.
    measure("the same as an accepted turn", [&] { accept_turn(store, turn(++number, 1)); });
}

}  // namespace korvel::bench
