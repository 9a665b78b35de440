#include "settings/provider.hpp"

#include <tuple>

#include "core/random.hpp"
#include "core/text.hpp"

namespace ravo::settings {

ProviderConfig new_provider(std::string name, std::string provider, std::string_view base_url,
                            std::string api_key, std::string model_name) {
    ProviderConfig added;
    added.id = core::new_uuid();
    added.name = std::move(name);
    added.provider = std::move(provider);
    added.base_url = core::trim_end(base_url, '/');
    added.api_key = std::move(api_key);
    added.model_name = std::move(model_name);
    return added;
}

bool same_connection(const ProviderConfig& one, const ProviderConfig& other) {
    const auto connection = [](const ProviderConfig& provider) {
        return std::tie(provider.base_url, provider.api_key, provider.model_name,
                        provider.protocol);
    };
    return connection(one) == connection(other);
}

std::string public_model_id(const ProviderConfig& provider) {
    const auto alias =
        provider.model_alias ? core::trim(*provider.model_alias) : std::string_view();
    return std::string(alias.empty() ? kDefaultPublicModel : alias);
}

}  // namespace ravo::settings
