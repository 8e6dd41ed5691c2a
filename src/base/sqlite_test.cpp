/*
 * Tests the SQLite wrapper on real database files: stored types, nested queries, the step that an
 * error reports, read-only access and transactions. Most cases start with a new table from
 * `notes_database` and use `failing_step` to turn an exception into a value that can be compared.
 * Locks are checked from a child process.
 */
#include "base/sqlite.h"

#include <doctest/doctest.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "support/test_home.h"

using namespace korvel;
using namespace std::chrono_literals;
using sqlite::Database;
using Step = sqlite::Error::Step;

namespace {

// Returns nothing if `use` succeeds, so a comparison with a step fails then, too. Exceptions of
// other types pass through.
template <class F>
std::optional<Step> failing_step(F&& use) {
    try {
        use();
        return {};
    } catch (const sqlite::Error& error) {
        return error.step;
    }
}

Database notes_database(const files::Path& path) {
    const auto database = Database::open(path, 0ms);
    // `text` and `stars` have no declared type, so SQLite keeps the type of each value: 5 stays an
    // integer and '7' a text.
    database.run_script("CREATE TABLE notes (id INTEGER PRIMARY KEY, text, stars)");
    return database;
}

// Checks the lock from another process, because a process doesn't see its own locks.
bool is_locked_for_others(const files::Path& path) {
    const auto other = fork();
    if (other == 0) {
        struct flock lock{.l_type = F_WRLCK, .l_whence = SEEK_SET};
        const int file = open(path.c_str(), O_RDWR);
        // F_GETLK sets the type to F_UNLCK if nothing conflicts, so the exit code 0 means locked.
        // `_exit` keeps the child from running the exit handlers that it shares with the test
        // runner.
        _exit(fcntl(file, F_GETLK, &lock) == 0 && lock.l_type != F_UNLCK ? 0 : 1);
    }
    int status = -1;
    return waitpid(other, &status, 0) == other && status == 0;
}

}  // namespace

TEST_CASE("values go in and come out with their types") {
    const TestHome home;
    const auto database = notes_database(home / "notes.sqlite");
    // The length is explicit because the text contains a zero byte: three single bytes and three
    // for the last character.
    const std::string text("a\0b真", 6);
    const auto insert = database.prepare("INSERT INTO notes (text, stars) VALUES (?1, ?2)");
    CHECK(insert.run({text, 4.5}) == 1);
    // This view has a null pointer, but has to arrive as an empty text, not as NULL.
    CHECK(insert.run({std::string_view(), std::optional<int>()}) == 1);
    CHECK(insert.run({nullptr, 1LL << 62}) == 1);
    CHECK(database.run("UPDATE notes SET text = text WHERE id > 9") == 0);

    CHECK(database.first<std::string, double>("SELECT text, stars FROM notes") ==
          std::tuple(text, 4.5));
    CHECK(database.first<std::string>("SELECT text FROM notes WHERE id = ?1", {2}) == "");
    // The outer optional says that there is a row, the inner one that its value is NULL.
    CHECK(database.first<std::optional<std::string>>("SELECT text FROM notes WHERE id = 3") ==
          std::optional<std::optional<std::string>>(std::in_place));
    CHECK_FALSE(database.first<std::string>("SELECT text FROM notes WHERE id = 9"));
    CHECK(std::filesystem::status(home / "notes.sqlite").permissions() ==
          (std::filesystem::perms::owner_read | std::filesystem::perms::owner_write));
}

TEST_CASE("a query can be run again while its own rows are being read") {
    const TestHome home;
    const auto database = notes_database(home / "notes.sqlite");
    database.run_script("INSERT INTO notes (text) VALUES ('a'), ('b')");
    constexpr auto all = "SELECT text FROM notes ORDER BY id";
    std::string found;
    for (int i = 0; i < 2; ++i) {
        for (const auto& row : database.query(all)) {
            found += row.get<std::string>(0);
            // The outer loop still holds the kept statement, so `prepare` makes a second one.
            // Sharing the first would reset it and start the outer loop again.
            for (const auto& inner : database.query(all)) found += inner.get<std::string>(0);
        }
        // The statements were prepared before this change, and have to work after it.
        database.run_script("ALTER TABLE notes ADD COLUMN more" + std::to_string(i));
    }
    // Each pass adds "a", "ab", "b", "ab", which makes "aabbab".
    CHECK(found == "aabbabaabbab");
}

