// Several upstream keys for one provider: which one a request gets, and what each was used for.
//
// The pools are kept in a core::SharedStore<ApiKeyPoolsFile>; the functions here work on its list.
// Of several pools for one provider, the first alone is used and counted.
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
    void add_usage(const ApiKeyPoolsFile& now, const ApiKeyPoolsFile& before);

    static constexpr std::string_view file_name = "api-key-pools.json";
    static constexpr core::StoreTexts texts{"读取 API Key 池失败，按空表处理",
                                            "API Key 池不是合法 JSON，按空表处理"};
    static constexpr std::string_view record_name = "ApiKeyPoolsFile";
    static constexpr auto fields = core::Fields{
        core::defaulted("version", &ApiKeyPoolsFile::version),
        core::defaulted("pools", &ApiKeyPoolsFile::pools),
    };
};

// Whether a pool may be stored, exactly as a page sent it. Call it before upsert.
core::Result<void> validate(const ApiKeyPool& pool, const std::vector<ApiKeyPool>& pools);

// Stores a pool under its id, or as a new one. Its stored keys keep their usage, their limits
// unless new ones are given, and their texts when these come back masked. Returns what is stored.
ApiKeyPool upsert(std::vector<ApiKeyPool>& pools, ApiKeyPool pool);

// Of one key, or of all; an unknown id resets nothing.
void reset_usage(ApiKeyPool& pool, const std::optional<std::string>& key_id);

// Whose turn it is, by pool id. Lives as long as the gateway.
using KeyCursors = std::map<std::string, std::uint64_t>;

// Null when the provider has no pool.
const ApiKeyPool* pool_of(const std::vector<ApiKeyPool>& pools, std::string_view provider_id);

// The key for the next request; null when none is enabled and, where that is asked, ready.
const ApiKeyEntry* select_entry(const ApiKeyPool& pool, KeyCursors& cursors,
                                const std::function<bool(const ApiKeyEntry&)>& is_ready = {});

// Count for the key that was sent to a provider; false when its pool has none like it.
bool record_request(std::vector<ApiKeyPool>& pools, std::string_view provider_id,
                    std::string_view key);
// The key worked, so its last error is cleared.
bool record_tokens(std::vector<ApiKeyPool>& pools, std::string_view provider_id,
                   std::string_view key, std::uint64_t tokens);
bool record_error(std::vector<ApiKeyPool>& pools, std::string_view provider_id,
                  std::string_view key, std::string_view message);

}  // namespace ravo::policy
