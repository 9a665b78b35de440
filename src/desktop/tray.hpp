// The lion's head in the tray. A left click shows the main window, a right click opens the menu.
//
// The menu is created each time it opens. So it shows the current state, even of a gateway in
// another program.
#pragma once

#include <gtk/gtk.h>

#include "commands/command.hpp"

namespace ravo::desktop {

class Tray {
public:
    explicit Tray(const commands::Context& context);
    ~Tray();
    Tray(const Tray&) = delete;

    // Returns false when no panel shows the icon. A hidden window could not be found again then.
    bool is_shown() const;

private:
    commands::Context context_;
    GtkStatusIcon* icon_;
};

}  // namespace ravo::desktop
