/*
 * Tests which files the media registry lets phones see, and how long a handle stays valid. The
 * first test passes paths straight to the access rule and uses symbolic links to tell a path's
 * spelling from the place it leads to. The second follows one handle from registration to
 * delivery, with the thread's row in a temporary SQLite database. Its steps share the registry's
 * state, so their order matters.
 */
#include "commands/zelvo/zelvo_media/registry.h"

#include <doctest/doctest.h>

#include "base/sqlite.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace commands;
using namespace commands::zelvo_media;

namespace {

// An empty result means that the file was delivered, so the checks can compare success and
// failures in the same way.
std::string failure_of(const std::string& handle, const zelvo_codex::Projects& projects,
                       const Path& state_db) {
    try {
        resolve_for_delivery(handle, projects, state_db, {});
        return "";
    } catch (const Failure& failure) {
        return failure.message();
    }
}

}  // namespace

TEST_CASE(
    "a conversation shows files of its folder, of Codex, and none behind links that lead out") {
    TestHome home;
    home.set("TMPDIR", home / "tmp");
    for (const auto* file :
         {"work/a.png", "work2/b.png", "secret/auth.json", "tmp/codex-1.png", "tmp/other.png",
          "tmp/x/codex-1.png", ".codex/generated_images/s/1.png"}) {
        home.write(file, "x");
    }
    std::filesystem::create_symlink(home / "secret/auth.json", home / "work/link.png");
    std::filesystem::create_symlink(home / "secret", home / "work/folder");
    std::filesystem::create_symlink(home / "work/a.png", home / "work/inner.png");
    // This link leads out of `work`, but to a file that is allowed by itself. The next one has a
    // fitting name, but its target doesn't.
    std::filesystem::create_symlink(home / "tmp/codex-1.png", home / "work/drawn.png");
    std::filesystem::create_symlink(home / "tmp/other.png", home / "tmp/codex-2.png");
    std::filesystem::create_symlink(home / "work", home / "project");

    // `work2` begins with the same letters as `work`, so comparing the paths as plain text would
    // accept it. A path with `..` is refused even if it leads back inside. A missing file passes,
    // because the rule judges only the place.
    const std::pair<std::string_view, bool> cases[] = {
        {"work/a.png", true},        {"work//./a.png", true},
        {"work/gone.png", true},     {"work/inner.png", true},
        {"work/drawn.png", true},    {"tmp/codex-1.png", true},
        {"work2/b.png", false},      {"work/../work/a.png", false},
        {"work/link.png", false},    {"work/folder/auth.json", false},
        {"tmp/other.png", false},    {"tmp/x/codex-1.png", false},
        {"tmp/codex-2.png", false},  {".codex/generated_images/s/1.png", true},
        {"secret/auth.json", false},
    };
    for (const auto& [file, expected] : cases) {
        CAPTURE(file);
        CHECK(path_allowed(home / file, (home / "work").native(), home / ".codex") == expected);
    }
    // Here the root itself is a link, so the root must be resolved like the file.
    CHECK(path_allowed(home / "project/a.png", (home / "project").native(), {}));
    CHECK_FALSE(path_allowed("work/a.png", "work", {}));
    CHECK_FALSE(path_allowed(home / "work/a.png", "", {}));
}

TEST_CASE(
    "a handle stands for a file until 4096 others have come, and only for threads of the "
    "projects") {
    const TestHome home;
    const auto root = home.path().native();
    home.write("work/a.png", "x");
    const auto media = register_media(home / "work/a.png", root, {}, "t1");
    REQUIRE(media);
    CHECK(register_media(home / "work/a.png", root, {}, "t1")->handle == media->handle);
    // The content "x" has no picture size, so width and height are left out.
    CHECK(json::to_text(*media) ==
          fmt::format(R"({{"handle":"{}","name":"a.png","mime":"image/png","size":1}})",
                      media->handle));

    const auto state_db = home / "state.sqlite";
    const auto database = sqlite::Database::open(state_db, std::chrono::seconds(1));
    database.run_script("CREATE TABLE threads (id, title, cwd, rollout_path, updated_at);");
    database.run("INSERT INTO threads VALUES ('t1', '', ?1, '', 1)", {(home / "work").native()});
    const zelvo_codex::Projects projects = {{"p", root}};
    const auto delivery = resolve_for_delivery(media->handle, projects, state_db, {});
    CHECK((delivery.path == home / "work/a.png" && delivery.media.size == 1));

    const auto& handle = media->handle;
    CHECK(failure_of(handle.substr(1), projects, state_db) == "媒体标识非法");
    CHECK(failure_of("g" + handle.substr(1), projects, state_db) == "媒体标识非法");
    // This has the form of a handle, unlike the two above, so it fails only because no file is
    // registered under it.
    CHECK(failure_of(std::string(32, 'A'), projects, state_db) == "这个文件已经不可用");
    CHECK(failure_of(handle, {{"p", "/elsewhere"}}, state_db) == "这个文件当前无法访问");
    files::remove_file(home / "work/a.png");
    CHECK(failure_of(handle, projects, state_db) == "这个文件已经不可用");
    // The same handle must work again below, so a failed delivery may not remove it.
    home.write("work/a.png", "x");

    // Register the file under 4096 other paths. The registry keeps only 4096 handles, so the last
    // of these paths removes the first handle.
    for (int i = 1; i <= 4096; ++i) {
        if (i == 4096) CHECK(failure_of(handle, projects, state_db) == "");
        // The counts of slashes make each spelling unique: i = 1 gives one and two, i = 64 gives
        // two and one, and i = 4096 gives 65 and one. An i of 0 would repeat the first path.
        const auto name =
            root + std::string(1 + i / 64, '/') + "work" + std::string(1 + i % 64, '/');
        register_media(name + "a.png", root, {}, "t1");
    }
    CHECK(failure_of(handle, projects, state_db) == "这个文件已经不可用");

    std::filesystem::create_symlink("a.png", home / "work/same.png");
    const auto same = register_media(home / "work/same.png", root, {}, "t1");
    CHECK(resolve_for_delivery(same->handle, projects, state_db, {}).path == delivery.path);
}
