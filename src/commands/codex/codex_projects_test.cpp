#include "commands/codex/codex_projects.h"

#include <doctest/doctest.h>

#include "base/sqlite.h"
#include "support/test_home.h"

using namespace desktop_lib;
using namespace commands::codex_projects;

namespace {

constexpr auto app_state = R"({
  "app-server-project-id-by-legacy-project-id-by-host": {
    "b": {"old": "p1"}, "a": {"old": "p2", "other": "p2"}, "c": 1
  },
  "thread-project-assignments": {
    "local": {"projectKind": "local", "projectId": "old"},
    "remote": {"projectKind": "remote", "projectId": "old"},
    "known": {"projectKind": "local", "projectId": "old"},
    "strange": {"projectKind": "local", "projectId": "new"}
  }
})";

// Returns the project as text, such as "p1 One: /a /b".
std::string text_of(const std::optional<CodexProject>& project) {
    if (!project) return "-";
    return fmt::format("{} {}: {}", project->id, project->name, fmt::join(project->roots, " "));
}

}  // namespace

TEST_CASE("projects and their threads come from Codex's database, older threads from its app") {
    const TestHome home;
    const auto codex_home = home / ".codex";
    home.write(".codex/.codex-global-state.json", app_state);
    CHECK(list_codex_projects(codex_home).empty());
    CHECK(text_of(project_of_thread(codex_home, "local")) == "-");
    CHECK_FALSE(files::is_file(codex_home / "state_5.sqlite"));

    const auto database =
        sqlite::Database::open(codex_home / "state_7.sqlite", std::chrono::seconds(1));
    database.run_script(R"(
        CREATE TABLE projects (id, name, position);
        INSERT INTO projects VALUES ('p2', 'Two', 1), ('p1', 'One', 1), ('p0', NULL, 0), ('p3', 'Three', 0);)");
    CHECK(text_of(list_codex_projects(codex_home).back()) == "p2 Two: ");

    database.run_script(R"(
        CREATE TABLE project_roots (project_id, path, position);
        INSERT INTO project_roots VALUES ('p1', '/b', 2), ('p1', '/a', 1), ('p2', x'00', 1);
        CREATE TABLE threads (id, project_id);
        INSERT INTO threads VALUES ('known', 'p3'), ('gone', 'p9'), ('local', NULL);)");
    std::string projects;
    for (const auto& project : list_codex_projects(codex_home)) projects += text_of(project) + "\n";
    CHECK(projects == "p3 Three: \np1 One: /a /b\np2 Two: \n");

    CHECK(text_of(project_of_thread(codex_home, "known")) == "p3 Three: ");
    CHECK(text_of(project_of_thread(codex_home, "local")) == "p1 One: /a /b");
    for (const auto* thread : {"gone", "remote", "strange", "unknown"}) {
        CAPTURE(thread);
        CHECK(text_of(project_of_thread(codex_home, thread)) == "-");
    }
}
