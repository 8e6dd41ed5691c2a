#pragma once

#include "shell/shell.h"

// Calculates the positions of the pet and its task panel, in physical pixels unless a comment says
// otherwise. Nothing here changes a window.
namespace desktop_lib::commands::desktop_pet {

using shell::Position;
using shell::Rectangle;

inline constexpr shell::Size pet_size = {112, 120};  // In logical pixels, like `panel_width`.
inline constexpr double panel_width = 296;

// Returns where to put the pet so that all of it is visible: at its present position if it is
// inside a work area, otherwise at the edge of the nearest one. A work area is the part of a screen
// that no taskbar covers.
Position clamp_pet_position_to_work_areas(const Rectangle& pet,
                                          const std::vector<Rectangle>& work_areas);

// The measures with which the task panel was last laid out. With them, the panel can follow the pet
// without a new layout.
struct TaskPanelGeometry {
    Rectangle work_area;
    std::int64_t pet_width, pet_height, panel_width, panel_height;
    std::int64_t margin;          // To the edges of the work area.
    std::int64_t gap;             // Between pet and panel.
    std::int32_t flip_threshold;  // How far the pet moves up or down until the panel changes sides.

    static TaskPanelGeometry of(const shell::Monitor& monitor, double scale, double panel_height);
};

// Returns the position of the panel's upper left corner, below or above the pet.
Position panel_position(bool below, Position pet, const TaskPanelGeometry& geometry);

// Returns whether the panel belongs below the pet. The panel keeps its present side if it fits
// there. Otherwise, it changes to the side with more room.
bool belongs_below(bool below, Position pet, const TaskPanelGeometry& geometry);

}  // namespace desktop_lib::commands::desktop_pet
