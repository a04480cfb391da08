#include "app/shell/icon.h"

#include "app/ipc/page_assets.h"
#include "base/log.h"

#include <gdk-pixbuf/gdk-pixbuf.h>

namespace vembra::app {

Owned<GdkPixbuf> program_icon(int size)
{
    std::string const drawing = find_asset(page_assets(), "/icon.svg").content();
    Owned<GInputStream> const stream(
        g_memory_input_stream_new_from_data(drawing.data(), gssize(drawing.size()), nullptr));
    GError* error = nullptr;
    Owned<GdkPixbuf> icon(gdk_pixbuf_new_from_stream_at_scale(stream.get(), size, size, TRUE, nullptr, &error));
    if (!icon) {
        log::warn("vembra_app_lib", "The program's icon can't be drawn: {}", error->message);
        g_error_free(error);
    }
    return icon;
}

} // namespace vembra::app
