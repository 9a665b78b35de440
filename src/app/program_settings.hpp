// Switches of the desktop program itself, and of its web console.
#pragma once

#include <string>
#include <vector>

#include "app/gateway_settings.hpp"

namespace ravo::app {

core::Result<void> set_close_to_tray(AppRuntime& runtime, bool enabled);
core::Result<void> set_quit_behavior(AppRuntime& runtime, settings::QuitBehavior behavior);
core::Result<void> set_autostart_gateway(AppRuntime& runtime, bool enabled);
// With `enabled`, this program starts when its user logs in.
core::Result<void> set_autostart(AppRuntime& runtime, bool enabled);
// Call this at the start of the window program, which may have moved to another folder.
core::Result<void> correct_autostart(AppRuntime& runtime);

// Opens the configuration directory in the user's file manager.
core::Result<void> open_config_dir(AppRuntime& runtime);

// ---- The web console

// The console's listener. Its code is in webui/, which this folder can't include.
class ConsoleListener {
public:
    virtual ~ConsoleListener() = default;
    // Listens on this port, for the machines that the settings allow. Returns the address. When it
    // fails, the console stays where it was.
    virtual core::Result<std::string> start(std::uint16_t port) = 0;
    virtual void stop() = 0;
};

struct WebUiSettingsInput {
    bool enabled = false;
    std::uint16_t port = 0;

    static constexpr std::string_view record_name = "WebUiSettingsInput";
    static constexpr auto fields = core::Fields{
        core::required("enabled", &WebUiSettingsInput::enabled),
        core::required("port", &WebUiSettingsInput::port),
    };
};
struct WebUiSettingsView {
    bool enabled = false;
    std::uint16_t port = 0;
    std::vector<std::string> lan_addresses;  // the console's addresses for browsers

    static constexpr std::string_view record_name = "WebUiSettingsView";
    static constexpr auto fields = core::Fields{
        core::required("enabled", &WebUiSettingsView::enabled),
        core::required("port", &WebUiSettingsView::port),
        core::required("lan_addresses", &WebUiSettingsView::lan_addresses),
    };
};

// Starts, moves or stops the console, as the settings say. Returns its address, or an empty text
// when it doesn't listen.
core::Result<std::string> follow_console_settings(AppRuntime& runtime);

WebUiSettingsView get_webui_settings(AppRuntime& runtime);
// The console starts, moves or stops at once.
core::Result<WebUiSettingsView> set_webui_settings(AppRuntime& runtime, WebUiSettingsInput input);

// Does the same as update_gateway_settings(), and also opens the console to the network, or closes
// it, at once. Only for the window: a page in a browser needs its answer before its console moves.
net::Task<core::Result<settings::AppConfig>> update_gateway_and_console(
    AppRuntime& runtime, core::Changes<GatewaySettings> changes);

}  // namespace ravo::app
