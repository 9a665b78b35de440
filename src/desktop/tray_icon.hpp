// The lion's head, drawn by ourselves: not every desktop reads SVG files.
#pragma once

#include <gdk-pixbuf/gdk-pixbuf.h>

#include "desktop/glib.hpp"

namespace ravo::desktop {

Object<GdkPixbuf> tray_picture();

}  // namespace ravo::desktop
