/*
 * Reads the saved context window setting, accepting a lone unsigned number as the global window,
 * and returns a default WindowConfig if reading or decoding throws a Failure.
 */
#include "commands/codex_context_window.h"

namespace desktop_lib::commands::codex_context_window {

WindowConfig read_config(App& app) {
    try {
        const auto saved =
            app.shell().settings().file("settings.json").get("codex.contextWindowOverride");
        // Older versions saved the number alone.
        if (const auto window = saved.unsigned_integer()) return {.global = window};
        return json::decode<WindowConfig>(saved);
    } catch (const Failure&) {
        return {};
    }
}

}  // namespace desktop_lib::commands::codex_context_window
