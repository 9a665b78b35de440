// Where a request goes at its provider.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "settings/provider.hpp"

namespace ravo::policy {

// Joins a base address and a path like "v1/models" with one slash, and names the version once when
// both do. `query` starts with "?" or is empty.
std::string build_target_url(std::string_view base_url, std::string_view path,
                             std::string_view query = {});

// Where this provider takes a request of a Chat client. Free routes take Chat Completions at one
// address of their own for all paths.
std::string chat_target(const settings::ProviderConfig& provider, std::string_view path,
                        std::string_view query = {});

// The base address for Anthropic Messages that need no conversion; nothing when the provider takes
// none.
std::optional<std::string> native_messages_base(const settings::ProviderConfig& provider);

// The provider takes OpenAI Responses as they are, at its own base address. Not those that declare
// tools: they have to be converted even there.
bool provider_supports_native_responses(const settings::ProviderConfig& provider);

}  // namespace ravo::policy
