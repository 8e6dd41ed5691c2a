/*
 * Runs `migrate_provider` on a small Codex home with an SQLite database and rollout files. The
 * tests cover a disk that fills up between two threads, a thread that was closed a moment ago, and
 * a program that ended with a thread open. Locks in Codex's lock folder play the part of open
 * threads, held by the test itself or by a child process.
 */
#include "commands/codex/threads/codex_migrate.h"

#include <doctest/doctest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/sqlite.h"
#include "base/times.h"
#include "commands/codex/threads/thread_moves.h"
#include "support/full_disk.h"
#include "support/test_home.h"

namespace desktop_lib::commands::codex_migrate {

using namespace std::chrono_literals;

namespace {

// Returns the text of a rollout file.
std::string rollout(std::string_view provider, std::size_t size) {
    // Only the first line names the provider. The second is filler that has to survive a move
    // unchanged, and sets the size of the file.
    return fmt::format(
        R"({{"type":"session_meta","payload":{{"id":"x","model_provider":"{}"}}}}{}{})", provider,
        "\n", std::string(size, 'x'));
}

// Creates Codex's database with threads of the provider "relay". The rollout file of each one is
// "<id>.jsonl" in Codex home.
sqlite::Database add_threads(const TestHome& home,
                             const std::map<std::string, std::size_t>& sizes) {
    files::make_folders(home / ".codex");
    auto database = sqlite::Database::open(home / ".codex/state_5.sqlite", 1s);
    // The table has no column for archived threads or models, so these moves also have to work
    // without them.
    database.run("create table threads (id text, rollout_path text, model_provider text)");
    for (const auto& [id, size] : sizes) {
        const auto file = fmt::format(".codex/{}.jsonl", id);
        home.write(file, rollout("relay", size));
        database.run("insert into threads values (?1, ?2, 'relay')", {id, (home / file).native()});
    }
    return database;
}

}  // namespace

TEST_CASE("a full disk leaves the rest of the threads for the next time") {
    // The small file fits into this room, and the large one is twice as big, so exactly one move
    // can succeed.
    constexpr std::size_t room = 1 << 20;
    const TestHome home;
    const auto database = add_threads(home, {{"small", 10}, {"large", 2 * room}});
    const auto left = [&] {
        return database.first<std::int64_t>(
            "select count(*) from threads where model_provider <> 'custom'");
    };

    {
        // The limit ends with this block, so the second attempt below has enough room.
        const FullDisk disk(room);
        try {
            migrate_provider("relay", "custom");
            FAIL("the disk was full");
        } catch (const Failure& failure) {
            CHECK(failure.message().starts_with("迁移失败(备份在 "));
            // This is the system's own text for a write beyond the largest file size allowed.
            CHECK(failure.message().ends_with("File too large"));
        }
    }
    // The database and the files have to agree: the small thread has moved in both, and the large
    // one in neither.
    CHECK(left() == 1);
    CHECK(home.read(".codex/small.jsonl") == rollout("custom", 10));
    CHECK(home.read(".codex/large.jsonl") == rollout("relay", 2 * room));

    // Returns 1, not 2, because the small thread no longer belongs to "relay".
    CHECK(migrate_provider("relay", "custom") == 1);
    CHECK(left() == 0);
    CHECK(home.read(".codex/large.jsonl") == rollout("custom", 2 * room));
    // These are the two threads, the database and the folder with its backups.
    CHECK(files::entries(home / ".codex").size() == 4);
}

TEST_CASE("a thread stays as it is while Codex closes it only for a moment") {
    const TestHome home;
    // Time passes only through `advance`, so the test doesn't have to wait.
    times::StoppedClock clock;
    const auto codex_home = home / ".codex";
    const auto database = add_threads(home, {{"edited", 10}});
    const auto locks = codex_home / codex::thread_locks;
    files::make_folders(locks);
    // Holding this lock makes the thread "edited" count as open.
    auto codex = files::Lock::take(locks / "edited.lock", 0ms);
    REQUIRE(codex);
    CHECK(migrate_provider("relay", "custom") == 0);

    // When Codex closes a thread, it also deletes the lock. While the disk is busy, we check
    // rarely.
    codex.reset();
    files::remove_file(locks / "edited.lock");
    // The lock is gone, but looks that are 10 seconds apart don't prove that the thread stays
    // closed: Codex could have opened it in between.
    for (int check = 1; check < 4; ++check) {
        clock.advance(10s);
        CHECK(any_is_open(codex_home));
        CHECK(migrate_provider("relay", "custom") == 0);
    }
    // Looking for open threads must not leave lock files behind.
    CHECK(files::entries(locks).empty());

    // Now only one second has passed since the last look, which is close enough to count the
    // thread as closed.
    clock.advance(1s);
    CHECK(!any_is_open(codex_home));
    CHECK(migrate_provider("relay", "custom") == 1);
}

TEST_CASE("a thread can move at once after the program that had it open has ended") {
    const TestHome home;
    const auto codex_home = home / ".codex";
    const auto database = add_threads(home, {{"closed", 10}});
    const auto locks = codex_home / codex::thread_locks;
    files::make_folders(locks);
    // The lock has to belong to another process, so that it can end without cleaning up.
    const auto codex = fork();
    if (codex == 0) {
        const auto lock = files::Lock::take(locks / "closed.lock", 0ms);
        // The child must never leave this loop, or it would release the lock and run the rest of
        // the test a second time.
        for (;;) pause();
    }
    while (!any_is_open(codex_home)) usleep(1000);
    // The loop above has waited until the child holds its lock, so this can't run too early.
    CHECK(migrate_provider("relay", "custom") == 0);

    // SIGKILL leaves the child no chance to delete the lock file. The file stays, but the system
    // releases the lock.
    kill(codex, SIGKILL);
    // `kill` returns before the process has ended, and until then the lock may still be held.
    waitpid(codex, nullptr, 0);
    CHECK(migrate_provider("relay", "custom") == 1);
}

}  // namespace desktop_lib::commands::codex_migrate
