// Gives windows the pages that are built into the program, at an address of their own. No port is
// needed.
#pragma once

#include <webkit2/webkit2.h>

#include <string>
#include <string_view>

namespace ravo::desktop {

void serve_pages(WebKitWebContext* context);
std::string page_address(std::string_view page);
bool is_own_page(const char* address);

}  // namespace ravo::desktop
