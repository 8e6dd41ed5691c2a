#include "commands/desktop/leftovers.h"

#include "base/leftovers.h"
#include "base/log.h"
#include "commands/codex/home.h"

namespace desktop_lib::commands::leftovers {

namespace {

// One for each day, in those of months and years.
void add_folders_of_sessions(const files::Path& codex_home, std::set<files::Path>& folders) {
    for (const auto* name : {"sessions", "archived_sessions"}) {
        folders.insert(codex_home / name);
        std::error_code unreadable;  // Then they hold nothing of ours.
        std::filesystem::recursive_directory_iterator entry(codex_home / name, unreadable), end;
        for (; !unreadable && entry != end; entry.increment(unreadable)) {
            if (files::is_folder(entry->path())) folders.insert(entry->path());
        }
    }
}

void remove_all(App& app) {
    std::set<files::Path> folders = {app.folders().data};
    try {
        const auto codex_home = codex::codex_dir();
        folders.insert(
            {codex_home, codex_home / ".korvel-snapshot", codex_home / ".korvel-backups"});
        add_folders_of_sessions(codex_home, folders);
        // Where the user's own folders for such files are linked from there.
        for (const auto* name : {"config.toml", "auth.json"}) {
            folders.insert(codex::file_behind(codex_home / name).parent_path());
        }
    } catch (const Failure&) {
        // Without Codex's files there is nothing to remove.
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
