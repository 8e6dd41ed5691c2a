/*
 * Checks the grant table through `may_call` alone, with one row for each operation and the
 * expected answer for each of the three windows. Operations that no window may call are listed as
 * well, so a grant added for one of them by accident makes the test fail. A deliberate change to a
 * grant listed here needs the same change in this table.
 */
#include "shell/grants.h"

#include <doctest/doctest.h>

using namespace korvel::shell;

TEST_CASE("each window calls exactly what it has a grant for") {
    struct Case {
        std::string_view operation;
        bool main, pet_overlay, pet_task_panel;
    };
    // The last rows test malformed names: an empty command, two commands joined by a blank, a
    // missing bar and a missing "plugin:" at the start.
    const Case cases[] = {
        {"plugin:window|start_dragging", false, true, false},
        {"plugin:window|center", true, false, false},
        {"plugin:window|set_size", true, false, false},
        {"plugin:window|set_title", true, false, false},
        {"plugin:window|set_position", false, false, false},
        {"plugin:window|hide", false, false, false},
        {"plugin:window|outer_position", true, true, true},
        {"plugin:event|listen", true, true, true},
        {"plugin:event|emit_to", true, true, true},
        {"plugin:tray|set_icon", true, true, true},
        {"plugin:menu|text", true, true, true},
        {"plugin:image|rgba", true, true, true},
        {"plugin:path|join", true, true, true},
        {"plugin:store|get", true, false, false},
        {"plugin:dialog|message", true, false, false},
        {"plugin:dialog|ask", false, false, false},
        {"plugin:opener|open_url", true, false, false},
        {"plugin:opener|open_path", false, false, false},
        {"plugin:process|exit", true, false, false},
        {"plugin:updater|check", true, false, false},
        {"plugin:autostart|enable", true, false, false},
        {"plugin:notification|notify", true, false, false},
        {"plugin:unknown|get", false, false, false},
        {"plugin:window|", false, false, false},
        {"plugin:window|center set_size", false, false, false},
        {"plugin:window", false, false, false},
        {"window|title", false, false, false},
    };
    for (const auto& [operation, main, pet_overlay, pet_task_panel] : cases) {
        // Adds the operation to the message of a failed check, which would otherwise not tell the
        // row.
        CAPTURE(operation);
        CHECK(may_call("main", operation) == main);
        CHECK(may_call("pet-overlay", operation) == pet_overlay);
        CHECK(may_call("pet-task-panel", operation) == pet_task_panel);
        // An unknown window is refused even what all three known windows may call.
        CHECK_FALSE(may_call("other", operation));
    }
}
