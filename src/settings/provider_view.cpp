#include "settings/provider_view.hpp"

#include "core/text.hpp"
#include "settings/free_routes.hpp"

namespace ravo::settings {

ProviderView provider_view(ProviderConfig provider) {
    ProviderView view;
    view.api_key_masked = core::mask_secret(provider.api_key);
    view.public_model_id = public_model_id(provider);
    view.experimental = is_experimental_free(provider);
    static_cast<ProviderConfig&>(view) = std::move(provider);
    return view;
}

}  // namespace ravo::settings
