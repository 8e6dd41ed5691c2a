/*
 * Checks the settings store on real files in a temporary home: sharing and saving, damaged files,
 * unreadable files and forbidden names.
 */
#include "shell/settings_store.h"

#include <doctest/doctest.h>

#include "support/test_home.h"

using namespace korvel;
using shell::SettingsStore;

TEST_CASE("settings are shared at once, and on the disk after saving") {
    TestHome home;
    SettingsStore store(home / "data");
    store.file("settings.json").set("a", 1);
    CHECK(store.file("settings.json").get("a") == json::Value(1));
    // The value above came from memory, as nothing has been written yet.
    CHECK_FALSE(files::is_file(home / "data/settings.json"));

    store.file("settings.json").save();
    CHECK(std::filesystem::status(home / "data/settings.json").permissions() ==
          std::filesystem::perms{0600});

    // A second store has nothing in memory, so it must read the file, as after a restart.
    SettingsStore after_restart(home / "data");
    auto& settings = after_restart.file("settings.json");
    CHECK(settings.get("a") == json::Value(1));
    CHECK(settings.erase("a"));
    CHECK(settings.get("a").is_null());
}

TEST_CASE("a damaged settings file is kept beside the new one") {
    TestHome home;
    home.write("session.json", R"({"session": {"tok)");
    SettingsStore store(home.path());

    auto& session = store.file("session.json");
    session.set("session", "new");
    session.save();

    // Compares contents instead of names, so the test doesn't depend on the name that the damaged
    // file is given.
    std::set<std::string> contents;
    for (const auto& path : files::entries(home.path())) contents.insert(files::read(path));
    CHECK(contents ==
          std::set<std::string>{R"({"session": {"tok)", "{\n  \"session\": \"new\"\n}"});
}

TEST_CASE("a settings file that can't be read is not taken for an empty one") {
    TestHome home;
    // A folder in the file's place makes reading fail, even for a user whom file permissions don't
    // stop.
    files::make_folders(home / "settings.json");
    SettingsStore store(home.path());
    // If this counted as a missing file, the settings would start empty and a later save could
    // replace the real ones.
    CHECK_THROWS_AS(store.file("settings.json"), Failure);
}

TEST_CASE("settings files lie in their folder") {
    TestHome home;
    SettingsStore store(home / "data");
    // Joined to the folder, "/settings.json" would replace it, and "../settings.json" would lead
    // to its parent.
    for (const std::string name : {"", "..", "../settings.json", "/settings.json"}) {
        CAPTURE(name);
        CHECK_THROWS_AS(store.file(name), Failure);
    }
}
