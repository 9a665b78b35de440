#include "desktop/failure_dialog.hpp"

namespace ravo::desktop {

GtkDialog* failure_dialog(const std::string& what, const std::string& why) {
    GtkWidget* dialog = gtk_message_dialog_new(nullptr, GtkDialogFlags(0), GTK_MESSAGE_WARNING,
                                               GTK_BUTTONS_NONE, "%s", what.c_str());
    if (!why.empty())
        gtk_message_dialog_format_secondary_text(GTK_MESSAGE_DIALOG(dialog), "%s", why.c_str());
    gtk_dialog_add_button(GTK_DIALOG(dialog), "关闭", GTK_RESPONSE_CLOSE);
    gtk_window_set_title(GTK_WINDOW(dialog), "RAVO");
    gtk_window_set_position(GTK_WINDOW(dialog), GTK_WIN_POS_CENTER);
    return GTK_DIALOG(dialog);
}

}  // namespace ravo::desktop
