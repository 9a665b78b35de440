// The keys that clients present, as the user manages them.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "app/runtime.hpp"
#include "core/record_views.hpp"
#include "gateway/policy/client_keys.hpp"

namespace ravo::app {

using ClientKeyView = core::WithMaskedKeys<policy::ClientKey>;

// A limit that is missing stays the same. Null removes the limit.
struct ClientQuotaInput {
    std::optional<std::optional<std::uint64_t>> request_limit;
    std::optional<std::optional<std::uint64_t>> token_limit;

    static constexpr std::string_view record_name = "ClientQuotaInput";
    static constexpr auto fields = core::Fields{
        core::defaulted("requestLimit", &ClientQuotaInput::request_limit),
        core::defaulted("tokenLimit", &ClientQuotaInput::token_limit),
    };
};

struct CreateClientKeyInput {
    std::string name;
    std::optional<std::string> key;  // when blank, a new key is made
    std::optional<bool> primary;
    std::optional<ClientQuotaInput> quota;

    static constexpr std::string_view record_name = "CreateClientKeyInput";
    static constexpr auto fields = core::Fields{
        core::required("name", &CreateClientKeyInput::name),
        core::optional("key", &CreateClientKeyInput::key),
        core::defaulted("primary", &CreateClientKeyInput::primary),
        core::defaulted("quota", &CreateClientKeyInput::quota),
    };
};

// Members that are missing stay the same.
struct UpdateClientKeyInput {
    std::string id;
    std::optional<std::string> name;
    std::optional<std::string> key;
    std::optional<bool> enabled;
    std::optional<ClientQuotaInput> quota;

    static constexpr std::string_view record_name = "UpdateClientKeyInput";
    static constexpr auto fields = core::Fields{
        core::required("id", &UpdateClientKeyInput::id),
        core::optional("name", &UpdateClientKeyInput::name),
        core::optional("key", &UpdateClientKeyInput::key),
        core::optional("enabled", &UpdateClientKeyInput::enabled),
        core::defaulted("quota", &UpdateClientKeyInput::quota),
    };
};

struct DeleteClientKeyInput {
    std::string id;

    static constexpr std::string_view record_name = "DeleteClientKeyInput";
    static constexpr auto fields = core::Fields{core::required("id", &DeleteClientKeyInput::id)};
};

struct ResetClientKeyUsageInput {
    std::string id;

    static constexpr std::string_view record_name = "ResetClientKeyUsageInput";
    static constexpr auto fields =
        core::Fields{core::required("id", &ResetClientKeyUsageInput::id)};
};

std::vector<ClientKeyView> list_client_keys(AppRuntime& runtime);
core::Result<ClientKeyView> create_client_key(AppRuntime& runtime, CreateClientKeyInput input);
// Returns a key for the next colleague. It is a new one if the last one has already been used.
core::Result<ClientKeyView> invite_colleague(AppRuntime& runtime);
// A new text for the primary key becomes the gateway's key, too, and agents get the new key.
net::Task<core::Result<ClientKeyView>> update_client_key(AppRuntime& runtime,
                                                         UpdateClientKeyInput input);
core::Result<void> delete_client_key(AppRuntime& runtime, DeleteClientKeyInput input);
core::Result<ClientKeyView> reset_client_key_usage(AppRuntime& runtime,
                                                   ResetClientKeyUsageInput input);

}  // namespace ravo::app
