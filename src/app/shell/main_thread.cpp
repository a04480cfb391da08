#include "app/shell/main_thread.h"

#include <glib.h>

namespace vembra::app {

void run_on_main(std::function<void()> work)
{
    using Work = std::function<void()>;
    g_main_context_invoke_full(
        nullptr, G_PRIORITY_DEFAULT,
        [](gpointer work) -> gboolean {
            (*static_cast<Work*>(work))();
            return G_SOURCE_REMOVE;
        },
        new Work(std::move(work)), [](gpointer work) { delete static_cast<Work*>(work); });
}

} // namespace vembra::app
