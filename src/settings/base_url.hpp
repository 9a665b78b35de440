// Base addresses of providers end where the version segment of their API ends, because request
// paths are appended to them: ".../v1", ".../api/v3", ".../paas/v4".
//
// Users paste addresses in every form. These functions bring them into the one above; all of them
// drop slashes at the end.
#pragma once

#include <string>
#include <string_view>

#include "settings/provider.hpp"

namespace ravo::settings {

// Removes a "/v1" that was put behind another version segment.
std::string repair_openai_base_url(std::string_view base_url);

bool openai_base_has_version_suffix(std::string_view base_url);

std::string normalize_base_url_for_protocol(std::string_view base_url, ProviderProtocol protocol);

// The address to store or use, without the blanks that pasting brings along. Without `auto_adapt`
// only they and the slashes go. Logs what it did.
std::string resolve_provider_base_url(std::string_view base_url, ProviderProtocol protocol,
                                      bool auto_adapt);

}  // namespace ravo::settings
