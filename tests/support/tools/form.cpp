// A window with a grid, as programs show what a network or an account is set to.
#include <gtk/gtk.h>
#include <initializer_list>
#include <utility>

int main()
{
    gtk_init(nullptr, nullptr);
    GtkWidget* const window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    gtk_window_set_title(GTK_WINDOW(window), "Network of the lighthouse");
    GtkWidget* const grid = gtk_grid_new();
    gtk_container_add(GTK_CONTAINER(window), grid);
    int row = 0;
    for (auto const& [name, value] : {std::pair("Network", "lighthouse"), {"Password", "wick7oil9"}}) {
        gtk_grid_attach(GTK_GRID(grid), gtk_label_new(name), 0, row, 1, 1);
        gtk_grid_attach(GTK_GRID(grid), gtk_label_new(value), 1, row++, 1, 1);
    }
    gtk_widget_show_all(window);
    gtk_main();
}
