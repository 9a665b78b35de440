#include "gateway/policy/model_registry.hpp"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

namespace ravo::policy {
namespace {

ModelEntry& add(std::vector<ModelEntry>& entries, std::string_view provider_id,
                std::string_view model_name) {
    ModelEntry& added = entries.emplace_back();
    added.id = std::string(provider_id) + "::" + std::string(model_name);
    added.provider_id = provider_id;
    added.model_name = model_name;
    return added;
}

ModelEntry& find_or_add(std::vector<ModelEntry>& entries, std::string_view provider_id,
                        std::string_view model_name) {
    if (const auto* known = find_model(entries, provider_id, model_name))
        return entries[known - entries.data()];
    return add(entries, provider_id, model_name);
}

}  // namespace

const ModelEntry* find_model(const std::vector<ModelEntry>& entries, std::string_view provider_id,
                             std::string_view model_name) {
    const auto entry = std::find_if(entries.begin(), entries.end(), [&](const ModelEntry& known) {
        return known.model_name == model_name && known.provider_id == provider_id;
    });
    return entry == entries.end() ? nullptr : &*entry;
}

void merge_entries(ModelRegistryFile& registry, std::string_view provider_id,
                   const std::vector<std::string>& model_names) {
    registry.version = 1;
    std::set<std::string> known;
    for (const auto& entry : registry.entries)
        if (entry.provider_id == provider_id) known.insert(entry.model_name);
    for (const auto& name : model_names)
        if (known.insert(name).second) add(registry.entries, provider_id, name);
}

std::vector<ModelEntry> entries_for_provider(const ModelRegistryFile& registry,
                                             std::string_view provider_id,
                                             const std::vector<std::string>& model_names) {
    std::map<std::string_view, const ModelEntry*> left;
    for (const auto& entry : registry.entries)
        if (entry.provider_id == provider_id) left.emplace(entry.model_name, &entry);
    std::vector<ModelEntry> found;
    for (const auto& name : model_names)
        if (const auto entry = left.extract(name)) found.push_back(*entry.mapped());
    return found;
}

bool end_errors(std::vector<ModelEntry>& entries, const std::vector<ModelAnswer>& answers) {
    bool ended = false;
    for (const auto& [provider_id, model_name, at] : answers) {
        const auto* known = find_model(entries, provider_id, model_name);
        if (!known || !known->last_probe || known->last_probe->ok ||
            known->last_probe->probed_at >= at)
            continue;
        ModelProbe answered;
        answered.ok = true;
        answered.probed_at = at;
        entries[known - entries.data()].last_probe = answered;
        ended = true;
    }
    return ended;
}

void apply_probe(std::vector<ModelEntry>& entries, std::string_view provider_id,
                 std::string_view model_name, ModelProbe probe) {
    // JSON can't express infinity, and a null here would make the whole file invalid.
    if (!std::isfinite(probe.tokens_per_sec)) probe.tokens_per_sec = 0;
    find_or_add(entries, provider_id, model_name).last_probe = std::move(probe);
}

void set_enabled(std::vector<ModelEntry>& entries, std::string_view provider_id,
                 std::string_view model_name, bool enabled) {
    find_or_add(entries, provider_id, model_name).enabled = enabled;
}

}  // namespace ravo::policy
