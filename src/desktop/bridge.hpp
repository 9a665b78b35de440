// Lets a page call the program's commands, and sends events to the page.
//
// A page uses `window.ravo`:
//
//     await ravo.invoke("list_providers", {});        // rejects with the text to show
//     ravo.listen((event, payload) => { ... });
//
// Every call gets exactly one result, even if the program ends meanwhile. Only our own pages can
// call commands. Their arguments are checked as strictly as those from the network.
#pragma once

#include <webkit2/webkit2.h>

#include "commands/table.hpp"

namespace ravo::desktop {

// Adds the bridge to all pages of this manager. The context must exist longer than the pages.
void add_bridge(WebKitUserContentManager* manager, WebKitWebView* view,
                const commands::Context& context);

void send_event(WebKitWebView* view, std::string_view event, const json::value& payload);

}  // namespace ravo::desktop
