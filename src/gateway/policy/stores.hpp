// The stores of the user's keys, boxes, rules and models.
//
// A program has one of each, whether its gateway runs or not. An edit counts from the next request
// on, also when another program made it.
#pragma once

#include "core/shared_store.hpp"
#include "gateway/policy/client_keys.hpp"
#include "gateway/policy/key_pools.hpp"
#include "gateway/policy/model_registry.hpp"
#include "gateway/policy/request_rules.hpp"
#include "gateway/policy/strategy_boxes.hpp"

namespace ravo::policy {

struct Stores {
    explicit Stores(const std::optional<std::filesystem::path>& directory);

    core::SharedStore<ClientKeysFile> client_keys;
    core::SharedStore<ApiKeyPoolsFile> key_pools;
    core::SharedStore<StrategyBoxFile> strategy_boxes;
    core::SharedStore<ModelRegistryFile> model_registry;
    core::SharedStore<RequestRulesFile> request_rules;
};

}  // namespace ravo::policy

// These templates are only compiled in stores.cpp.
namespace ravo::core {
extern template class SharedStore<policy::ClientKeysFile>;
extern template class SharedStore<policy::ApiKeyPoolsFile>;
extern template class SharedStore<policy::StrategyBoxFile>;
extern template class SharedStore<policy::ModelRegistryFile>;
extern template class SharedStore<policy::RequestRulesFile>;
}  // namespace ravo::core
