// Carries the calls of a page to the table of commands, and events to the page.
//
// A page sees `window.ravo`:
//
//     await ravo.invoke("list_providers", {});        // rejects with the text to show
//     ravo.listen((event, payload) => { ... });
//
// Every call is answered once, also when the program ends meanwhile. Only our own pages are
// answered, and their arguments are read as strictly as those from the network.
#pragma once

#include <webkit2/webkit2.h>

#include "commands/table.hpp"

namespace ravo::desktop {

// Adds the bridge to the pages that use this manager. The context must outlive them.
void add_bridge(WebKitUserContentManager* manager, WebKitWebView* view,
                const commands::Context& context);

void send_event(WebKitWebView* view, std::string_view event, const json::value& payload);

}  // namespace ravo::desktop
