/*
 * Runs the reader and the classifier together: a state file with both good and malformed projects
 * gives the list against which a table of folders is classified. Each expected text joins the
 * group's key, its kind and its project name, with "-" for no name.
 */
#include "commands/sessions/codex_cleanup/working_folders.h"

#include <doctest/doctest.h>

#include "support/test_home.h"

using namespace desktop_lib;
using namespace commands::codex_cleanup;

TEST_CASE("a folder belongs to the nearest project, else to Codex's day folders, else to itself") {
    const TestHome home;
    // "1" and "2" share the root "/u/a/proj" once its last slash is gone. The reader sorts by key,
    // so "2" comes later and its trimmed name "Deep" wins. The entries 7, "//" and "", the blank
    // name, the missing roots and the number in place of a project must all be skipped without
    // losing the rest.
    home.write("state.json", R"({"local-projects": {
        "2": {"name": " Deep ", "rootPaths": ["/u/a/proj/", 7, "//", ""]},
        "1": {"name": "Wide", "rootPaths": ["/u/a/wide", "/u/a/proj"]},
        "3": {"name": "Deeper", "rootPaths": ["/u/a/proj/deeper", "/u/a/Documents/Codex/2025-05-02"]},
        "4": {"name": " ", "rootPaths": ["/u/a/nameless"]}, "5": {"name": "No roots"}, "6": 1}})");
    const auto projects = read_projects_from(home / "state.json");

    struct Case {
        std::string cwd, group;
    };
    const Case cases[] = {
        {"/u/a/proj", "/u/a/proj project Deep"},
        {"/u/a/proj/src", "/u/a/proj project Deep"},
        {"/u/a/proj/deeper/x", "/u/a/proj/deeper project Deeper"},
        {"/u/a/wide/x", "/u/a/wide project Wide"},
        {"/u/a/project2", "/u/a/project2 folder -"},
        {"/u/a/nameless", "/u/a/nameless folder -"},
        {"/u/a/Documents/Codex/2025-05-01/task", "__codex_temporary__ temporary -"},
        {"/u/a/Documents/Codex/2025-05-01", "__codex_temporary__ temporary -"},
        {"/u/a/Documents/Codex/2025-05-02/task", "/u/a/Documents/Codex/2025-05-02 project Deeper"},
        {"/u/a/Documents/Codex/2025-5-1/x", "/u/a/Documents/Codex/2025-5-1/x folder -"},
    };
    for (const auto& [cwd, expected] : cases) {
        CAPTURE(cwd);
        const auto group = classify_cwd(cwd, projects, "/u/a");
        CHECK(fmt::format("{} {} {}", group.key, *json::encode(group.kind).string(),
                          group.project_name.value_or("-")) == expected);
    }
    // Without a home folder, a day folder can't be recognized and counts as an ordinary folder.
    CHECK(classify_cwd("/u/a/Documents/Codex/2025-05-01", {}, {}).kind == GroupKind::folder);

    // An array in place of the object, like a missing file, gives no projects instead of a
    // failure.
    home.write("state.json", R"({"local-projects": []})");
    CHECK(read_projects_from(home / "state.json").empty());
    CHECK(read_projects_from(home / "missing").empty());
}
