#include "app/shell/passing_page.h"

#include "app/shell/page_views.h"
#include "base/log.h"

#include <gtk/gtk.h>
#include <utility>

namespace vembra::app {

static constexpr guint SECONDS_UNTIL_LEAVING = 60;

PassingPage::PassingPage(PageViews& pages, std::string name, GtkWidget* container, std::function<void()> on_leave)
    : m_pages(pages)
    , m_name(std::move(name))
    , m_container(container)
    , m_on_leave(std::move(on_leave))
{
}

void PassingPage::open()
{
    if (m_timer)
        g_source_remove(std::exchange(m_timer, 0));
    if (m_view)
        return;
    m_view = m_pages.open(m_name, m_address, m_on_leave);
    gtk_container_add(GTK_CONTAINER(m_container), m_view);
    gtk_widget_show(m_view);
}

void PassingPage::leave_soon()
{
    if (m_view && !m_timer)
        m_timer = g_timeout_add_seconds(
            SECONDS_UNTIL_LEAVING, [](gpointer page) -> gboolean { return !static_cast<PassingPage*>(page)->leave(); },
            this);
}

bool PassingPage::leave()
{
    if (m_pages.is_busy(m_name)) // an answer is still being written
        return false;
    m_timer = 0;
    m_address = m_pages.address(m_name);
    gtk_widget_destroy(std::exchange(m_view, nullptr));
    m_on_leave();
    log::info("vembra_app_lib", "The memory of a hidden window was given back ({})", m_name);
    return true;
}

} // namespace vembra::app
