#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

namespace vembra::platform {

enum class WindowKind : uint8_t {
    Normal,
    Dialog,
    Desktop, // the desktop's own background, panels and menus
};

struct DesktopWindow {
    uint64_t id = 0; // belongs to this one appearance: no other window gets it, also once this one is closed
    uint32_t pid = 0;
    std::string window_class; // "firefox-esr"; what the program calls this kind of window
    WindowKind kind = WindowKind::Normal;
};

// What the user looks at, and whether they are there. Nothing here waits for the program that owns a window. Any thread
// may ask.
class Desktop {
public:
    virtual ~Desktop() = default;
    virtual std::optional<DesktopWindow> foreground_window() = 0;
    virtual std::string window_title(uint64_t window) = 0;
    // Grows when another window comes to the front or the one in front changes its title, even if only for a moment.
    virtual uint64_t change_count() = 0;
    virtual uint32_t idle_seconds() = 0; // since the last key or movement of the mouse; 0 when nobody can tell
    virtual bool is_locked() = 0;
    virtual bool tells_every_window() { return true; } // some name only those that describe themselves
};
std::unique_ptr<Desktop> open_desktop();

} // namespace vembra::platform
