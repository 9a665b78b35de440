// Pools of upstream keys, as the user manages them.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "app/runtime.hpp"
#include "core/record_views.hpp"
#include "gateway/policy/key_pools.hpp"

namespace ravo::app {

using ApiKeyPoolView = core::WithMaskedKeys<policy::ApiKeyPool>;

struct SaveApiKeyPoolInput {
    policy::ApiKeyPool spec;

    static constexpr std::string_view record_name = "SaveApiKeyPoolInput";
    static constexpr auto fields = core::Fields{core::required("spec", &SaveApiKeyPoolInput::spec)};
};

struct DeleteApiKeyPoolInput {
    std::string pool_id;

    static constexpr std::string_view record_name = "DeleteApiKeyPoolInput";
    static constexpr auto fields =
        core::Fields{core::required("pool_id", &DeleteApiKeyPoolInput::pool_id)};
};

struct ResetKeyUsageInput {
    std::string pool_id;
    std::optional<std::string> key_id;  // when unset, all keys are reset

    static constexpr std::string_view record_name = "ResetKeyUsageInput";
    static constexpr auto fields = core::Fields{
        core::required("pool_id", &ResetKeyUsageInput::pool_id),
        core::optional("key_id", &ResetKeyUsageInput::key_id),
    };
};

std::vector<ApiKeyPoolView> list_api_key_pools(AppRuntime& runtime);
core::Result<policy::ApiKeyPool> save_api_key_pool(AppRuntime& runtime, SaveApiKeyPoolInput input);
core::Result<void> delete_api_key_pool(AppRuntime& runtime, DeleteApiKeyPoolInput input);
core::Result<void> reset_key_usage(AppRuntime& runtime, ResetKeyUsageInput input);

}  // namespace ravo::app
