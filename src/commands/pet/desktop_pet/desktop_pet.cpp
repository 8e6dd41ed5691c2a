/*
 * Creates the pet's window, keeps it within the monitors' work areas and stores its position and
 * switch in settings.json. Changes to the switch are saved before the windows are touched, while
 * positions are saved in the background after the window has moved. A drag gets a number from
 * `begin_dragging`; once the mouse button is up, `finish_dragging` uses it to end the drag, pull
 * the pet back inside, save the place and refresh the task panel. Window work runs on the window's
 * thread, and code that waits for the disk is kept off it where a drag or a window event causes
 * the saving.
 */
#include "commands/pet/desktop_pet/desktop_pet.h"

#include "base/log.h"
#include "commands/pet/desktop_pet/task_panel.h"
#include "net/runtime.h"

namespace desktop_lib::commands::desktop_pet {

using namespace std::chrono_literals;

namespace {

constexpr auto enabled_key = "desktopPet.enabled", position_key = "desktopPet.position";

// The form in which the position is stored as JSON. Both fields are required, so a record that
// lacks one can't be decoded and `saved_position` returns nothing.
struct PetWindowPosition {
    std::int32_t x, y;

    static constexpr auto fields = std::tuple{
        json::required("x", &PetWindowPosition::x),
        json::required("y", &PetWindowPosition::y),
    };
};

shell::SettingsFile& store(App& app) {
    try {
        return app.shell().settings().file("settings.json");
    } catch (const Failure& failure) {
        // The log gets the real cause, and the caller gets a general message that can be shown to
        // the user.
        log_line("[desktop_pet] open settings store: {}", failure.message());
        throw Failure(friendly_error);
    }
}

// Changes a setting and saves the file. If saving fails, the new value stays in memory. Blocks.
void save(App& app, std::string_view key, json::Value value, std::string_view step) {
    auto& file = store(app);
    file.set(key, std::move(value));
    try {
        file.save();
    } catch (const Failure& failure) {
        log_line("[desktop_pet] {}: {}", step, failure.message());
        throw Failure(friendly_error);
    }
}

void save_position(App& app, std::int32_t x, std::int32_t y) {
    save(app, position_key, json::encode(PetWindowPosition{x, y}), "save overlay position");
}

// Runs in the background, so that the window's thread doesn't wait for the disk.
Task<void> save_position_later(App& app, Position place) {
    // `place` is a parameter, so it lives in the coroutine's frame and the lambda can refer to it
    // until the write has ended.
    try {
        co_await blocking([&] { save_position(app, place.x, place.y); });
    } catch (const Failure&) {
        // `save` has logged the failure. The pet will be at its previous position after the next
        // start.
    }
}

// ---- The pet's position

std::vector<Rectangle> work_areas(App& app) {
    std::vector<Rectangle> areas;
    for (const auto& monitor : app.shell().monitors()) areas.push_back(monitor.work_area);
    return areas;
}

Rectangle frame_of(const shell::Window& window) {
    const auto [x, y] = window.position();
    const auto size = window.size();
    return {x, y, static_cast<std::uint32_t>(size.width), static_cast<std::uint32_t>(size.height)};
}

// A Failure while reading or decoding counts as having no saved position, so a damaged setting
// can't keep the window from being created.
std::optional<Position> saved_position(App& app) {
    try {
        const auto [x, y] = json::decode<PetWindowPosition>(store(app).get(position_key));
        return Position{x, y};
    } catch (const Failure&) {
        return std::nullopt;
    }
}

// Returns the saved position, adjusted so that the whole pet is visible. Returns nothing if no
// monitor shows that position any more.
std::optional<Position> saved_visible_position(App& app, const shell::Window& window) {
    const auto saved = saved_position(app);
    if (!saved) return std::nullopt;
    auto pet = frame_of(window);
    pet.x = saved->x;
    pet.y = saved->y;
    // The pet's centre decides, and it is compared with the whole monitor, not the work area. So a
    // pet whose centre is over a taskbar still belongs to that monitor and is only pushed into a
    // work area below. The sums have 64 bits because a saved coordinate may be close to the limit
    // of 32 bits.
    const auto shows = [&](const shell::Monitor& monitor) {
        return monitor.bounds.contains(std::int64_t{pet.x} + pet.width / 2,
                                       std::int64_t{pet.y} + pet.height / 2);
    };
    if (std::ranges::none_of(app.shell().monitors(), shows)) return std::nullopt;
    return clamp_pet_position_to_work_areas(pet, work_areas(app));
}

void move_to_saved_position(App& app, shell::Window& window) {
    if (const auto place = saved_visible_position(app, window)) return window.set_position(*place);
    const auto areas = work_areas(app);
    if (areas.empty()) return;
    const auto [x, y, width, height] = areas.front();
    const auto pet = frame_of(window);
    // Places the pet near the bottom right corner of the first work area. For an area of 1920 by
    // 1040 at 0, 0 and a pet of 200 by 200, that is 1692, 792. With unsigned sizes the sums wrap
    // around for negative results, and the cast restores them: an area that starts at -1920 gives
    // -228.
    window.set_position({static_cast<std::int32_t>(x + width - pet.width - 28),
                         static_cast<std::int32_t>(y + height - pet.height - 48)});
}

// ---- Switching the pet on and off

struct DesktopPetStatus {
    bool enabled = false;
    bool visible = false;

