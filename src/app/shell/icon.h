#pragma once

#include "app/shell/gobject.h"

typedef struct _GdkPixbuf GdkPixbuf;

namespace vembra::app {

Owned<GdkPixbuf> program_icon(int size); // with an alpha channel; none where the desktop can't draw it

} // namespace vembra::app
