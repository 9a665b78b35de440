// The lion's head in the tray: a left click shows the main window, a right click the menu.
//
// The menu is made when it opens and shows how things are then, also for a gateway that another
// program runs.
#pragma once

#include <gtk/gtk.h>

#include "commands/command.hpp"

namespace ravo::desktop {

class Tray {
public:
    explicit Tray(const commands::Context& context);
    ~Tray();
    Tray(const Tray&) = delete;

    // False where no panel shows it: then a hidden window could not be found again.
    bool is_shown() const;

private:
    commands::Context context_;
    GtkStatusIcon* icon_;
};

}  // namespace ravo::desktop
