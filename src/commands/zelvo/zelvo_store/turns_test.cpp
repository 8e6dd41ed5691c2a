/*
 * Fills the disk while a large turn is being stored, then sends the same turn again once there is
 * room. It checks the queue after both attempts, and the whole database at the end.
 */
#include "commands/zelvo/zelvo_store/turns.h"

#include <doctest/doctest.h>

#include "commands/zelvo/zelvo_store/queue.h"
#include "commands/zelvo/zelvo_store/schema.h"
#include "support/full_disk.h"
#include "support/test_home.h"

using namespace desktop_lib::commands::zelvo_store;
using korvel::Failure;

TEST_CASE("a turn for which the disk has no room is refused as a whole and can come again") {
    const korvel::TestHome home;
    const auto path = home / "zelvo/zelvo.sqlite";
    const Store store(open(path));
    const AcceptTurnInput turn{.client_operation_id = "c1",
                               .device_id = "phone",
                               .thread_id = "t1",
                               .project_id = "p1",
                               .workspace_id = "w1",
                               .workspace_kind = "shared_local",
                               .root_ref = "/code",
                               .runtime_cwd = "/code",
                               .billing_scope_id = "b1",
                               .prompt = std::string(100'000, 'x')};
    {
        // The prompt alone takes 100,000 bytes, twice the 50,000 that may still be added to the
        // write-ahead log, so the write must fail partway. The limit ends with this block, before
        // the second attempt.
        const korvel::FullDisk full(std::filesystem::file_size(path.native() + "-wal") + 50'000);
        CHECK_THROWS_WITH_AS(accept_turn(store, turn), doctest::Contains("失败："), Failure);
        CHECK(dispatchable_operations(store).empty());
    }
    // If the failed attempt had left its operation behind, this would be a duplicate.
    CHECK_FALSE(accept_turn(store, turn).duplicate);
    CHECK(dispatchable_operations(store).size() == 1);
    CHECK(store.get<std::string>("", "PRAGMA integrity_check") == "ok");
}
