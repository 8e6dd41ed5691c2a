#include "commands/desktop/leftovers.h"

#include "base/leftovers.h"
#include "base/log.h"
#include "commands/codex/home.h"
#include "commands/codex/rollout/conversation.h"

namespace desktop_lib::commands::leftovers {

namespace {

void remove_all(App& app) {
    std::set<files::Path> folders = {app.folders().data};
    try {
        const auto codex_home = codex::codex_dir();
        folders.insert(
            {codex_home, codex_home / ".korvel-snapshot", codex_home / ".korvel-backups"});
        for (auto& folder : codex_rollout::session_folders(codex_home)) {
            folders.insert(std::move(folder));
        }
        // Each of these files may be a link to a file in another folder. That folder can then
        // contain temporary files, too.
        for (const auto* name : {"config.toml", "auth.json"}) {
            folders.insert(codex::resolve_link(codex_home / name).parent_path());
        }
    } catch (const Failure&) {
        // Ignore the failure: if Codex's folder can't be found, clean only the application's own
        // folder.
    }
    for (const auto& folder : folders) {
        try {
            files::remove_leftovers(folder);
        } catch (const Failure& failure) {
            log_line("[start] a temporary file stays: {}", failure.message());
        }
    }
}

}  // namespace

void on_start(App& app) {
    app.background().start_blocking([&app] { remove_all(app); });
}

}  // namespace desktop_lib::commands::leftovers
