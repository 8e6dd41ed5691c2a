#include "commands/codex/home.h"

#include <doctest/doctest.h>

#include "support/test_home.h"

using namespace desktop_lib;
using namespace commands;

TEST_CASE("Codex home is what CODEX_HOME says, else in the user's home") {
    TestHome home;
    home.set("CODEX_HOME", "");
    CHECK(codex::codex_dir() == "");
    CHECK(codex::effective_codex_dir() == home / ".codex");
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

TEST_CASE("the file as it was before Korvel came stays among the backups") {
    const TestHome home;
    for (int change = 0; change < 12; ++change) {
        home.write("config.toml", fmt::format("my {}", change));
        codex::backup_file_in(home / "backups", home / "config.toml",
                              [](const std::string& text) { return text; });
    }
    const auto backups = files::entries(home / "backups");
    CHECK(backups.size() == 10);
    CHECK(files::read(std::ranges::min(backups)) == "my 0");
}

TEST_CASE("ten private backups of each file remain, and the user's own part for good") {
    const TestHome home;
    const auto folder = home / "backups", source = home / "config.toml";
    const auto back_up = [&] {
        codex::backup_file_in(folder, source, [](const std::string& text) {
            return text.starts_with("my ") ? text : std::string();
        });
    };
    back_up();
    CHECK_FALSE(files::is_folder(folder));

    home.write("backups/auth.json.1700000000000000000.bak", "");
    for (const auto* text : {"my first", "my second", "my first"}) {
        home.write("config.toml", text);
        back_up();
    }
    // Three texts that alternate add only three backups to the three earlier ones.
    for (int start = 0; start < 30; ++start) {
        home.write("config.toml", fmt::format("ours {}", start % 3));
        back_up();
    }
    CHECK(files::entries(folder).size() == 6);
    for (int start = 0; start < 12; ++start) {
        home.write("config.toml", fmt::format("new {}", start));
        back_up();
    }

    auto backups = files::entries(folder);
    std::ranges::sort(backups);
    REQUIRE(backups.size() == 11);
    std::vector<std::string> kept;
    for (const auto& backup : backups) kept.push_back(files::read(backup));
    CHECK(kept == std::vector<std::string>{"", "my second", "my first", "new 4", "new 5", "new 6",
                                           "new 7", "new 8", "new 9", "new 10", "new 11"});
    using std::filesystem::perms;
    CHECK(status(backups.back()).permissions() == (perms::owner_read | perms::owner_write));
    CHECK(status(folder).permissions() == perms::owner_all);
}
