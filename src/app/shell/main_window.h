#pragma once

typedef struct _GtkWidget GtkWidget;

namespace vembra::app {

class PageViews;

GtkWidget* open_main_window(PageViews&);

} // namespace vembra::app
