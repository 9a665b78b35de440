// The embedded pages, under an address of their own: no port is open for them.
#pragma once

#include <webkit2/webkit2.h>

#include <string>
#include <string_view>

namespace ravo::desktop {

void serve_pages(WebKitWebContext* context);
std::string page_address(std::string_view page);
bool is_own_page(const char* address);

}  // namespace ravo::desktop
