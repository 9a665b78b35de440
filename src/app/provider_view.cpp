#include "app/provider_view.hpp"

#include <algorithm>

#include "core/text.hpp"
#include "settings/free_routes.hpp"

namespace ravo::app {

ProviderView provider_view(settings::ProviderConfig provider,
                           const policy::TrafficStatsView& traffic) {
    ProviderView view;
    view.api_key_masked = core::mask_secret(provider.api_key);
    view.public_model_id = settings::public_model_id(provider);
    view.experimental = settings::is_experimental_free(provider);
    const auto state = [&](settings::ProviderStatus status, std::optional<std::string> error,
                           std::optional<core::UtcTime> since) {
        provider.status = status;
        provider.last_error = std::move(error);
        provider.last_checked_at = since;
    };
    const auto is_it = [&](const auto& one) { return one.provider_id == provider.id; };
    const auto trouble = std::ranges::find_if(traffic.troubles, is_it);
    const auto channel = std::ranges::find_if(traffic.recent_channels, is_it);
    if (channel != traffic.recent_channels.end()) view.last_answer_at = channel->last_answer_at;
    if (trouble != traffic.troubles.end()) {
        view.trouble = *trouble;
        if (provider.last_checked_at < trouble->last_at)
            state(settings::ProviderStatus::Unavailable, why(*trouble), trouble->last_at);
    } else if (channel != traffic.recent_channels.end() &&
               provider.last_checked_at < channel->last_answer_at) {
        state(settings::ProviderStatus::Available, {}, channel->last_answer_at);
    }
    static_cast<settings::ProviderConfig&>(view) = std::move(provider);
    return view;
}

}  // namespace ravo::app
