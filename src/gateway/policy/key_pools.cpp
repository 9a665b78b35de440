#include "gateway/policy/key_pools.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/by_id.hpp"
#include "core/text.hpp"

namespace ravo::policy {
namespace {

using core::Error;
using core::Result;
using core::trim;

constexpr std::size_t kMaxErrorCharacters = 300;

KeyUsage* usage_of(std::vector<ApiKeyPool>& pools, std::string_view provider_id,
                   std::string_view key) {
    for (auto& pool : pools) {
        if (pool.provider_id != provider_id) continue;
        for (auto& entry : pool.keys)
            if (trim(entry.key) == trim(key)) return &entry.usage;
        break;
    }
    return nullptr;
}

}  // namespace

void ApiKeyPoolsFile::complete() {
    core::complete_ids(pools);
    for (auto& pool : pools) core::complete_ids(pool.keys);
}

Result<void> validate(const ApiKeyPool& pool, const std::vector<ApiKeyPool>& pools) {
    const auto name = trim(pool.name);
    if (name.empty()) return Error{"池名称不能为空"};
    if (trim(pool.provider_id).empty()) return Error{"API Key 池必须绑定一个 provider"};
    if (pool.keys.empty()) return Error{"API Key 池至少需要一个 key"};
    const ApiKeyPool* stored = core::find_by_id(pools, pool.id);
    for (std::size_t i = 0; i < pool.keys.size(); ++i) {
        const ApiKeyEntry& entry = pool.keys[i];
        const bool known = stored && core::find_by_id(stored->keys, entry.id);
        if (trim(entry.key).empty() || (core::is_masked(entry.key) && !known))
            return Error{fmt::format("第 {} 个 key 不能为空", i + 1)};
    }
    for (const auto& other : pools)
        if (other.id != pool.id && trim(other.name) == name)
            return Error{fmt::format("池名称已存在: {}", name)};
    return {};
}

ApiKeyPool upsert(std::vector<ApiKeyPool>& pools, ApiKeyPool pool) {
    pool.id = core::settled_id(pool.id);
    pool.name = std::string(trim(pool.name));
    pool.provider_id = std::string(trim(pool.provider_id));
    const ApiKeyPool* stored = core::find_by_id(pools, pool.id);
    for (auto& entry : pool.keys) {
        entry.id = core::settled_id(entry.id);
        entry.key = std::string(trim(entry.key));
        if (auto& error = entry.usage.last_error) error = std::string(trim(*error));
        if (const auto* old = stored ? core::find_by_id(stored->keys, entry.id) : nullptr) {
            if (core::is_masked(entry.key)) entry.key = old->key;
            entry.usage = old->usage;
            if (!entry.quota) entry.quota = old->quota;
        }
    }
    core::put_by_id(pools, pool);
    return pool;
}

void reset_usage(ApiKeyPool& pool, const std::optional<std::string>& key_id) {
    for (auto& entry : pool.keys) {
        if (key_id && entry.id != *key_id) continue;
        entry.usage = {};
        if (key_id) return;
    }
}

const ApiKeyPool* pool_of(const std::vector<ApiKeyPool>& pools, std::string_view provider_id) {
    const auto pool = std::find_if(pools.begin(), pools.end(), [&](const ApiKeyPool& candidate) {
        return candidate.provider_id == provider_id;
    });
    return pool == pools.end() ? nullptr : &*pool;
}

const ApiKeyEntry* select_entry(const ApiKeyPool& pool, KeyCursors& cursors,
                                const std::function<bool(const ApiKeyEntry&)>& is_ready) {
    std::vector<const ApiKeyEntry*> eligible;
    for (const auto& entry : pool.keys)
        if (entry.enabled && !trim(entry.key).empty() && (!is_ready || is_ready(entry)))
            eligible.push_back(&entry);
    if (eligible.empty()) return nullptr;
    if (pool.selection == KeySelection::LeastUsed)
        return *std::min_element(eligible.begin(), eligible.end(),
                                 [](const auto* a, const auto* b) {
                                     return a->usage.request_count < b->usage.request_count;
                                 });
    return eligible[cursors[pool.id]++ % eligible.size()];
}

bool record_request(std::vector<ApiKeyPool>& pools, std::string_view provider_id,
                    std::string_view key) {
    KeyUsage* usage = usage_of(pools, provider_id, key);
    if (usage) add_counts(*usage, 1, 0);
    return usage;
}

bool record_tokens(std::vector<ApiKeyPool>& pools, std::string_view provider_id,
                   std::string_view key, std::uint64_t tokens) {
    KeyUsage* usage = usage_of(pools, provider_id, key);
    if (!usage) return false;
    add_counts(*usage, 0, tokens);
    usage->last_error.reset();
    return true;
}

bool record_error(std::vector<ApiKeyPool>& pools, std::string_view provider_id,
                  std::string_view key, std::string_view message) {
    KeyUsage* usage = usage_of(pools, provider_id, key);
    if (!usage) return false;
    const std::string text = core::to_utf8(message);
    usage->last_error = std::string(core::first_characters(trim(text), kMaxErrorCharacters));
    return true;
}

}  // namespace ravo::policy
