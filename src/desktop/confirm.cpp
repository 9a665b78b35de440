#include "desktop/confirm.hpp"

#include <fmt/format.h>
#include <gtk/gtk.h>

#include "app/gateway_status.hpp"
#include "desktop/main_thread.hpp"

namespace ravo::desktop {
namespace {

using Act = std::function<void()>;

void ask(const std::string& question, const std::string& yes, Act act) {
    static GtkWidget* dialog = nullptr;
    if (dialog) gtk_widget_destroy(dialog);  // the user is asked again
    dialog = gtk_message_dialog_new(nullptr, GtkDialogFlags(0), GTK_MESSAGE_QUESTION,
                                    GTK_BUTTONS_NONE, "%s", question.c_str());
    g_signal_connect(dialog, "destroy", G_CALLBACK(gtk_widget_destroyed), &dialog);
    gtk_window_set_title(GTK_WINDOW(dialog), "RAVO");
    gtk_window_set_position(GTK_WINDOW(dialog), GTK_WIN_POS_CENTER);
    gtk_dialog_add_buttons(GTK_DIALOG(dialog), yes.c_str(), GTK_RESPONSE_YES, "等等",
                           GTK_RESPONSE_NO, nullptr);
    gtk_dialog_set_default_response(GTK_DIALOG(dialog), GTK_RESPONSE_NO);
    g_signal_connect_data(
        dialog, "response", G_CALLBACK(+[](GtkWidget* dialog, int answer, void* act) {
            if (answer == GTK_RESPONSE_YES) (*static_cast<Act*>(act))();
            gtk_widget_destroy(dialog);
        }),
        new Act(std::move(act)), [](void* act, GClosure*) { delete static_cast<Act*>(act); },
        GConnectFlags(0));
    gtk_window_present(GTK_WINDOW(dialog));
}

}  // namespace

void act_when_confirmed(const commands::Context& context, const std::string& yes,
                        const std::string& loss, Act act) {
    context.runtime.loops().start(
        [&runtime = context.runtime, yes, loss, act]() -> net::Task<void> {
            const auto answering = co_await runtime.config_of_answering_gateway();
            const auto traffic = co_await app::live_traffic(runtime, answering);
            on_main_thread([count = traffic.active_requests, yes, loss, act] {
                if (count == 0) return act();
                ask(fmt::format("{} 个请求还没答完。{}", count, loss), yes, act);
            });
        });
}

}  // namespace ravo::desktop
