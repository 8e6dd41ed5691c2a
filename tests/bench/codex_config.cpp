/*
 * Times a plain rewrite of a large `config.toml`, then a full edit of the same file, so that the
 * difference shows what the edit adds. Both work in one temporary folder. The edit sets the model
 * to the value it already has, so the settings don't change from run to run.
 */
#include "commands/codex/configuration/codex_config.h"

#include "base/files.h"
#include "bench/bench.h"

namespace korvel::bench {

namespace {

// Each project adds five lines, counting the blank one: 2 + 400 × 5 = 2,002 lines.
std::string settings_of_years() {
    std::string text = "model = \"gpt-5.5\"\napproval_policy = \"on-request\"\n";
    for (int i = 0; i < 400; ++i) {
        text += fmt::format(
            "\n# Project {0}\n[projects.\"/home/me/work/project-{0}\"]\n"
            "trust_level = \"trusted\"\nnotes = [\"first\", \"second\"] # {0}\n",
            i);
    }
    return text;
}

}  // namespace

void codex_config() {
    using namespace desktop_lib::commands;
    // Measure on a disk. The system's temporary folder may be in memory, so use the current folder.
    const files::TemporaryFolder home(".", "bench-");
    const auto path = home.path() / "config.toml";
    files::write_atomic(path, settings_of_years());

    measure("config.toml, 2,000 lines: read, write, flush, rename",
            [&] { files::write_atomic(path, files::read(path)); });

    const codex_config::Intent intent{.scope = codex_config::Provider{"custom"}, .who = "bench"};
    measure("the same as an edit: lock, parse, check, backup", [&] {
        codex_config::edit_in(home.path(), intent, [](codex_config::Session& session) {
            session.document.root().set("model", "gpt-5.5");
        });
    });
}

}  // namespace korvel::bench
