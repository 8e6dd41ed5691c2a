#include "commands/codex/tool/dev_tools.h"

#include <doctest/doctest.h>

#include "support/test_home.h"

using namespace desktop_lib;
using commands::dev_tools::codex_cli_path;

TEST_CASE("Codex is found in PATH, then where installers put it, but not inside an application") {
    TestHome home;
    const auto place = [&](const files::Path& below) {
        home.write(below, "");
        return home / below;
    };
    const auto oldest = place(".nvm/versions/node/v9.11.2/bin/codex");
    const auto newest = place(".nvm/versions/node/v22.1.0/bin/codex");
    const auto inside = place("ChatGPT.app/Contents/Resources/codex");
    files::make_folders(home / "links");
    std::filesystem::create_symlink(inside, home / "links/codex");
    home.set("PATH",
             fmt::format("{}::{}", inside.parent_path().native(), (home / "links").native()));

    if (!files::is_file("/usr/local/bin/codex") && !files::is_file("/usr/bin/codex")) {
        CHECK(codex_cli_path() == newest);
    }
    home.set("PATH", oldest.parent_path().native());
    CHECK(codex_cli_path() == oldest);
}
