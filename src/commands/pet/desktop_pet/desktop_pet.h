#pragma once

#include "bridge/commands.h"
#include "commands/pet/desktop_pet/layout.h"

// The desktop pet Mibo, a small figure that shows the progress of Codex's tasks: its window, its
// position and its setting. task_panel.h has the list of tasks, tasks.h their titles. Functions
// that change a window may only be called on the UI thread.
namespace desktop_lib::commands::desktop_pet {

// Returns whether the user has switched the pet on. Throws a Failure if the settings can't be read.
bool enabled(App& app);

inline constexpr auto overlay_label = "pet-overlay";
inline constexpr auto friendly_error = "无法更新桌面宠物，请稍后重试。";

// Returns the options for a hidden window without a frame, which stays above all others and never
// gets the keyboard focus.
shell::WindowOptions floating_window(std::string label, std::string title, std::string page,
                                     shell::Size size);

// Returns the pet's window. A new one is hidden, at the position where the user has last put the
// pet.
shell::Window& ensure_pet_window(App& app);

// Called when the user closes a window, for example with Alt+F4. Switches the pet off if this is
// the pet's window.
void on_close_requested(App& app, const std::string& window);
void on_moved(App& app, const std::string& window, shell::Position position);
// Called when monitors have changed. Moves the pet, because its saved position may have become
// invisible, or visible again.
void on_monitors_changed(App& app);

void on_start(App& app);
void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::desktop_pet
