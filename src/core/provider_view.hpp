// A provider as the pages send it and as they are shown it.
#pragma once

#include <optional>
#include <string>

#include "core/provider.hpp"
#include "core/record.hpp"

namespace ravo::core {

// What a user typed. An id that no provider has, or none, asks for a new provider.
struct ProviderInput {
    std::optional<std::string> id;
    std::string name;
    std::string provider;
    std::string base_url;
    std::string api_key;  // blank or masked: the stored key stays
    std::string model_name;
    std::optional<std::string> model_alias;
    ProviderProtocol protocol = ProviderProtocol::OpenAi;
    bool enabled = true;
    bool auto_adapt_base_url = true;
    bool tool_text_retry_enabled = false;
    std::uint32_t tool_text_retry_extra = 0;

    static constexpr std::string_view record_name = "ProviderInput";
    static constexpr auto fields = std::tuple{
        optional("id", &ProviderInput::id),
        required("name", &ProviderInput::name),
        required("provider", &ProviderInput::provider),
        required("base_url", &ProviderInput::base_url),
        required("api_key", &ProviderInput::api_key),
        required("model_name", &ProviderInput::model_name),
        optional("model_alias", &ProviderInput::model_alias),
        defaulted("protocol", &ProviderInput::protocol),
        required("enabled", &ProviderInput::enabled),
        defaulted("auto_adapt_base_url", &ProviderInput::auto_adapt_base_url),
        defaulted("tool_text_retry_enabled", &ProviderInput::tool_text_retry_enabled),
        defaulted("tool_text_retry_extra", &ProviderInput::tool_text_retry_extra),
    };
};

// What a page shows: the provider with its whole key, the masked one beside it, and the name that
// clients see. Sent back, it reads as a ProviderInput.
json::value provider_view(const ProviderConfig& provider);

}  // namespace ravo::core
