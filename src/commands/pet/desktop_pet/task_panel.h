#pragma once

#include "bridge/commands.h"
#include "commands/pet/desktop_pet/layout.h"

// The small window above or below the pet with the Codex tasks that run. The pet's page keeps the
// tasks; here they get their window. On the window's thread.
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
    bool overflow_expanded = false;  // Also the rows behind the third.
    bool compact = false;            // Only a bar, as long as the pet is dragged.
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

// What the user is dragging: the pet goes along in any case.
enum class DesktopPetDragSource { pet, task_panel };
constexpr auto json_names(DesktopPetDragSource) {
    return std::array{json::named("pet", DesktopPetDragSource::pet),
                      json::named("taskPanel", DesktopPetDragSource::task_panel)};
}

// The logical height that the rows need.
double task_panel_height(const DesktopPetTaskPanelSnapshot& panel);

// The rows as they may be shown: short, with a title, at most 99 of them.
DesktopPetTaskPanelInput normalized(DesktopPetTaskPanelInput input);

// The window, hidden when it is new.
shell::Window& ensure_task_panel_window(App& app);
void hide_task_panel(App& app);
// Makes the window fit its rows and the pet's place; hides it without rows or without a pet.
DesktopPetTaskPanelState apply_task_panel(App& app);
DesktopPetTaskPanelState task_panel_state();

// ---- While the pet moves

// Begins a drag and gives its number. Without one, the page itself moves the window.
std::uint64_t begin_dragging(DesktopPetDragSource source, std::optional<Position> pet);
// False when the drag has ended already, or another one has begun.
bool end_dragging(std::uint64_t number);
std::uint64_t current_drag();
// The panel goes along, and changes sides when the pet leaves it no room.
void reposition_after_pet_move(App& app, Position pet);

// Takes a finished task out of the panel after the user has looked at it. False when there is none.
bool dismiss_completed_panel_task(const std::string& key);

void add_panel_commands(Commands& commands);

}  // namespace desktop_lib::commands::desktop_pet
