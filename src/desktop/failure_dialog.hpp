// Shows an error in a dialog, for a user who may see neither a page nor a terminal.
#pragma once

#include <gtk/gtk.h>

#include <string>

namespace ravo::desktop {

GtkDialog* failure_dialog(const std::string& what, const std::string& why = "");

}  // namespace ravo::desktop
