// The keys that clients present to the gateway, and how much each client used them.
//
// One of them is the primary key: it stands for the gateway key of the settings. The keys are kept
// in a core::SharedStore<ClientKeysFile>, and the functions here work on its list of keys. The
// gateway lets in clients that present one of the `enabled_key_strings`.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/shared_store.hpp"
#include "gateway/policy/key_usage.hpp"

namespace ravo::policy {

// How much one program on one machine has used a key.
struct ClientUsage {
    std::string label;
    std::string ip;
    std::uint64_t request_count = 0;
    std::uint64_t total_tokens = 0;
    std::string last_seen_at;

    bool operator==(const ClientUsage&) const = default;

    static constexpr std::string_view record_name = "ClientUsage";
    static constexpr auto fields = core::Fields{
        core::defaulted("label", &ClientUsage::label),
        core::defaulted("ip", &ClientUsage::ip),
        core::defaulted("requestCount", &ClientUsage::request_count),
        core::defaulted("totalTokens", &ClientUsage::total_tokens),
        core::defaulted("lastSeenAt", &ClientUsage::last_seen_at),
    };
};

struct ClientKeyUsage {
    std::uint64_t request_count = 0;  // since the key was made or last reset
    std::uint64_t total_tokens = 0;
    std::optional<std::string> last_used_at;
    std::optional<std::string> last_error;
    std::vector<ClientUsage> clients;  // the latest 32, the most recent first

    bool operator==(const ClientKeyUsage&) const = default;

    static constexpr std::string_view record_name = "ClientKeyUsage";
    static constexpr auto fields = core::Fields{
        core::defaulted("requestCount", &ClientKeyUsage::request_count),
        core::defaulted("totalTokens", &ClientKeyUsage::total_tokens),
        core::defaulted("lastUsedAt", &ClientKeyUsage::last_used_at),
        core::defaulted("lastError", &ClientKeyUsage::last_error),
        core::defaulted("clients", &ClientKeyUsage::clients),
    };
};

struct ClientKey {
    std::string id;
    std::string name;
    std::string key;
    bool enabled = true;
    bool primary = false;
    KeyQuota quota;
    ClientKeyUsage usage;

    static constexpr std::string_view record_name = "ClientKey";
    static constexpr auto fields = core::Fields{
        core::defaulted("id", &ClientKey::id),
        core::defaulted("name", &ClientKey::name),
        core::required("key", &ClientKey::key),
        core::defaulted("enabled", &ClientKey::enabled),
        core::defaulted("primary", &ClientKey::primary),
        core::defaulted("quota", &ClientKey::quota),
        core::defaulted("usage", &ClientKey::usage),
    };
};

struct ClientKeysFile {
    core::StoreVersion version;
    std::vector<ClientKey> keys;

    void complete();

    static constexpr std::string_view file_name = "client-keys.json";
    static constexpr core::StoreTexts texts{"读取入站密钥失败，按空表处理",
                                            "入站密钥不是合法 JSON，按空表处理"};
    static constexpr std::string_view record_name = "ClientKeysFile";
    static constexpr auto fields = core::Fields{
        core::defaulted("version", &ClientKeysFile::version),
        core::defaulted("keys", &ClientKeysFile::keys),
    };
};

// Makes sure that there is a primary key, and that it has the value of the gateway key in the
// settings. The old value then no longer opens the gateway. Primary keys that the user wrote into
// the file keep their own value. Call this when the gateway starts and when its key changes,
// through SharedStore::amend, which can't fail. Returns whether anything changed.
bool ensure_primary(std::vector<ClientKey>& keys, std::string_view gateway_key);

// Replaces the key with the same id, or adds a new one. A known key keeps its usage. Returns the
// stored key.
ClientKey upsert(std::vector<ClientKey>& keys, ClientKey key);

// These two functions count requests and tokens for the key that a client presented. They return
// false when there is no such key.
bool record_request(std::vector<ClientKey>& keys, std::string_view presented,
                    std::string_view client_name, std::string_view client_ip, core::UtcTime now);
bool record_tokens(std::vector<ClientKey>& keys, std::string_view presented,
                   std::string_view client_name, std::string_view client_ip, std::uint64_t tokens,
                   core::UtcTime now);

// Returns the keys that open the gateway.
std::vector<std::string> enabled_key_strings(const std::vector<ClientKey>& keys);

// Returns "sk-ravo-" and 32 random hexadecimal digits.
std::string new_client_key();

}  // namespace ravo::policy
