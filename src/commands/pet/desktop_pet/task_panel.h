#pragma once

#include "bridge/commands.h"
#include "commands/pet/desktop_pet/layout.h"

// The task panel, a small window that lists Codex's tasks above or below the desktop pet. The page
// that draws the pet knows the tasks and sends them here. Only for use on the window's thread.
namespace desktop_lib::commands::desktop_pet {

struct DesktopPetTaskPanelItem {
    std::string key;
    std::string title;
    std::string project_name;
    std::optional<std::string> thread_hash;
    std::string state;  // "working", "waiting", "success" or "failure"
    std::int64_t updated_at_ms = 0;

    static constexpr auto fields = std::tuple{
        json::required("key", &DesktopPetTaskPanelItem::key),
        json::required("title", &DesktopPetTaskPanelItem::title),
        json::required("projectName", &DesktopPetTaskPanelItem::project_name),
        json::optional("threadHash", &DesktopPetTaskPanelItem::thread_hash),
        json::required("state", &DesktopPetTaskPanelItem::state),
        json::required("updatedAtMs", &DesktopPetTaskPanelItem::updated_at_ms),
    };
};

struct DesktopPetTaskPanelInput {
    std::vector<DesktopPetTaskPanelItem> items;
    std::uint64_t total = 0;
    std::uint64_t completed = 0;
    bool expanded = false;

    static constexpr auto fields = std::tuple{
        json::required("items", &DesktopPetTaskPanelInput::items),
        json::required("total", &DesktopPetTaskPanelInput::total),
        json::required("completed", &DesktopPetTaskPanelInput::completed),
        json::required("expanded", &DesktopPetTaskPanelInput::expanded),
    };
};

enum class Placement { above, below };
constexpr auto json_names(Placement) {
    return std::array{json::named("above", Placement::above),
                      json::named("below", Placement::below)};
}

struct DesktopPetTaskPanelSnapshot {
    std::vector<DesktopPetTaskPanelItem> items;
    std::uint64_t total = 0;
    std::uint64_t completed = 0;
    bool expanded = false;
    bool overflow_expanded = false;  // Shows all rows, not only the first three.
    bool compact = false;            // Shows only a bar, while the pet is dragged.
    Placement placement = Placement::above;

    static constexpr auto fields = std::tuple{
        json::required("items", &DesktopPetTaskPanelSnapshot::items),
        json::required("total", &DesktopPetTaskPanelSnapshot::total),
        json::required("completed", &DesktopPetTaskPanelSnapshot::completed),
        json::required("expanded", &DesktopPetTaskPanelSnapshot::expanded),
        json::required("overflowExpanded", &DesktopPetTaskPanelSnapshot::overflow_expanded),
        json::required("compact", &DesktopPetTaskPanelSnapshot::compact),
        json::required("placement", &DesktopPetTaskPanelSnapshot::placement),
    };
};

struct DesktopPetTaskPanelState {
    bool visible = false;
    Placement placement = Placement::above;

    static constexpr auto fields = std::tuple{
        json::required("visible", &DesktopPetTaskPanelState::visible),
        json::required("placement", &DesktopPetTaskPanelState::placement),
    };
};

// What the user is dragging. In both cases, the pet moves.
enum class DesktopPetDragSource { pet, task_panel };
constexpr auto json_names(DesktopPetDragSource) {
    return std::array{json::named("pet", DesktopPetDragSource::pet),
                      json::named("taskPanel", DesktopPetDragSource::task_panel)};
}

// Returns the height that the panel needs for its rows, in logical pixels.
double task_panel_height(const DesktopPetTaskPanelSnapshot& panel);

// Returns the rows in a form that can be shown: at most 99, each with a title, and without long
// texts.
DesktopPetTaskPanelInput normalized(DesktopPetTaskPanelInput input);

// Returns the panel's window. If there is none, creates a hidden one.
shell::Window& ensure_task_panel_window(App& app);
void hide_task_panel(App& app);
// Adapts the window to its rows and to the pet's position. Hides it if there are no rows or no pet.
DesktopPetTaskPanelState apply_task_panel(App& app);
DesktopPetTaskPanelState task_panel_state();

// ---- Following the pet

// Begins a drag and returns its number. `pet` is the pet's position, if the pet has a window.
std::uint64_t begin_dragging(DesktopPetDragSource source, std::optional<Position> pet);
// Ends the drag. Returns false if it had already ended, or if another one has begun.
bool end_dragging(std::uint64_t number);
std::uint64_t current_drag();
// Moves the panel along with the pet, and to the pet's other side if it has no room.
void reposition_after_pet_move(App& app, Position pet);

// Removes a completed task from the panel after the user has opened it. Returns false if there is
// no such task.
bool dismiss_completed_panel_task(const std::string& key);

void add_panel_commands(Commands& commands);

}  // namespace desktop_lib::commands::desktop_pet
