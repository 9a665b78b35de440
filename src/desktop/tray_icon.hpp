// Draws the lion's head in code, because not every desktop can read SVG files.
#pragma once

#include <gdk-pixbuf/gdk-pixbuf.h>

#include "desktop/glib.hpp"

namespace ravo::desktop {

Object<GdkPixbuf> tray_picture();

}  // namespace ravo::desktop
