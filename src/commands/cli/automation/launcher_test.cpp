#include "commands/cli/automation/launcher.h"

#include <doctest/doctest.h>

#include "commands/cli/automation/skill.h"

using namespace desktop_lib::commands::automation;

TEST_CASE("a path with quotes and blanks is one word of the launcher") {
    CHECK(launcher_text("/home/an n/it's/cli.json")
              .ends_with(R"( --desktop-cli '/home/an n/it'\''s/cli.json' "$@")"
                         "\n"));
}

TEST_CASE("the skill teaches the commands of its own launcher") {
    const auto text = skill_text("korvel-dev");
    CHECK(text.starts_with("---\nname: korvel-dev\n"));
    CHECK(text.contains("\nkorvel-dev codex exec --json -C /absolute/task/directory -\n"));
    CHECK_FALSE(text.contains("korvel codex"));
    CHECK(text.contains("\n<!-- Managed by korvel-desktop-cli-v1. -->\n"));
}
