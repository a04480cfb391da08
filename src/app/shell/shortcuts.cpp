#include "app/shell/shortcuts.h"

#include "app/commands/window_commands.h"
#include "base/log.h"
#include "commands/registry.h"

#include <X11/Xlib.h>
#include <X11/keysym.h>
#include <gdk/gdkx.h>

namespace vembra::app {

static constexpr std::string_view TARGET = "vembra_app_lib";

struct Shortcut {
    std::string_view name;
    KeySym key;
    unsigned modifiers;
    std::string_view event;
    std::string_view command; // which the page calls then; without it the keys are left to others
};
static constexpr Shortcut SHORTCUTS[] = {
    {"Alt+Space", XK_space, Mod1Mask, "open-spotlight", "hybrid_rag_search"},
    {"Alt+Shift+M", XK_m, Mod1Mask | ShiftMask, "toggle-meeting-shortcut", "start_meeting_capture"},
};
static constexpr unsigned LOCKS = LockMask | Mod2Mask; // Caps Lock and Num Lock don't matter

static bool claim(GdkDisplay* display, Shortcut const& shortcut)
{
    Display* const x = gdk_x11_display_get_xdisplay(display);
    gdk_x11_display_error_trap_push(display);
    for (unsigned const locks : {0u, unsigned(LockMask), unsigned(Mod2Mask), LOCKS})
        XGrabKey(x, XKeysymToKeycode(x, shortcut.key), shortcut.modifiers | locks, DefaultRootWindow(x), True,
            GrabModeAsync, GrabModeAsync);
    return gdk_x11_display_error_trap_pop(display) == 0;
}

static GdkFilterReturn on_event(GdkXEvent* raw, GdkEvent*, gpointer on_press)
{
    auto* const event = static_cast<XEvent*>(raw);
    if (event->type != KeyPress)
        return GDK_FILTER_CONTINUE;
    for (Shortcut const& shortcut : SHORTCUTS) {
        if (event->xkey.keycode == XKeysymToKeycode(event->xkey.display, shortcut.key)
            && (event->xkey.state & (ShiftMask | ControlMask | Mod1Mask | Mod4Mask)) == shortcut.modifiers) {
            (*static_cast<std::function<void(std::string_view)>*>(on_press))(shortcut.event);
            return GDK_FILTER_REMOVE;
        }
    }
    return GDK_FILTER_CONTINUE;
}

std::vector<std::string_view> claim_shortcuts(std::function<void(std::string_view event)> on_press)
{
    GdkDisplay* const display = gdk_display_get_default();
    bool const can_claim = GDK_IS_X11_DISPLAY(display);
    std::vector<std::string_view> claimed;
    for (Shortcut const& shortcut : SHORTCUTS) {
        if (!page_commands().has(shortcut.command))
            continue;
        if (can_claim && claim(display, shortcut))
            claimed.push_back(shortcut.event);
        else
            log::warn(TARGET,
                "Global shortcut could not be claimed; falling back to in-app shortcut (shortcut: {}, {})",
                shortcut.name, can_claim ? "another program has it" : "the desktop lets no program claim keys");
    }
    if (can_claim)
        gdk_window_add_filter(gdk_get_default_root_window(), on_event,
            new std::function<void(std::string_view)>(std::move(on_press))); // for the rest of the program
    return claimed;
}

} // namespace vembra::app
