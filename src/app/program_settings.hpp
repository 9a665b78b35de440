// Switches of the desktop program itself, and of its web console.
#pragma once

#include <string>
#include <vector>

#include "app/gateway_settings.hpp"

namespace ravo::app {

core::Result<void> set_close_to_tray(AppRuntime& runtime, bool enabled);
core::Result<void> set_quit_behavior(AppRuntime& runtime, settings::QuitBehavior behavior);
core::Result<void> set_autostart_gateway(AppRuntime& runtime, bool enabled);
// Whether this program starts when its user logs in.
core::Result<void> set_autostart(AppRuntime& runtime, bool enabled);

// In the user's file manager.
core::Result<void> open_config_dir(AppRuntime& runtime);

// ---- The web console

// Its listener lives above this folder, in webui/.
class ConsoleListener {
public:
    virtual ~ConsoleListener() = default;
    // Listens on this port, for the machines that the settings let in. Answers the address; when it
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
    std::vector<std::string> lan_addresses;  // where browsers find it

    static constexpr std::string_view record_name = "WebUiSettingsView";
    static constexpr auto fields = core::Fields{
        core::required("enabled", &WebUiSettingsView::enabled),
        core::required("port", &WebUiSettingsView::port),
        core::required("lan_addresses", &WebUiSettingsView::lan_addresses),
    };
};

// Starts, moves or stops the console, as the settings say. Answers where it listens: empty when it
// doesn't.
core::Result<std::string> follow_console_settings(AppRuntime& runtime);

WebUiSettingsView get_webui_settings(AppRuntime& runtime);
// The console follows at once.
core::Result<WebUiSettingsView> set_webui_settings(AppRuntime& runtime, WebUiSettingsInput input);

// update_gateway_settings() for the window: the console, too, opens or closes to the network at
// once. A page in a browser gets its answer first: its console follows a moment later.
net::Task<core::Result<settings::AppConfig>> update_gateway_and_console(
    AppRuntime& runtime, core::Changes<GatewaySettings> changes);

}  // namespace ravo::app
