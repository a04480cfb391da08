#pragma once

#include "app/loop/workstream_loop.h"
#include "app/shell/companion.h"
#include "app/shell/page_views.h"
#include "app/shell/passing_page.h"
#include "app/shell/spotlight.h"
#include "app/shell/tray.h"
#include "base/result.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

typedef union _GdkEvent GdkEvent;
typedef struct _GdkEventWindowState GdkEventWindowState;

namespace vembra::app {

// The program's windows, its icon in the tray and its keys. Closing the window doesn't end the program: the companion
// and the tray bring it back. Main thread only, but for tell_dashboard().
class Shell {
public:
    Shell(std::shared_ptr<PageViews>, daemon::DaemonRuntimeState&);

    void show_main_window();
    void hide_to_tray();
    // The files that the user chooses; none when they think better of it.
    std::vector<std::string> choose_files(std::string const& title, bool folders);
    std::optional<std::string> choose_backup();
    std::optional<std::string> choose_new_file(std::string const& name); // to be written, also over an old one
    void show_state(WorkstreamLoop::Shown const&); // in the tray

    // An event for the page in the main window. One that isn't there or still loads gets it as soon as it listens.
    void tell_dashboard(std::string event, std::string json);
    // The page listens now. Gives what has waited for it under this name and tells it the rest.
    std::vector<std::string> start_telling(std::string_view asked_event);

    bool has_ask_key() const { return m_has_ask_key; }
    Companion& companion() { return m_companion; }
    Spotlight& spotlight() { return m_spotlight; }
    GtkWidget* window() const { return m_window; }

private:
    void toggle_tracking();
    void tell_way_back();
    int on_close(GdkEvent*);
    int on_state(GdkEventWindowState*);

    std::shared_ptr<PageViews> m_pages;
    daemon::DaemonRuntimeState& m_daemon;
    GtkWidget* m_window;
    PassingPage m_page;
    std::optional<Point> m_place;
    std::string m_notice; // the last one
    bool m_has_ask_key = false;
    bool m_is_page_listening = false;
    std::vector<std::pair<std::string, std::string>> m_waiting;
    Companion m_companion;
    Spotlight m_spotlight;
    Tray m_tray;
};

} // namespace vembra::app
