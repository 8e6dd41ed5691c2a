#include "commands/sessions/codex_cleanup/codex_cleanup.h"

#include "commands/sessions/codex_cleanup/deletion.h"

namespace desktop_lib::commands::codex_cleanup {

void add_commands(Commands& commands) {
    commands.in_background("scan_codex_archives", scan_impl);
    commands.in_background("delete_codex_archives", delete_impl, "ids");
    // In the background, so that cancelling doesn't wait for earlier commands of the page.
    commands.in_background("cancel_codex_cleanup", cancel_codex_cleanup);
    commands.event(cleanup_progress);
}

}  // namespace desktop_lib::commands::codex_cleanup