    static constexpr auto fields = std::tuple{
        json::required("enabled", &DesktopPetStatus::enabled),
        json::required("visible", &DesktopPetStatus::visible),
    };
};

DesktopPetStatus status(App& app) {
    const auto* window = app.shell().window(overlay_label);
    // The two values can differ: the pet may be switched on while its window doesn't exist or is
    // hidden.
    return {enabled(app), window && window->visible()};
}

void save_enabled(App& app, bool on) {
    save(app, enabled_key, on, "save enabled state");
}

void show_overlay(App& app) {
    auto& pet = ensure_pet_window(app);
    // Comes before `show`, so that a Failure here leaves a new pet window hidden.
    ensure_task_panel_window(app);
    pet.show();
}

// Saves the setting first, so that the pet appears at the next start even if it can't be shown now.
DesktopPetStatus set_enabled(App& app, bool on) {
    save_enabled(app, on);
    // Saving blocks, so it was done on the calling thread; only the changes to windows move to the
    // window's thread. If saving throws, this isn't reached and the windows stay as they are.
    return app.on_window_thread([&] {
        if (on) {
            show_overlay(app);
        } else {
            if (auto* window = app.shell().window(overlay_label)) window->hide();
            hide_task_panel(app);
        }
        return status(app);
    });
}

// ---- Dragging

DesktopPetTaskPanelState finish_dragging(App& app, std::uint64_t drag) {
    // Both `finish_after_release` and `set_dragging` can try to end the same drag. If
    // `end_dragging` refuses the number, the pet is neither moved nor saved here.
    if (!end_dragging(drag)) return task_panel_state();
    auto& pet = ensure_pet_window(app);
    const auto frame = frame_of(pet);
    const auto inside = clamp_pet_position_to_work_areas(frame, work_areas(app));
    if (inside != Position{frame.x, frame.y}) pet.set_position(inside);
    // Saves the adjusted place even if the window didn't have to be moved, because the drag itself
    // has changed it.
    app.background().start(save_position_later(app, inside));
    return apply_task_panel(app);
}

// Ends the drag when the mouse button is released. The page can't notice that, because the desktop
// captures the mouse while it moves the window.
Task<void> finish_after_release(App& app, std::uint64_t drag) {
    // Shared with the posted functions, which may still run after this coroutine has gone. It is
    // atomic because the window's thread writes it while the coroutine reads it.
    const auto released = std::make_shared<std::atomic<bool>>(false);
    while (!*released) {
        co_await sleep_for(16ms);
        // The button is queried on the window's thread. The answer arrives later, so the loop may
        // notice it one or more rounds after the release.
        app.shell().post([&app, released] { *released = !app.shell().mouse_button_pressed(); });
    }
    // Wait a little, because some desktops report the window's new position late.
    co_await sleep_for(80ms);
    // Nobody waits for the posted function, so it has to catch and log a Failure itself.
    app.shell().post([&app, drag] {
        try {
            finish_dragging(app, drag);
        } catch (const Failure& failure) {
            log_line("[desktop_pet] finish pet dragging: {}", failure.message());
        }
    });
}

void start_dragging(App& app, DesktopPetDragSource source) {
    auto& pet = ensure_pet_window(app);
    // The position is taken before the desktop begins to move the window, so it is the place where
    // the drag started.
    const auto drag = begin_dragging(source, pet.position());
    pet.start_dragging();
    app.background().start(finish_after_release(app, drag));
}

DesktopPetTaskPanelState set_dragging(App& app, bool dragging, DesktopPetDragSource source) {
    if (dragging) {
        const auto* pet = app.shell().window(overlay_label);
        begin_dragging(source, pet ? std::optional(pet->position()) : std::nullopt);
        return apply_task_panel(app);
    }
    // While the button is still down, a report that dragging has ended is ignored and the drag
    // goes on.
    if (app.shell().mouse_button_pressed()) return task_panel_state();
    return finish_dragging(app, current_drag());
}

}  // namespace

bool enabled(App& app) {
    return store(app).get(enabled_key).boolean().value_or(false);
}

shell::WindowOptions floating_window(std::string label, std::string title, std::string page,
                                     shell::Size size) {
    return {.label = std::move(label),
            .title = std::move(title),
            .page = std::move(page),
            .size = size,
            .visible = false,
            .focusable = false,
            .decorated = false,
            .resizable = false,
            .transparent = true,
            .always_on_top = true,
            .in_taskbar = false};
}

shell::Window& ensure_pet_window(App& app) {
    if (auto* window = app.shell().window(overlay_label)) return *window;
    auto& window = app.shell().create_window(
        floating_window(overlay_label, "Mibo", "index.html?window=pet", pet_size));
    move_to_saved_position(app, window);
    // Saves the position again if it had to be adjusted to fit a work area. If no monitor shows
    // the saved position, `place` is empty and the default corner isn't saved, so the pet can
    // return when that monitor is back.
    if (const auto place = saved_visible_position(app, window);
        place && place != saved_position(app)) {
        app.background().start(save_position_later(app, *place));
    }
    return window;
}

void on_close_requested(App& app, const std::string& window) {
    if (window != overlay_label) return;
    hide_task_panel(app);
    // The lambda gets `app` as a parameter because the lambda object is gone when this statement
    // ends, while the coroutine goes on. Parameters are kept in the coroutine's frame; captures
    // would be lost with the lambda.
    app.background().start([](App& app) -> Task<void> {
        try {
            co_await blocking([&] { save_enabled(app, false); });
        } catch (const Failure& failure) {
            log_line("[desktop_pet] disable overlay after close: {}", failure.message());
        }
    }(app));
}

void on_moved(App& app, const std::string& window, Position position) {
    if (window != overlay_label) return;
    try {
        // Only the panel follows here. The position isn't saved with each move but when the drag
        // ends.
        reposition_after_pet_move(app, position);
    } catch (const Failure& failure) {
        log_line("[desktop_pet] refresh task panel follow geometry: {}", failure.message());
    }
}

void on_monitors_changed(App& app) {
    auto* pet = app.shell().window(overlay_label);
    if (!pet) return;
    // Starts from the stored position, not the current one, and doesn't store the result. So a pet
    // that was moved away from a removed monitor goes back once it is there again.
    move_to_saved_position(app, *pet);
    try {
        apply_task_panel(app);
    } catch (const Failure& failure) {
        log_line("[desktop_pet] refresh task panel on a changed desktop: {}", failure.message());
    }
}

void on_start(App& app) {
    try {
        if (enabled(app)) show_overlay(app);
    } catch (const Failure& failure) {
        // A pet that can't be restored is only logged, so a Failure doesn't get out into the start
        // of the app.
        log_line("[desktop_pet] restore overlay: {}", failure.message());
    }
}

void add_commands(Commands& commands) {
    commands.on_window_thread("desktop_pet_status", status);
    // Run these calls in order, so that the last of two quick clicks counts.
    commands.in_order("set_desktop_pet_enabled", set_enabled, "enabled");
    // Writes to the disk, so it isn't registered for the window's thread like the commands for
    // dragging.
    commands.in_order("save_desktop_pet_position", save_position, "x", "y");
    commands.on_window_thread("start_desktop_pet_dragging", start_dragging, "source");
    commands.on_window_thread("set_desktop_pet_dragging", set_dragging, "dragging", "source");
}

}  // namespace desktop_lib::commands::desktop_pet
