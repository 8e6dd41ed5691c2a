#include "commands/pet/desktop_pet/task_panel.h"

#include <set>

#include "base/text.h"
#include "commands/pet/desktop_pet/desktop_pet.h"
#include "commands/pet/desktop_pet/tasks.h"

namespace desktop_lib::commands::desktop_pet {

namespace {

constexpr auto panel_label = "pet-task-panel";
constexpr Event<DesktopPetTaskPanelSnapshot> panel_event{"korvel://pet-task-panel"};
constexpr Event<bool> panel_expanded_event{"korvel://pet-panel-expanded"};

constexpr double collapsed_height = 42;
constexpr std::size_t shown_at_first = 3;

// The state of the task panel. Only for use on the window's thread, like the windows themselves.
struct TaskPanelRuntime {
    DesktopPetTaskPanelSnapshot panel;  // Without `compact`, which `snapshot` adds.
    bool shown = false;
    std::optional<TaskPanelGeometry> geometry;  // The measures of the last layout.

    std::uint64_t drag = 0;
    bool dragging = false;
    DesktopPetDragSource drag_source = DesktopPetDragSource::pet;
    std::optional<Position> pet;
    // How far the pet has moved down since the panel last changed sides; negative for up.
    std::int64_t vertical_travel = 0;

    bool below() const { return panel.placement == Placement::below; }
    void set_below(bool below) { panel.placement = below ? Placement::below : Placement::above; }
    bool is_compact() const { return dragging && panel.items.size() >= 2; }
};
TaskPanelRuntime& runtime() {
    static TaskPanelRuntime runtime;
    return runtime;
}

DesktopPetTaskPanelSnapshot snapshot() {
    auto panel = runtime().panel;
    panel.compact = runtime().is_compact();
    return panel;
}

std::string shortened(std::string_view text, std::size_t most) {
    return std::string(text::first_characters(text::with_single_blanks(text), most));
}

DesktopPetTaskPanelState update(App& app, DesktopPetTaskPanelInput input) {
    input = normalized(std::move(input));
    auto& panel = runtime().panel;
    panel.items = std::move(input.items);
    panel.total = input.total;
    panel.completed = input.completed;
    panel.expanded = input.expanded;
    panel.overflow_expanded &= panel.items.size() > shown_at_first;
    return apply_task_panel(app);
}

DesktopPetTaskPanelState set_expanded(App& app, bool expanded) {
    runtime().panel.expanded = expanded;
    const auto state = apply_task_panel(app);
    app.emit(panel_expanded_event, expanded, overlay_label);
    return state;
}

DesktopPetTaskPanelState set_overflow_expanded(App& app, bool expanded) {
    auto& panel = runtime().panel;
    panel.overflow_expanded = expanded && panel.items.size() > shown_at_first;
    return apply_task_panel(app);
}

// Puts the panel above the pet when the user drags the pet down, and below it when the pet goes up.
void follow_travel(Position pet) {
    auto& now = runtime();
    const auto before = std::exchange(now.pet, pet);
    if (now.drag_source == DesktopPetDragSource::task_panel) {
        now.vertical_travel = 0;
    } else if (before && before->y != pet.y) {
        now.vertical_travel += std::int64_t{pet.y} - before->y;
        const auto threshold = now.geometry ? now.geometry->flip_threshold : 12;
        if (std::abs(now.vertical_travel) < threshold) return;
        now.set_below(now.vertical_travel < 0);
        now.vertical_travel = 0;
    }
}

}  // namespace

double task_panel_height(const DesktopPetTaskPanelSnapshot& panel) {
    if (panel.compact || !panel.expanded || panel.items.empty()) return collapsed_height;
    const auto rows =
        panel.overflow_expanded ? panel.items.size() : std::min(panel.items.size(), shown_at_first);
    std::set<std::string_view> projects;
    for (const auto& item : std::span(panel.items).first(rows)) projects.insert(item.project_name);
    const double height = 46.0 + 20 * projects.size() + 4 * (projects.size() - 1) + 32 * rows +
                          (panel.total > shown_at_first ? 20 : 0);
    return std::min(height, 360.0);
}

DesktopPetTaskPanelInput normalized(DesktopPetTaskPanelInput input) {
    constexpr std::size_t most_items = 99;
    auto& items = input.items;
    if (items.size() > most_items) items.resize(most_items);
    for (auto& item : items) {
        item.key = text::first_characters(item.key, 128);
        item.title = shortened(item.title, 160);
        item.project_name = shortened(item.project_name, 80);
        if (item.project_name.empty()) item.project_name = other_tasks;
        if (item.thread_hash && !valid_thread_hash(*item.thread_hash)) item.thread_hash.reset();
        constexpr std::array states = {"working", "waiting", "success", "failure"};
        if (std::ranges::count(states, item.state) == 0) item.state = "working";
    }
    std::erase_if(items, [](const auto& item) { return item.title.empty(); });

    if (items.empty()) return {};
    input.total =
        std::min<std::uint64_t>(std::max<std::uint64_t>(input.total, items.size()), most_items);
    input.completed = std::min(input.completed, input.total);
    return input;
}

shell::Window& ensure_task_panel_window(App& app) {
    if (auto* window = app.shell().window(panel_label)) return *window;
    return app.shell().create_window(floating_window(
        panel_label, "Mibo任务", "index.html?window=pet-tasks", {panel_width, collapsed_height}));
}

void hide_task_panel(App& app) {
    runtime().shown = false;
    if (auto* window = app.shell().window(panel_label)) window->hide();
}

DesktopPetTaskPanelState task_panel_state() {
    return {runtime().shown, runtime().panel.placement};
}

DesktopPetTaskPanelState apply_task_panel(App& app) {
    auto& now = runtime();
    const bool is_on = enabled(app);
    auto* pet = is_on ? &ensure_pet_window(app) : nullptr;
    if (!pet || now.panel.items.empty()) {
        hide_task_panel(app);
        return task_panel_state();
    }
    auto& window = ensure_task_panel_window(app);
    auto monitor = pet->monitor();
    if (const auto all = app.shell().monitors(); !monitor && !all.empty()) monitor = all.front();
    if (!monitor) throw Failure(friendly_error);

    auto shown = snapshot();
    // During a drag, the window gets the height of a collapsed panel, even for a single task.
    // `snapshot` sets `compact` only for two or more tasks.
    shown.compact = now.dragging;
    const auto height = task_panel_height(shown);
    const auto place = pet->position();
    now.geometry = TaskPanelGeometry::of(*monitor, pet->scale_factor(), height);
    if (now.drag_source == DesktopPetDragSource::pet) {
        now.set_below(belongs_below(now.below(), place, *now.geometry));
    }
    now.pet = place;
    now.vertical_travel = 0;
    now.shown = true;

    window.set_size({panel_width, height});
    window.set_position(panel_position(now.below(), place, *now.geometry));
    app.emit(panel_event, snapshot(), panel_label);
    window.show();
    return task_panel_state();
}

std::uint64_t begin_dragging(DesktopPetDragSource source, std::optional<Position> pet) {
    auto& now = runtime();
    now.dragging = true;
    now.drag_source = source;
    now.vertical_travel = 0;
    if (pet) now.pet = pet;
    return ++now.drag;
}

std::uint64_t current_drag() {
    return runtime().drag;
}

bool end_dragging(std::uint64_t number) {
    auto& now = runtime();
    if (number != now.drag || !now.dragging) return false;
    now.dragging = false;
    now.vertical_travel = 0;
    return true;
}

void reposition_after_pet_move(App& app, Position pet) {
    auto& now = runtime();
    const bool was_below = now.below();
    follow_travel(pet);
    if (!now.shown) return;
    if (!now.geometry || !now.geometry->work_area.contains(pet.x + now.geometry->pet_width / 2,
                                                           pet.y + now.geometry->pet_height / 2)) {
        apply_task_panel(app);
        return;
    }
    if (now.drag_source == DesktopPetDragSource::pet) {
        now.set_below(belongs_below(now.below(), pet, *now.geometry));
    }
    if (auto* window = app.shell().window(panel_label)) {
        window->set_position(panel_position(now.below(), pet, *now.geometry));
    }
    if (now.below() != was_below) app.emit(panel_event, snapshot(), panel_label);
}

bool dismiss_completed_panel_task(const std::string& key) {
    auto& panel = runtime().panel;
    const auto found = std::ranges::find_if(
        panel.items, [&](const auto& item) { return item.key == key && item.state == "success"; });
    if (found == panel.items.end()) return false;
    panel.items.erase(found);
    panel.total -= panel.total > 0;
    panel.completed -= panel.completed > 0;
    panel.expanded &= !panel.items.empty();
    panel.overflow_expanded &= panel.items.size() > shown_at_first;
    return true;
}

void add_panel_commands(Commands& commands) {
    commands.on_window_thread("update_desktop_pet_task_panel", update, "input");
    commands.on_window_thread("desktop_pet_task_panel_snapshot", snapshot);
    commands.on_window_thread("set_desktop_pet_task_panel_expanded", set_expanded, "expanded");
    commands.on_window_thread("set_desktop_pet_task_panel_overflow_expanded", set_overflow_expanded,
                              "expanded");
    commands.event(panel_event);
    commands.event(panel_expanded_event);
}

}  // namespace desktop_lib::commands::desktop_pet
