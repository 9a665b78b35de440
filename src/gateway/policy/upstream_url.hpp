// Finds the address for requests to a provider.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "settings/provider.hpp"

namespace ravo::policy {

// Joins a base address and a path like "v1/models" with one slash. When both contain the version,
// it appears only once. `query` starts with "?" or is empty.
std::string build_target_url(std::string_view base_url, std::string_view path,
                             std::string_view query = {});

// Returns the address for a request of a client that speaks Chat Completions. Free routes have one
// fixed address for Chat Completions.
std::string chat_target(const settings::ProviderConfig& provider, std::string_view path,
                        std::string_view query = {});

// Returns the base address for Anthropic Messages that need no conversion, or nothing when the
// provider takes none.
std::optional<std::string> native_messages_base(const settings::ProviderConfig& provider);

// Whether the provider takes OpenAI Responses unchanged, at its own base address. Requests that
// declare tools must be converted even for such a provider.
bool provider_supports_native_responses(const settings::ProviderConfig& provider);

// Whether this may be the console's address for logins. Requests must not go there: they come from
// this machine, so the console would take them for the owner's. A proxy may decode an address, even
// twice, and then read "%6Cogin" as "login", or a part of the address as a request of its own. So
// "/login" counts wherever it stands. Only longer names such as "/login-bot" are harmless.
bool leads_to_login(std::string_view url);

}  // namespace ravo::policy
