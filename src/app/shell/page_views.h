#pragma once

#include "base/events.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

typedef struct _GtkWidget GtkWidget;

namespace vembra::daemon {
class DaemonRuntimeState;
}

namespace vembra::app {

class PageView;
class Shell;

// The web views of the program's windows. Each shows the page that is part of the program and nothing else, calls the
// program's commands, and hears its events. All but emit() is for the main thread.
class PageViews : public EventSink, public std::enable_shared_from_this<PageViews> {
public:
    static std::shared_ptr<PageViews> create(std::shared_ptr<daemon::DaemonRuntimeState>, bool is_automated);
    ~PageViews();
    void use(Shell& shell) { m_shell = &shell; } // before a page is opened

    // A view that loads the page for the window of this name, at `address` if there is one. It lives as long as its
    // widget. `on_leave` is called whenever its page begins anew, and so no longer listens.
    GtkWidget* open(std::string const& window, std::string const& address = {}, std::function<void()> on_leave = {});
    std::string address(std::string_view window) const;
    bool is_busy(std::string_view window) const; // with a command that its page called
    GtkWidget* first() const;

    void emit(std::string_view event, std::string_view json) override; // to the page in every window
    bool send(uint32_t, std::string_view) override { return false; } // channels belong to one view

private:
    friend PageView;
    struct Browser;
    std::shared_ptr<PageView> find(std::string_view window) const;
    PageViews(std::shared_ptr<daemon::DaemonRuntimeState>, bool is_automated);

    std::shared_ptr<daemon::DaemonRuntimeState> m_daemon;
    bool const m_is_automated;
    Shell* m_shell = nullptr;
    std::unique_ptr<Browser> m_browser;
    std::vector<std::shared_ptr<PageView>> m_views;
};

} // namespace vembra::app
