// Brings the base addresses of providers into one form.
//
// A base address ends with the version of the API, for example ".../v1", ".../api/v3" or
// ".../paas/v4", because request paths are appended to it. Users paste addresses in many forms. All
// functions here also remove slashes at the end.
#pragma once

#include <string>
#include <string_view>

#include "settings/provider.hpp"

namespace ravo::settings {

bool openai_base_has_version_suffix(std::string_view base_url);

// Returns the address in the form for storing, without white space around it. When `auto_adapt` is
// false, only white space and slashes at the ends are removed. Logs the change.
std::string resolve_provider_base_url(std::string_view base_url, ProviderProtocol protocol,
                                      bool auto_adapt);

}  // namespace ravo::settings
