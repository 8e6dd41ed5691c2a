#pragma once

#include "bridge/commands.h"
#include "commands/pet/desktop_pet/layout.h"

// Mibo, a small companion on the desktop that shows how Codex's tasks go: its window, its place and
// its switch. task_panel.h has the list of tasks, tasks.h their titles. The windows are used on the
// window's thread.
namespace desktop_lib::commands::desktop_pet {

// Whether the user has switched the pet on. Fails when the settings can't be read.
bool enabled(App& app);

inline constexpr auto overlay_label = "pet-overlay";
inline constexpr auto friendly_error = "无法更新桌面宠物，请稍后重试。";

// A window without a frame that floats above the others and never takes the keyboard. Hidden.
shell::WindowOptions floating_window(std::string label, std::string title, std::string page,
                                     shell::Size size);

// The pet's window: hidden when it is new, where the user has last put it.
shell::Window& ensure_pet_window(App& app);

// The user closes a window of the pet by the desktop's own means.
void on_close_requested(App& app, const std::string& window);
void on_moved(App& app, const std::string& window, shell::Position position);
// Its place may have gone or come back.
void on_rearranged(App& app);

void on_start(App& app);
void add_commands(Commands& commands);

}  // namespace desktop_lib::commands::desktop_pet
