#include "app/shell/main_window.h"

#include "app/shell/page_views.h"

#include <gtk/gtk.h>

namespace vembra::app {

GtkWidget* open_main_window(PageViews& pages)
{
    GtkWidget* const window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    gtk_window_set_title(GTK_WINDOW(window), "Vembra — Personal Workstream Intelligence");
    gtk_window_set_default_size(GTK_WINDOW(window), 1140, 760);
    gtk_widget_set_size_request(window, 880, 620);
    gtk_window_set_position(GTK_WINDOW(window), GTK_WIN_POS_CENTER);
    gtk_container_add(GTK_CONTAINER(window), pages.open("main"));
    gtk_widget_show_all(window);
    return window;
}

} // namespace vembra::app
