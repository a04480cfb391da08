#pragma once

#include <functional>
#include <string>

typedef struct _GtkWidget GtkWidget;

namespace vembra::app {

class PageViews;

// The page of a window that comes and goes. Its memory is given back when the window was hidden for a while; who comes
// back sooner finds everything as it was. Main thread only.
class PassingPage {
public:
    // `on_leave` is called whenever the page no longer listens: it went, or begins anew.
    PassingPage(PageViews&, std::string name, GtkWidget* container, std::function<void()> on_leave);

    void open();
    void leave_soon(); // the window is hidden
    GtkWidget* view() const { return m_view; } // nothing while there is none

private:
    bool leave(); // false when it has to wait

    PageViews& m_pages;
    std::string const m_name;
    GtkWidget* const m_container;
    std::function<void()> const m_on_leave;
    GtkWidget* m_view = nullptr;
    std::string m_address; // what it showed last
    unsigned m_timer = 0;
};

} // namespace vembra::app
