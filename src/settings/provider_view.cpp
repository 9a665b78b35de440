#include "settings/provider_view.hpp"

#include "core/text.hpp"
#include "settings/free_routes.hpp"

namespace ravo::settings {

json::value provider_view(const ProviderConfig& provider) {
    return {
        {"id", provider.id},
        {"name", provider.name},
        {"provider", provider.provider},
        {"base_url", provider.base_url},
        {"api_key", provider.api_key},
        {"api_key_masked", core::mask_secret(provider.api_key)},
        {"model_name", provider.model_name},
        {"model_alias", core::to_value(provider.model_alias)},
        {"public_model_id", public_model_id(provider)},
        {"protocol", core::spelling(provider.protocol)},
        {"enabled", provider.enabled},
        {"status", core::spelling(provider.status)},
        {"last_checked_at", core::to_value(provider.last_checked_at)},
        {"last_error", core::to_value(provider.last_error)},
        {"auto_adapt_base_url", provider.auto_adapt_base_url},
        {"tool_text_retry_enabled", provider.tool_text_retry_enabled},
        {"tool_text_retry_extra", provider.tool_text_retry_extra},
        {"experimental", is_experimental_free(provider)},
    };
}

}  // namespace ravo::settings