TEST_CASE("a column of another type is never converted") {
    const TestHome home;
    const auto database = notes_database(home / "notes.sqlite");
    database.run_script(
        "INSERT INTO notes (text) VALUES ('a'), (5), ('7'), (NULL), (x'61'), (CAST(x'ff' AS TEXT)),"
        "('b')");

    std::string found;
    for (const auto& row : database.query("SELECT text FROM notes ORDER BY id")) {
        if (const auto columns = row.read_if_fits<std::string>()) found += std::get<0>(*columns);
    }
    // The integer, NULL, the blob and the invalid UTF-8 are skipped. The blob x'61' is the byte of
    // "a", but still isn't a text.
    CHECK(found == "a7b");
    CHECK_THROWS_WITH(database.first<std::int64_t>("SELECT text FROM notes WHERE text = '7'"),
                      "column text holds text instead of integer");
}

TEST_CASE("a failure names its step") {
    const TestHome home;
    const auto database = notes_database(home / "notes.sqlite");
    database.run("INSERT INTO notes (id) VALUES (1)");

    CHECK(failing_step([&] { Database::open(home / "missing/a", 0ms); }) == Step::open);
    CHECK(failing_step([&] { database.query("SELECT missing FROM notes"); }) == Step::prepare);
    // One placeholder but no value: `query` compares the counts before the statement runs.
    CHECK(failing_step([&] { database.query("SELECT ?1", {}); }) == Step::start);
    // The duplicate id is only noticed while the statement runs, not when it is prepared.
    CHECK(failing_step([&] { database.run("INSERT INTO notes (id) VALUES (1)"); }) == Step::read);
    CHECK(failing_step([&] { database.first<std::string>("SELECT id FROM notes"); }) == Step::read);
}

TEST_CASE("another program's database is only read, whatever its path looks like") {
    const TestHome home;
    // Unescaped in a URI, "%41" would turn into "A", "?" would begin options and "#" would cut the
    // path.
    for (const auto* name : {"plain", "a%41?mode=rwc#b", "file:x", "\xFF"}) {
        CAPTURE(name);
        const auto path = home / name / "state.sqlite";
        CHECK(failing_step([&] { Database::open_read_only(path, 0ms); }) == Step::open);
        CHECK_FALSE(files::is_folder(home / name));

        files::make_folders(home / name);
        notes_database(path).run("INSERT INTO notes (text) VALUES (?1)", {"x"});
        const auto database = Database::open_read_only(path, 0ms);
        CHECK(database.first<std::string>("SELECT text FROM notes") == "x");
        CHECK(failing_step([&] { database.run("DELETE FROM notes"); }) == Step::read);
    }
    home.write("garbage", std::string(4096, 'x'));
    // Opening succeeds because SQLite doesn't read the file until it needs the tables to prepare a
    // statement.
    const auto garbage = Database::open_read_only(home / "garbage", 0ms);
    CHECK(failing_step([&] { garbage.query("SELECT * FROM notes"); }) == Step::prepare);
}

TEST_CASE("changes that weren't committed are undone") {
    const TestHome home;
    const auto database = notes_database(home / "notes.sqlite");
    const auto count = [&] { return database.first<std::int64_t>("SELECT count(*) FROM notes"); };
    {
        sqlite::Transaction transaction(database);
        database.run("INSERT INTO notes (id) VALUES (1)");
        transaction.commit();
    }
    {
        const sqlite::Transaction transaction(database);
        database.run("INSERT INTO notes (id) VALUES (2)");

        const auto other = Database::open(home / "notes.sqlite", 30ms);
        CHECK(failing_step([&] { other.run("DELETE FROM notes"); }) == Step::read);
        // Opening the second connection must not release the lock: a process loses its POSIX locks
        // on a file when it closes any descriptor of it.
        CHECK(is_locked_for_others(home / "notes.sqlite"));
    }
    CHECK(count() == 1);
    {
        // If the disk is full, SQLite itself undoes the transaction. A limit for the size of files
        // imitates a full disk.
        const sqlite::Transaction transaction(database);
        // By default, this signal ends the process. Ignored, it lets the write fail with an error
        // instead.
        signal(SIGXFSZ, SIG_IGN);
        rlimit before{};
        getrlimit(RLIMIT_FSIZE, &before);
        // Only the soft limit changes, so that it can be raised again below.
        const rlimit full{16'384, before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &full);
        // With so small a cache, SQLite has to write changed pages before the commit, so an insert
        // meets the limit. The texts need about 300,000 bytes, and 16,384 are allowed.
        database.run_script("PRAGMA cache_size = 1");
        CHECK(failing_step([&] {
                  for (int i = 0; i < 100; ++i) {
                      database.run("INSERT INTO notes (text) VALUES (?1)",
                                   {std::string(3'000, 'x')});
                  }
              }) == Step::read);
        setrlimit(RLIMIT_FSIZE, &before);
        // The destructor relies on this to leave out its own ROLLBACK.
        CHECK_FALSE(database.in_transaction());
    }
    CHECK(count() == 1);
}
