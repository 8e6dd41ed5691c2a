/*
 * Times two reads that a phone's view of Codex needs: the list of threads from a full database,
 * and the history of one long thread from its file. Both get generated data in a temporary folder
 * below the current one. The data is written before the clock starts, so only reading it is
 * measured.
 */
#include "base/files.h"
#include "bench/bench.h"
#include "commands/zelvo/projection/rollout.h"
#include "commands/zelvo/zelvo_store/directory.h"
#include "commands/zelvo/zelvo_store/schema.h"

namespace korvel::bench {

namespace {

using namespace desktop_lib::commands;

// Creates one workspace with 1,000 threads, each with one finished operation. Joining the numbers
// with those up to 100 gives every thread 100 events: 1,000 × 100 = 100,000. The temporary table
// exists only in the connection that runs this script.
constexpr auto many_threads = R"(
    INSERT INTO zelvo_workspaces VALUES ('w', 'p', 'shared_local', '/code', NULL, 'ready', '{}', 1, 1);
    CREATE TEMP TABLE numbers AS WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1000) SELECT i FROM n;
    INSERT INTO zelvo_threads (thread_id, workspace_id, owner, epoch, last_seq, state, runtime_cwd, created_at, updated_at)
        SELECT 't' || i, 'w', 'idle', 'e', 100, 'idle', '/code', i, i FROM numbers;
    INSERT INTO zelvo_operations SELECT 'o' || i, 'c' || i, 'phone', 't' || i, 'turn.submit',
        '{"prompt":"Why does the test of the parser fail on the third line?"}', 'delivered', 'confirmed', 'succeeded',
        NULL, 1, i, i FROM numbers;
    INSERT INTO zelvo_timeline_events SELECT 't' || a.i, 'e', b.i, 'o' || a.i, 'codex.assistant-message',
        '{"text":"The third line has no end."}', 1 FROM numbers a, numbers b WHERE b.i <= 100;
)";

// Returns 20 MB of a conversation as Codex stores it, with nothing but the output of commands.
std::string long_conversation() {
    // Each output appears twice, once in each of the two records below, so a round adds a little
    // over 40,000 bytes. About 500 rounds reach 20 MB. The text has no characters that JSON would
    // need to escape, so it can be inserted as it is.
    const std::string output(20'000, 'x');
    std::string lines;
    while (lines.size() < 20'000'000) {
        lines += fmt::format(
            R"({{"type":"response_item","payload":{{"type":"function_call_output","output":"{0}"}}}})"
            "\n"
            R"({{"type":"event_msg","payload":{{"type":"item_completed","item":{{"type":"CommandExecution",)"
            R"("command":["ls"],"aggregated_output":"{0}"}}}}}})"
            "\n",
            output);
    }
    return lines;
}

}  // namespace

void zelvo_threads() {
    const files::TemporaryFolder folder(".", "bench-");
    const zelvo_store::Store store(zelvo_store::open(folder.path() / "zelvo.sqlite"));
    // Runs on the store's own connection, after `open`, because the script fills tables but
    // doesn't create them.
    store.database().run_script(many_threads);
    measure("the threads for a phone, of 1,000 with 100,000 events",
            [&] { directory_threads(store, "phone"); });

    const auto rollout = folder.path() / "rollout.jsonl";
    files::write_atomic(rollout, long_conversation());
    measure("the history of a Codex thread of 20 MB",
            [&] { zelvo_codex::project_rollout(rollout, {}); });
}

}  // namespace korvel::bench
