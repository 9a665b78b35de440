#include "gateway/policy/stores.hpp"

namespace ravo::policy {

Stores::Stores(const std::optional<std::filesystem::path>& directory)
    : client_keys(directory),
      key_pools(directory),
      strategy_boxes(directory),
      model_registry(directory),
      request_rules(directory) {}

}  // namespace ravo::policy

namespace ravo::core {
template class SharedStore<policy::ClientKeysFile>;
template class SharedStore<policy::ApiKeyPoolsFile>;
template class SharedStore<policy::StrategyBoxFile>;
template class SharedStore<policy::ModelRegistryFile>;
template class SharedStore<policy::RequestRulesFile>;
}  // namespace ravo::core
