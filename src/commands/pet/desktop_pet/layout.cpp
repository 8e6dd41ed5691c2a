/*
 * Computes where the pet and its task panel go, without touching windows. The pet is drawn into
 * the nearest work area; the panel is centred on the pet, above or below it, and kept inside the
 * margins. Positions are computed in 64 bits and reduced to 32 at the end.
 */
#include "commands/pet/desktop_pet/layout.h"

#include <cmath>

namespace desktop_lib::commands::desktop_pet {

namespace {

// Returns how far a point is outside of a range, or 0 if it is inside.
std::int64_t distance(std::int64_t at, std::int64_t start, std::int64_t length) {
    if (at < start) return start - at;
    // The end isn't part of the range. For a start of 0 and a length of 100, 99 gives 0 and 100
    // gives 1, just as -1 does.
    return at < start + length ? 0 : at - (start + length) + 1;
}

std::int64_t shared_length(std::int64_t a, std::int64_t a_length, std::int64_t b,
                           std::int64_t b_length) {
    // Ranges that don't touch would give a negative length, hence the 0.
    return std::max<std::int64_t>(0, std::min(a + a_length, b + b_length) - std::max(a, b));
}

// If `most` is less than `least`, returns `least`.
std::int32_t clamped(std::int64_t at, std::int64_t least, std::int64_t most) {
    // `least` is applied last, so a pet of 150 in an area of 100 (0 to -50) stays at 0, with its
    // left or top edge visible.
    return static_cast<std::int32_t>(std::max(least, std::min(at, most)));
}

}  // namespace

Position clamp_pet_position_to_work_areas(const Rectangle& pet,
                                          const std::vector<Rectangle>& areas) {
    if (areas.empty()) return {pet.x, pet.y};
    const std::int64_t x = pet.x + std::int64_t{pet.width / 2},
                       y = pet.y + std::int64_t{pet.height / 2};
    // Compares the distance of the pet's centre first: 30 across and 40 down give 2500. Among
    // equals, the larger overlap wins, since it is negated, and then the first area. Doubles are
    // used because squares of large distances can exceed 64 bits.
    const auto farness = [&](const Rectangle& area) {
        const double across = distance(x, area.x, area.width),
                     up = distance(y, area.y, area.height);
        const double overlap =
            static_cast<double>(shared_length(pet.x, pet.width, area.x, area.width)) *
            shared_length(pet.y, pet.height, area.y, area.height);
        return std::pair(across * across + up * up, -overlap);
    };
    const auto& area = *std::ranges::min_element(areas, {}, farness);
    return {clamped(pet.x, area.x, std::int64_t{area.x} + area.width - pet.width),
            clamped(pet.y, area.y, std::int64_t{area.y} + area.height - pet.height)};
}

TaskPanelGeometry TaskPanelGeometry::of(const shell::Monitor& monitor, double scale,
                                        double panel_height) {
    const auto pixels = [&](double logical) { return std::llround(logical * scale); };
    // `panel_width` needs its namespace here, because the member of that name would hide the
    // constant.
    return {
        .work_area = monitor.work_area,
        .pet_width = pixels(pet_size.width),
        .pet_height = pixels(pet_size.height),
        .panel_width = pixels(desktop_pet::panel_width),
        .panel_height = pixels(panel_height),
        .margin = pixels(16),
        .gap = pixels(10),
        .flip_threshold = std::max(static_cast<std::int32_t>(pixels(12)), 1),
    };
}

Position panel_position(bool below, Position pet, const TaskPanelGeometry& geometry) {
    // These names are bound by position, so they must follow the order of the members.
    const auto& [area, pet_width, pet_height, width, height, margin, gap, threshold] = geometry;
    const auto x = pet.x + pet_width / 2 - width / 2;
    const auto y = below ? pet.y + pet_height + gap : pet.y - gap - height;
    return {clamped(x, area.x + margin, area.x + std::int64_t{area.width} - margin - width),
            clamped(y, area.y + margin, area.y + std::int64_t{area.height} - margin - height)};
}

bool belongs_below(bool below, Position pet, const TaskPanelGeometry& geometry) {
    const auto& area = geometry.work_area;
    const auto above_room = pet.y - geometry.gap - (area.y + geometry.margin);
    const auto below_room = area.y + std::int64_t{area.height} - geometry.margin -
                            (pet.y + geometry.pet_height + geometry.gap);
    const auto height = geometry.panel_height;
    // The panel keeps its side as long as it fits, so it doesn't jump when both sides have room.
    // In an area from 0 to 1000 with a margin of 16 and a gap of 10, a pet at 400 with a height of
    // 200 has 374 on both sides: a panel of 350 stays, and one of 400 fits nowhere and goes above,
    // as the rooms are equal.
    if ((below ? below_room : above_room) >= height) return below;
    if ((below ? above_room : below_room) >= height) return !below;
    return above_room < below_room;
}

}  // namespace desktop_lib::commands::desktop_pet
