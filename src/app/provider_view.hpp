// A provider in the forms that pages send and receive.
#pragma once

#include <optional>
#include <string>

#include "gateway/policy/traffic_stats.hpp"
#include "settings/provider.hpp"

namespace ravo::app {

// A provider as the user typed it. Without an id, or with an unknown one, it is a new provider.
struct ProviderInput {
    std::optional<std::string> id;
    std::string name;
    std::string provider;
    std::string base_url;
    std::string api_key;  // blank or masked: keeps the stored key
    std::string model_name;
    std::optional<std::string> model_alias;
    settings::ProviderProtocol protocol = settings::ProviderProtocol::OpenAi;
    bool enabled = true;
    bool auto_adapt_base_url = true;
    bool tool_text_retry_enabled = false;
    std::uint32_t tool_text_retry_extra = 0;

    static constexpr std::string_view record_name = "ProviderInput";
    static constexpr auto fields = core::Fields{
        core::optional("id", &ProviderInput::id),
        core::required("name", &ProviderInput::name),
        core::required("provider", &ProviderInput::provider),
        core::required("base_url", &ProviderInput::base_url),
        core::required("api_key", &ProviderInput::api_key),
        core::required("model_name", &ProviderInput::model_name),
        core::optional("model_alias", &ProviderInput::model_alias),
        core::defaulted("protocol", &ProviderInput::protocol),
        core::required("enabled", &ProviderInput::enabled),
        core::defaulted("auto_adapt_base_url", &ProviderInput::auto_adapt_base_url),
        core::defaulted("tool_text_retry_enabled", &ProviderInput::tool_text_retry_enabled),
        core::defaulted("tool_text_retry_extra", &ProviderInput::tool_text_retry_extra),
    };
};

// A provider for pages, with its full key, the masked key and the name that clients see. The status
// is that of the last test, or of a request that came later. Pages may send it back as a
// ProviderInput.
struct ProviderView : settings::ProviderConfig {
    std::string api_key_masked;
    std::string public_model_id;
    bool experimental = false;                    // true for the free provider
    std::optional<policy::TroubleView> trouble;   // set while requests to it fail
    std::optional<core::UtcTime> last_answer_at;  // to a request, since the gateway's start

    static constexpr std::string_view record_name = "ProviderView";
    static constexpr auto fields = core::Fields{
        core::required("id", &ProviderView::id),
        core::required("name", &ProviderView::name),
        core::required("provider", &ProviderView::provider),
        core::required("base_url", &ProviderView::base_url),
        core::required("api_key", &ProviderView::api_key),
        core::required("api_key_masked", &ProviderView::api_key_masked),
        core::required("model_name", &ProviderView::model_name),
        core::required("model_alias", &ProviderView::model_alias),
        core::required("public_model_id", &ProviderView::public_model_id),
        core::required("protocol", &ProviderView::protocol),
        core::required("enabled", &ProviderView::enabled),
        core::required("status", &ProviderView::status),
        core::required("last_checked_at", &ProviderView::last_checked_at),
        core::required("last_error", &ProviderView::last_error),
        core::required("auto_adapt_base_url", &ProviderView::auto_adapt_base_url),
        core::required("tool_text_retry_enabled", &ProviderView::tool_text_retry_enabled),
        core::required("tool_text_retry_extra", &ProviderView::tool_text_retry_extra),
        core::required("experimental", &ProviderView::experimental),
        core::required("trouble", &ProviderView::trouble),
        core::required("last_answer_at", &ProviderView::last_answer_at),
    };
};
ProviderView provider_view(settings::ProviderConfig provider,
                           const policy::TrafficStatsView& traffic);

}  // namespace ravo::app
