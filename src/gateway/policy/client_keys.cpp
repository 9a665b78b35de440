#include "gateway/policy/client_keys.hpp"

#include <algorithm>

#include "core/by_id.hpp"
#include "core/random.hpp"
#include "core/text.hpp"

namespace ravo::policy {
namespace {

using core::trim;

constexpr std::size_t kMaxClients = 32;
constexpr std::string_view kPrimaryId = "local";
constexpr std::string_view kPrimaryName = "默认";
constexpr std::string_view kOldPrimaryName = "本机默认密钥";
constexpr std::string_view kGenerated = "sk-ravo-";

ClientUsage& client_of(std::vector<ClientUsage>& clients, std::string_view label,
                       std::string_view ip) {
    auto client = std::find_if(clients.begin(), clients.end(), [&](const ClientUsage& known) {
        return known.label == label && known.ip == ip;
    });
    if (client == clients.end())
        client = clients.insert(client, {std::string(label), std::string(ip), 0, 0, ""});
    return *client;
}

void trim_clients(std::vector<ClientUsage>& clients) {
    std::stable_sort(clients.begin(), clients.end(),
                     [](const auto& a, const auto& b) { return a.last_seen_at > b.last_seen_at; });
    if (clients.size() > kMaxClients) clients.resize(kMaxClients);
}

bool record(std::vector<ClientKey>& keys, std::string_view presented, std::string_view label,
            std::string_view ip, std::uint64_t requests, std::uint64_t tokens, core::UtcTime now) {
    const auto key = std::find_if(keys.begin(), keys.end(), [&](const ClientKey& known) {
        return trim(known.key) == trim(presented);
    });
    if (key == keys.end()) return false;
    ClientKeyUsage& usage = key->usage;
    usage.last_used_at = core::format_time(now, core::Offset::PlusZero);
    add_counts(usage, requests, tokens);
    ClientUsage& client = client_of(usage.clients, label, ip);
    client.last_seen_at = *usage.last_used_at;
    add_counts(client, requests, tokens);
    trim_clients(usage.clients);
    return true;
}

}  // namespace

void ClientKeysFile::complete() {
    core::complete_ids(keys);
}

bool ensure_primary(std::vector<ClientKey>& keys, std::string_view gateway_key) {
    const auto text = trim(gateway_key);
    if (keys.empty()) {
        ClientKey key;
        key.id = kPrimaryId;
        key.name = kPrimaryName;
        key.key = text.empty() ? new_client_key() : std::string(text);
        key.primary = true;
        keys.push_back(std::move(key));
        return true;
    }
    bool changed = false;
    if (std::none_of(keys.begin(), keys.end(), [](const auto& key) { return key.primary; }))
        changed = keys.front().enabled = keys.front().primary = true;
    for (auto& key : keys) {
        if (!key.primary) continue;
        if (key.name == kOldPrimaryName) {
            key.name = kPrimaryName;
            changed = true;
        }
        // The user may have written the primary key into the file. When it has the value of the
        // gateway key, it gets the usual id. From then on, its value follows the gateway key.
        if (!text.empty() && trim(key.key) == text && !core::find_by_id(keys, kPrimaryId)) {
            key.id = kPrimaryId;
            changed = true;
        }
        if (key.id != kPrimaryId) continue;
        // When the gateway key is removed, its old value must no longer open the gateway.
        if (text.empty() ? key.key.starts_with(kGenerated) : trim(key.key) == text) continue;
        key.key = text.empty() ? new_client_key() : std::string(text);
        changed = true;
    }
    return changed;
}

ClientKey upsert(std::vector<ClientKey>& keys, ClientKey key) {
    key.id = core::settled_id(key.id);
    key.name = std::string(trim(key.name));
    key.key = std::string(trim(key.key));
    if (key.usage.last_error) key.usage.last_error = std::string(trim(*key.usage.last_error));
    if (const ClientKey* stored = core::find_by_id(keys, key.id)) key.usage = stored->usage;
    core::put_by_id(keys, key);
    return key;
}

bool record_request(std::vector<ClientKey>& keys, std::string_view presented,
                    std::string_view client_name, std::string_view client_ip, core::UtcTime now) {
    return record(keys, presented, client_name, client_ip, 1, 0, now);
}

bool record_tokens(std::vector<ClientKey>& keys, std::string_view presented,
                   std::string_view client_name, std::string_view client_ip, std::uint64_t tokens,
                   core::UtcTime now) {
    return record(keys, presented, client_name, client_ip, 0, tokens, now);
}

std::vector<std::string> enabled_key_strings(const std::vector<ClientKey>& keys) {
    std::vector<std::string> texts;
    for (const auto& key : keys)
        if (const auto text = trim(key.key); key.enabled && !text.empty()) texts.emplace_back(text);
    return texts;
}

std::string new_client_key() {
    return std::string(kGenerated) + core::new_uuid_digits();
}

}  // namespace ravo::policy
