// The model vendors that the program knows by name, and what an address tells about its model list.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "settings/provider.hpp"

namespace ravo::settings {

struct VendorEntry {
    std::string_view id;  // as in ProviderConfig::provider
    std::string_view openai_base_url;
    std::optional<std::string_view> anthropic_base_url = {};
    bool manual_model_name_only = false;  // there is no list to choose from
    bool speaks_chat_better = false;      // than Messages, although it has an endpoint for them
    bool wants_thoughts_back = false;     // a replayed tool call without its thoughts is refused
};

std::span<const VendorEntry> vendors();
// Null when the id, compared exactly, is not in the table.
const VendorEntry* vendor_by_id(std::string_view id);
// By the id, or else by the address: many users add a vendor as "custom".
const VendorEntry* vendor_of(const ProviderConfig& provider);

// Whether the address is one of the vendor's own. A relay that serves this vendor's models has keys
// of its own, which are not for the vendor.
bool is_address_of(const VendorEntry& vendor, std::string_view address);

// Addresses of this vendor carry their version in a place of their own.
bool is_volcengine_address(std::string_view address);

// A vendor lists its models at its OpenAI-compatible address alone. This is that address, when
// `base_url` is one of the vendor's, and else `base_url` itself.
std::string resolve_models_base_url(std::string_view vendor_id, std::string_view base_url);
// Where an OpenAI-compatible endpoint lists its models.
std::string resolve_models_list_url(std::string_view base_url);
// What to tell the user when the endpoint has no such list.
std::optional<std::string> models_discovery_unsupported_reason(std::string_view base_url);

}  // namespace ravo::settings
