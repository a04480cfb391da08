#include "app/shell/spotlight.h"

#include "app/shell/appearance.h"
#include "app/shell/gobject.h"

#include <cmath>
#include <gdk/gdkx.h>
#include <gtk/gtk.h>
#include <utility>

namespace vembra::app {

static constexpr int FIRST_WIDTH = 736; // until the page tells
static constexpr int FIRST_HEIGHT = 88;
// Where the desktop draws no shadows.
static constexpr char PLAIN_BORDER[] =
    ".solid-csd decoration { padding: 0; border: 1px solid #8f8a80; box-shadow: none }";

void Spotlight::Free::operator()(GdkEvent* event) const
{
    gdk_event_free(event);
}

Spotlight::Spotlight(PageViews& pages)
    : m_window(gtk_window_new(GTK_WINDOW_TOPLEVEL))
    , m_content(gtk_event_box_new())
    , m_page(pages, "spotlight", m_content, [this] { m_is_page_there = false; })
{
    auto* const window = GTK_WINDOW(m_window);
    gtk_window_set_title(window, "Vembra — Ask");
    gtk_window_set_titlebar(window, gtk_fixed_new()); // an empty one, for the shadow
    Owned<GtkCssProvider> const style(gtk_css_provider_new());
    gtk_css_provider_load_from_data(style.get(), PLAIN_BORDER, -1, nullptr);
    gtk_style_context_add_provider_for_screen(
        gtk_widget_get_screen(m_window), GTK_STYLE_PROVIDER(style.get()), GTK_STYLE_PROVIDER_PRIORITY_APPLICATION);
    gtk_window_set_resizable(window, FALSE);
    gtk_container_add(GTK_CONTAINER(m_window), m_content);
    gtk_widget_show(m_content);
    gtk_window_set_keep_above(window, TRUE);
    gtk_window_set_skip_taskbar_hint(window, TRUE);
    gtk_window_set_skip_pager_hint(window, TRUE);
    gtk_window_set_type_hint(window, GDK_WINDOW_TYPE_HINT_DIALOG);
    connect<&Spotlight::on_key, Spotlight, GdkEventKey*>(m_window, "key-press-event", this);
    connect<&Spotlight::on_other_window, Spotlight, GdkEventFocus*>(m_window, "focus-out-event", this);
    connect<&Spotlight::on_close, Spotlight, GdkEvent*>(m_window, "delete-event", this);
    connect<&Spotlight::on_draw, Spotlight, cairo_t*>(m_window, "draw", this);
}

// In the upper part of the screen that the user works at, where the desktop lets programs choose.
void Spotlight::place(int page_width, int page_height)
{
    int const width = int(std::ceil(page_width * page_scale()));
    int const height = int(std::ceil(page_height * page_scale()));
    gtk_widget_set_size_request(m_content, width, height);
    GdkDisplay* const display = gtk_widget_get_display(m_window);
    if (!GDK_IS_X11_DISPLAY(display))
        return;
    int x = 0;
    int y = 0;
    gdk_device_get_position(gdk_seat_get_pointer(gdk_display_get_default_seat(display)), nullptr, &x, &y);
    GdkRectangle area;
    gdk_monitor_get_workarea(gdk_display_get_monitor_at_point(display, x, y), &area);
    gtk_window_move(GTK_WINDOW(m_window), area.x + (area.width - width) / 2, area.y + area.height / 6);
}

void Spotlight::show()
{
    if (!gtk_widget_get_visible(m_window))
        place(FIRST_WIDTH, FIRST_HEIGHT);
    m_needs_page = true;
    bring_forward(m_window);
    gtk_widget_queue_draw(m_window);
}

// The user types on, and gets the keyboard once the window is drawn. Making a page takes longer.
int Spotlight::on_draw(cairo_t*)
{
    if (std::exchange(m_needs_page, false))
        g_idle_add(
            [](gpointer self) -> gboolean {
                static_cast<Spotlight*>(self)->open_page();
                return G_SOURCE_REMOVE;
            },
            this);
    return FALSE;
}

void Spotlight::open_page()
{
    if (!gtk_widget_get_visible(m_window))
        return;
    m_page.open();
    gtk_widget_grab_focus(m_page.view());
}

void Spotlight::hide()
{
    m_typed.clear();
    gtk_widget_hide(m_window);
    m_page.leave_soon();
}

void Spotlight::toggle()
{
    if (gtk_widget_get_visible(m_window))
        hide();
    else
        show();
}

void Spotlight::fit(int width, int height)
{
    place(width, height);
    m_is_page_there = true;
    for (auto const& event : std::exchange(m_typed, {}))
        gtk_main_do_event(event.get());
}

int Spotlight::on_key(GdkEventKey* event)
{
    if (m_is_page_there)
        return FALSE;
    if (event->keyval == GDK_KEY_Escape)
        hide();
    else
        m_typed.emplace_back(gdk_event_copy(reinterpret_cast<GdkEvent*>(event)));
    return TRUE;
}

int Spotlight::on_other_window(GdkEventFocus*)
{
    hide();
    return FALSE;
}

int Spotlight::on_close(GdkEvent*)
{
    hide();
    return TRUE;
}

} // namespace vembra::app
