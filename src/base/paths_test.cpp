/*
 * Checks the textual functions with tables of paths, and the functions that follow links with real
 * files and links in a temporary home.
 */
#include "base/paths.h"

#include <doctest/doctest.h>

#include "support/test_home.h"

using namespace korvel;

TEST_CASE("paths are compared by their components, without the disk") {
    struct Case {
        const char *path, *folder;
        bool same, inside;
    };
    // The rows cover what plain text comparison gets wrong: "/a/bc" only shares characters with
    // "/a/b", while "/a/b/../c" counts as inside "/a/b" because ".." is not resolved. An empty
    // folder contains nothing, not even the empty path.
    const Case cases[] = {
        {"/a/b", "/a/b/", true, true},   {"//a/./b", "/a//b", true, true},
        {"/a/bc", "/a/b", false, false}, {"/a/b/c", "/a/b", false, true},
        {"/a/b", "/", false, true},      {"/a/b/../c", "/a/b", false, true},
        {"a/b", "/a", false, false},     {"./a", "a", false, false},
        {"/a", "", false, false},        {"", "", true, false},
    };
    for (const auto& [path, folder, same, inside] : cases) {
        CAPTURE(path);
        CAPTURE(folder);
        CHECK(paths::same(path, folder) == same);
        CHECK(paths::is_inside(path, folder) == inside);
    }
}

TEST_CASE("a path has a name and a parent, except for special cases") {
    struct Case {
        const char* path;
        std::optional<std::string> name, parent;
    };
    // A parent of "" differs from no parent: "b" has an empty one, "/" has none.
    const Case cases[] = {
        {"/a/b/", "b", "/a"},    {"b", "b", ""},         {"/a/..", std::nullopt, "/a"},
        {"/", std::nullopt, {}}, {"", std::nullopt, {}},
    };
    for (const auto& [path, name, parent] : cases) {
        CAPTURE(path);
        CHECK(paths::name_of(path) == name);
        const auto found = paths::parent_of(path);
        CHECK(found.has_value() == parent.has_value());
        // Compares the native text, because it must match exactly, without a "/" at the end.
        if (found) CHECK(found->native() == *parent);
    }
}

TEST_CASE("a link out of a folder does not lead inside it") {
    const TestHome home;
    home.write("inside/file", "");
    home.write("outside/file", "");
    std::filesystem::create_symlink(home / "outside", home / "inside/link");

    CHECK(paths::leads_inside(home / "inside/file", home / "inside"));
    // The system follows the link before it applies "..", so "inside/link/.." is the home folder
    // and the path comes back to "inside/file".
    CHECK(paths::leads_inside(home / "inside/link/../inside/file", home / "inside"));
    CHECK_FALSE(paths::leads_inside(home / "inside/link/file", home / "inside"));
    CHECK_FALSE(paths::leads_inside(home / "inside/missing", home / "inside"));
}

TEST_CASE("a path's destination is the file that writing to the path would change") {
    const TestHome home;
    // Destinations come back without links, so the expected paths must start from a root without
    // links, too.
    const auto root = paths::canonical(home.path());
    home.write("real/file", "");
    std::filesystem::create_symlink("real", root / "folder");
    std::filesystem::create_symlink("folder/file", root / "file");
    // This link leads through another one to a missing file: "folder/new" becomes "real/new".
    std::filesystem::create_symlink("folder/new", root / "nothing yet");
    // A link to itself uses up the permitted number of links, after which its own path is the
    // result.
    std::filesystem::create_symlink("loop", root / "loop");
    const std::pair<const char*, const char*> cases[] = {
        {"folder/file", "real/file"},         {"file", "real/file"}, {"nothing yet", "real/new"},
        {"folder/new/deep", "real/new/deep"}, {"loop", "loop"},
    };
    for (const auto& [path, destination] : cases) {
        CAPTURE(path);
        CHECK(paths::destination(root / path) == root / destination);
    }
}
