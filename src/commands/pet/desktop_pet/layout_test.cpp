#include "commands/pet/desktop_pet/layout.h"

#include <doctest/doctest.h>

#include "commands/pet/desktop_pet/task_panel.h"

using namespace desktop_lib::commands::desktop_pet;

namespace korvel::shell {
static std::ostream& operator<<(std::ostream& out, const Position& at) {
    return out << at.x << ", " << at.y;
}
}  // namespace korvel::shell

TEST_CASE("the pet stays on the screen that holds its middle") {
    const Rectangle left = {0, 50, 2880, 1750}, right = {2880, 0, 3840, 2160};
    struct Case {
        Position pet;
        std::vector<Rectangle> areas;
        Position expected;
    };
    const Case cases[] = {
        {{-50, 100}, {left}, {0, 100}},
        {{2800, 300}, {left, right}, {2880, 300}},
        {{2767, 300}, {left, right}, {2656, 300}},
        {{2700, 1700}, {left, right}, {2656, 1560}},
        {{-9, -9}, {}, {-9, -9}},
        {{700, 100}, {{500, 0, 100, 900}}, {500, 100}},
    };
    for (const auto& [pet, areas, expected] : cases) {
        CHECK(clamp_pet_position_to_work_areas({pet.x, pet.y, 224, 240}, areas) == expected);
    }
}

TEST_CASE("the panel keeps its side as long as it has room there") {
    const korvel::shell::Monitor monitor = {.work_area = {0, 50, 2880, 1750}};
    struct Case {
        Position pet;
        bool below;
        double height;
        bool expected_below;
        Position expected;
    };
    const Case cases[] = {
        {{2500, 1400}, false, 98, false, {2256, 1184}},
        {{100, 60}, false, 98, true, {32, 320}},
        {{1000, 800}, false, 360, true, {816, 1048}},
    };
    for (const auto& [pet, below, height, expected_below, expected] : cases) {
        const auto geometry = TaskPanelGeometry::of(monitor, 2, height);
        CHECK(belongs_below(below, pet, geometry) == expected_below);
        CHECK(panel_position(expected_below, pet, geometry) == expected);
    }
}

TEST_CASE("the panel is as high as its rows and projects") {
    const auto height = [](const std::vector<std::string>& projects, bool overflow,
                           bool expanded = true) {
        DesktopPetTaskPanelSnapshot panel{
            .total = projects.size(), .expanded = expanded, .overflow_expanded = overflow};
        for (const auto& project : projects)
            panel.items.push_back({.title = "t", .project_name = project});
        return task_panel_height(panel);
    };
    CHECK(height({}, false) == 42);
    CHECK(height({"A"}, false, false) == 42);
    CHECK(height({"A"}, false) == 98);
    CHECK(height({"A", "A", "B", "C", "C"}, false) == 206);
    CHECK(height({"A", "A", "B", "C", "C"}, true) == 294);
    CHECK(height({"1", "2", "3", "4", "5", "6", "7", "8", "9", "10"}, true) == 360);
}

TEST_CASE("rows are made fit to be shown") {
    DesktopPetTaskPanelInput input{.total = 1, .completed = 5, .expanded = true};
    input.items.assign(
        150, {.title = "t", .project_name = " ", .thread_hash = "abc", .state = "running"});
    input.items[0].title = " Fix\t the \n build ";
    input.items[0].thread_hash = "BA7816BF";
    input.items[98].title = " \n";
    const auto shown = normalized(input);
    CHECK(shown.items.size() == 98);
    CHECK(shown.total == 98);
    CHECK(shown.completed == 5);
    CHECK(shown.items[0].title == "Fix the build");
    CHECK(shown.items[0].project_name == "其他任务");
    CHECK(shown.items[0].thread_hash == "BA7816BF");
    CHECK(shown.items[1].state == "working");
    CHECK(!shown.items[1].thread_hash);
    CHECK(!normalized({.total = 3, .completed = 1, .expanded = true}).expanded);
}
