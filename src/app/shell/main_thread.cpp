#include "app/shell/main_thread.h"

#include <glib.h>
#include <thread>

namespace vembra::app {

static std::thread::id const MAIN_THREAD = std::this_thread::get_id(); // which prepares the program's constants

void run_on_main(std::function<void()> work)
{
    if (std::this_thread::get_id() == MAIN_THREAD)
        return work();
    using Work = std::function<void()>;
    g_idle_add_full(
        G_PRIORITY_DEFAULT,
        [](gpointer work) -> gboolean {
            (*static_cast<Work*>(work))();
            return G_SOURCE_REMOVE;
        },
        new Work(std::move(work)), [](gpointer work) { delete static_cast<Work*>(work); });
}

} // namespace vembra::app
