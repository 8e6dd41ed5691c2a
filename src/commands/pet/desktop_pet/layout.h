#pragma once

#include "shell/shell.h"

// Where the pet and its panel may stand. In physical pixels where nothing else is said; nothing
// here touches a window.
namespace desktop_lib::commands::desktop_pet {

using shell::Position;
using shell::Rectangle;

inline constexpr shell::Size pet_size = {112, 120};  // Logical, like the next one.
inline constexpr double panel_width = 296;

// The place nearest to the pet's where all of it can be seen.
Position clamp_pet_position_to_work_areas(const Rectangle& pet,
                                          const std::vector<Rectangle>& work_areas);

// What one layout of the panel was made with: enough to move it along with the pet.
struct TaskPanelGeometry {
    Rectangle work_area;
    std::int64_t pet_width, pet_height, panel_width, panel_height;
    std::int64_t margin;          // To the edges of the work area.
    std::int64_t gap;             // Between pet and panel.
    std::int32_t flip_threshold;  // So far up or down the pet moves until the panel changes sides.

    static TaskPanelGeometry of(const shell::Monitor& monitor, double scale, double panel_height);
};

// The panel's corner when it hangs below the pet, or stands above it.
Position panel_position(bool below, Position pet, const TaskPanelGeometry& geometry);

// The side where the panel has room: the present one if it can be. Else the larger one.
bool roomy_side(bool below, Position pet, const TaskPanelGeometry& geometry);

}  // namespace desktop_lib::commands::desktop_pet
