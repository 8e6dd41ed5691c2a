#include "commands/codex/home.h"

#include <doctest/doctest.h>

#include "support/test_home.h"

using namespace desktop_lib;
using namespace commands;

TEST_CASE("Codex home is what CODEX_HOME says, else in the user's home") {
    TestHome home;
    home.set("CODEX_HOME", "");
    CHECK(codex::codex_dir() == "");
    home.set("CODEX_HOME", std::nullopt);
    CHECK(codex::codex_dir() == home / ".codex");
}

TEST_CASE("the state database with the highest number is the current one") {
    struct Case {
        std::vector<std::string> names;
        std::string current;
    };
    const Case cases[] = {
        {{}, "state_5.sqlite"},
        {{"state_5.sqlite", "state_12.sqlite", "state_9.sqlite"}, "state_12.sqlite"},
        {{"state_+3.sqlite"}, "state_+3.sqlite"},
        {{"state_4294967296.sqlite", "state_.sqlite", "state_-9.sqlite", "state_+.sqlite",
          "state_7a.sqlite", "state_8.sqlite-wal"},
         "state_5.sqlite"},
    };
    for (const auto& [names, current] : cases) {
        const TestHome home;
        for (const auto& name : names) home.write(name, "");
        CHECK(codex::state_db_path(home.path()) == home / current);
    }
    CHECK(codex::state_db_path("/nowhere") == "/nowhere/state_5.sqlite");
}

TEST_CASE("ten private backups of each file remain") {
    const TestHome home;
    const auto folder = home / "backups", source = home / "config.toml";
    codex::backup_file_in(folder, source);
    CHECK_FALSE(files::is_folder(folder));

    home.write("config.toml", "mine");
    home.write("backups/auth.json.1700000000000000000.bak", "");
    for (int i = 0; i < 10; ++i) {
        home.write(fmt::format("backups/config.toml.170000000000000000{}.bak", i), "");
    }
    codex::backup_file_in(folder, source);

    auto backups = files::entries(folder);
    std::ranges::sort(backups);
    REQUIRE(backups.size() == 11);
    CHECK(backups[1].filename() == "config.toml.1700000000000000001.bak");
    CHECK(files::read(backups.back()) == "mine");
    using std::filesystem::perms;
    CHECK(status(backups.back()).permissions() == (perms::owner_read | perms::owner_write));
    CHECK(status(folder).permissions() == perms::owner_all);
}
