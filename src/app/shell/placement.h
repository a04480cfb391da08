#pragma once

#include <algorithm>

// Where the companion stands, in pixels of the screen. Button and panel share their lower right corner.
namespace vembra::app {

struct Area {
    int left = 0;
    int top = 0;
    int width = 1920;
    int height = 1040;
};
struct Point {
    int x = 0;
    int y = 0;
    bool operator==(Point const&) const = default;
};
struct Size {
    int width;
    int height;
};

inline constexpr Size ORB {64, 64};
inline constexpr Size PANEL {400, 560};

constexpr Point clamped(Point at, Size size, Area area)
{
    return {std::clamp(at.x, area.left, std::max(area.left, area.left + area.width - size.width)),
        std::clamp(at.y, area.top, std::max(area.top, area.top + area.height - size.height))};
}
constexpr Point default_orb_position(Area area)
{
    constexpr int FROM_EDGE = 80;
    return {std::max(area.left, area.left + std::max(area.width, ORB.width) - FROM_EDGE),
        std::max(area.top, area.top + std::max(area.height, ORB.height) - FROM_EDGE)};
}
constexpr Point clamp_orb_position(Point at, Area area)
{
    return clamped(at, ORB, area);
}
constexpr Point expanded_panel_position(Point orb, Area area)
{
    return clamped({orb.x + ORB.width - PANEL.width, orb.y + ORB.height - PANEL.height}, PANEL, area);
}

} // namespace vembra::app
