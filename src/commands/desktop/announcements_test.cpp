#include "commands/desktop/announcements.h"

#include <doctest/doctest.h>

#include "application/application.h"
#include "shell/headless/headless_shell.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace desktop_lib::commands::announcements;

TEST_CASE("each announcement is news once, and none of those before the first look") {
    const TestHome home;
    const auto folders = application_folders();
    shell::HeadlessShell shell(application_context(folders), [](const auto&...) {});
    const App app(shell, folders);
    files::make_folders(folders.data);
    const auto file = folders.data / "notified-announcements-v2.json";
    const auto fresh = [&](std::vector<std::string> ids) {
        std::vector<Announcement> all;
        for (const auto& id : ids) all.push_back({id, "title", "body"});
        std::string found;
        for (const auto& item : take_new(app, all)) found += item.id;
        return found;
    };
    CHECK(fresh({"a", "b"}) == "");
    CHECK(fresh({"c", "b", "a"}) == "c");
    CHECK(fresh({"c", "b"}) == "");
    files::write_atomic(file, "[\"a\"");
    CHECK(fresh({"c", "d"}) == "");
    CHECK(fresh({"d", "e"}) == "e");
    CHECK(files::read(file) == R"(["c","d","e"])");
}
