// The model vendors that the program knows, and the address of the model list for each endpoint.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "settings/provider.hpp"

namespace ravo::settings {

struct VendorEntry {
    std::string_view id;  // the same text as in ProviderConfig::provider
    std::string_view openai_base_url;
    std::optional<std::string_view> anthropic_base_url = {};
    bool manual_model_name_only = false;  // the vendor has no list of models
    bool speaks_chat_better = false;      // use Chat Completions, not Messages
    bool wants_thoughts_back = false;     // rejects an earlier tool call without its thoughts
};

std::span<const VendorEntry> vendors();
// Returns null for an unknown id. Upper and lower case count as different.
const VendorEntry* vendor_by_id(std::string_view id);
// Finds the vendor by its id, or else by the address, because many users add a vendor as "custom".
const VendorEntry* vendor_of(const ProviderConfig& provider);

// Returns whether the address belongs to the vendor itself. A relay may offer the same models, but
// its keys must never be sent to the vendor.
bool is_address_of(const VendorEntry& vendor, std::string_view address);

// Returns whether the address belongs to Volcengine, where "/v3" is the version.
bool is_volcengine_address(std::string_view address);
// Returns whether DashScope answers at this address. It has other hosts in other countries.
bool is_dashscope_address(std::string_view address);

// Vendors only list their models at their OpenAI-compatible address. Returns this address if
// `base_url` belongs to the vendor, and otherwise `base_url` itself.
std::string resolve_models_base_url(std::string_view vendor_id, std::string_view base_url);
// Returns the address of the model list of an OpenAI-compatible endpoint.
std::string resolve_models_list_url(std::string_view base_url);
// Returns a text for the user when the endpoint has no model list, and nothing when it has one.
std::optional<std::string> models_discovery_unsupported_reason(std::string_view base_url);

}  // namespace ravo::settings
