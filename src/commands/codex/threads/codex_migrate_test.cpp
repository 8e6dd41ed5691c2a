#include "commands/codex/threads/codex_migrate.h"

#include <doctest/doctest.h>

#include "base/sqlite.h"
#include "support/full_disk.h"
#include "support/test_home.h"

namespace desktop_lib::commands::codex_migrate {

TEST_CASE("a full disk leaves the rest of the threads for the next time") {
    constexpr std::size_t room = 1 << 20;
    const TestHome home;
    const auto rollout = [](std::string_view provider, std::size_t size) {
        return fmt::format(
            R"({{"type":"session_meta","payload":{{"id":"x","model_provider":"{}"}}}}{}{})",
            provider, "\n", std::string(size, 'x'));
    };
    home.write(".codex/small.jsonl", rollout("relay", 10));
    home.write(".codex/large.jsonl", rollout("relay", 2 * room));
    const auto database =
        sqlite::Database::open(home / ".codex/state_5.sqlite", std::chrono::seconds(1));
    database.run("create table threads (id text, rollout_path text, model_provider text)");
    for (const auto* name : {"small", "large"}) {
        database.run("insert into threads values (?1, ?2, 'relay')",
                     {name, (home / fmt::format(".codex/{}.jsonl", name)).native()});
    }
    const auto left = [&] {
        return database.first<std::int64_t>(
            "select count(*) from threads where model_provider <> 'custom'");
    };

    {
        const FullDisk disk(room);
        try {
            migrate_provider("relay", "custom");
            FAIL("the disk was full");
        } catch (const Failure& failure) {
            CHECK(failure.message().starts_with("迁移失败(备份在 "));
            CHECK(failure.message().ends_with("File too large"));
        }
    }
    CHECK(left() == 1);
    CHECK(home.read(".codex/small.jsonl") == rollout("custom", 10));
    CHECK(home.read(".codex/large.jsonl") == rollout("relay", 2 * room));

    CHECK(migrate_provider("relay", "custom") == 1);
    CHECK(left() == 0);
    CHECK(home.read(".codex/large.jsonl") == rollout("custom", 2 * room));
    // These are the two threads, the database and the folder with its backups.
    CHECK(files::entries(home / ".codex").size() == 4);
}

}  // namespace desktop_lib::commands::codex_migrate
