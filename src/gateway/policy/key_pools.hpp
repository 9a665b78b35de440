// Several upstream keys for one provider: which key a request gets, and how much each key was used.
//
// The pools are kept in a core::SharedStore<ApiKeyPoolsFile>, and the functions here work on its
// list. When a provider has several pools, only the first one is used and counted.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "core/shared_store.hpp"
#include "gateway/policy/key_usage.hpp"

namespace ravo::policy {

enum class KeySelection { RoundRobin, LeastUsed };
constexpr auto spellings(KeySelection) {
    return std::array{core::Spelling{"roundRobin", KeySelection::RoundRobin},
                      core::Spelling{"leastUsed", KeySelection::LeastUsed}};
}

struct KeyUsage {
    std::uint64_t request_count = 0;
    std::uint64_t total_tokens = 0;
    std::optional<std::string> last_error;

    bool operator==(const KeyUsage&) const = default;

    static constexpr std::string_view record_name = "KeyUsage";
    static constexpr auto fields = core::Fields{
        core::defaulted("requestCount", &KeyUsage::request_count),
        core::defaulted("totalTokens", &KeyUsage::total_tokens),
        core::defaulted("lastError", &KeyUsage::last_error),
    };
};

struct ApiKeyEntry {
    std::string id;
    std::string key;
    bool enabled = true;
    KeyUsage usage;
    std::optional<KeyQuota> quota;

    static constexpr std::string_view record_name = "ApiKeyEntry";
    static constexpr auto fields = core::Fields{
        core::defaulted("id", &ApiKeyEntry::id),
        core::required("key", &ApiKeyEntry::key),
        core::defaulted("enabled", &ApiKeyEntry::enabled),
        core::defaulted("usage", &ApiKeyEntry::usage),
        core::defaulted("quota", &ApiKeyEntry::quota),
    };
};

struct ApiKeyPool {
    std::string id;
    std::string name;
    std::string provider_id;
    KeySelection selection = KeySelection::RoundRobin;
    std::vector<ApiKeyEntry> keys;

    static constexpr std::string_view record_name = "ApiKeyPool";
    static constexpr auto fields = core::Fields{
        core::defaulted("id", &ApiKeyPool::id),
        core::required("name", &ApiKeyPool::name),
        core::required("providerId", &ApiKeyPool::provider_id),
        core::defaulted("selection", &ApiKeyPool::selection),
        core::defaulted("keys", &ApiKeyPool::keys),
    };
};

struct ApiKeyPoolsFile {
    core::StoreVersion version;
    std::vector<ApiKeyPool> pools;

    void complete();

    static constexpr std::string_view file_name = "api-key-pools.json";
    static constexpr core::StoreTexts texts{"读取 API Key 池失败，按空表处理",
                                            "API Key 池不是合法 JSON，按空表处理"};
    static constexpr std::string_view record_name = "ApiKeyPoolsFile";
    static constexpr auto fields = core::Fields{
        core::defaulted("version", &ApiKeyPoolsFile::version),
        core::defaulted("pools", &ApiKeyPoolsFile::pools),
    };
};

// Checks whether a pool may be stored. Call this before upsert, with the pool exactly as a page
// sent it.
core::Result<void> validate(const ApiKeyPool& pool, const std::vector<ApiKeyPool>& pools);

// Replaces the pool with the same id, or adds a new one. Known keys keep their usage. They also
// keep their limits when no new ones are given, and their text when it comes back masked. Returns
// the stored pool.
ApiKeyPool upsert(std::vector<ApiKeyPool>& pools, ApiKeyPool pool);

// Resets the usage of one key, or of all keys when there is no `key_id`. An unknown id resets
// nothing.
void reset_usage(ApiKeyPool& pool, const std::optional<std::string>& key_id);

// Which key's turn it is, for each pool id. Exists as long as the gateway.
using KeyCursors = std::map<std::string, std::uint64_t>;

// Returns null when the provider has no pool.
const ApiKeyPool* pool_of(const std::vector<ApiKeyPool>& pools, std::string_view provider_id);

// Returns the key for the next request, or null when no key is enabled. With `is_ready`, only keys
// for which it returns true are used.
const ApiKeyEntry* select_entry(const ApiKeyPool& pool, KeyCursors& cursors,
                                const std::function<bool(const ApiKeyEntry&)>& is_ready = {});

// The following functions note requests, tokens and errors for the key that was sent to a provider.
// They return false when the provider's pool has no such key.
bool record_request(std::vector<ApiKeyPool>& pools, std::string_view provider_id,
                    std::string_view key);
// Also clears the key's last error, because the key worked.
bool record_tokens(std::vector<ApiKeyPool>& pools, std::string_view provider_id,
                   std::string_view key, std::uint64_t tokens);
bool record_error(std::vector<ApiKeyPool>& pools, std::string_view provider_id,
                  std::string_view key, std::string_view message);

}  // namespace ravo::policy
