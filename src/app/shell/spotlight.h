#pragma once

#include "app/shell/passing_page.h"

#include <functional>
#include <memory>
#include <vector>

typedef struct _cairo cairo_t;
typedef union _GdkEvent GdkEvent;
typedef struct _GdkEventFocus GdkEventFocus;
typedef struct _GdkEventKey GdkEventKey;

namespace vembra::app {

// A small window with one line to ask from wherever the user is. Whatever closes it leads back there. Main thread only.
class Spotlight {
public:
    explicit Spotlight(PageViews&);

    void show();
    void hide();
    void toggle(); // what its key does
    // The page is there and wants to be this large, in its own pixels. What was typed before it came reaches it now.
    void fit(int width, int height);

private:
    struct Free {
        void operator()(GdkEvent*) const;
    };
    void place(int page_width, int page_height);
    int on_key(GdkEventKey*);
    int on_other_window(GdkEventFocus*);
    int on_close(GdkEvent*);
    int on_draw(cairo_t*);
    void open_page();

    GtkWidget* m_window;
    GtkWidget* m_content;
    PassingPage m_page;
    bool m_needs_page = false;
    bool m_is_page_there = false;
    std::vector<std::unique_ptr<GdkEvent, Free>> m_typed; // before the page was there
};

} // namespace vembra::app
