// Which models each provider has, which of them the user has switched off, and how the latest probe
// of each model went.
//
// A model is known by its provider's id and its own name. The registry is kept in a
// core::SharedStore<ModelRegistryFile>.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/shared_store.hpp"

namespace ravo::policy {

struct ModelProbe {
    bool ok = false;
    std::uint64_t latency_ms = 0;
    double tokens_per_sec = 0;
    std::uint32_t completion_tokens = 0;
    bool estimated = false;  // the upstream reported no token counts
    core::UtcTime probed_at{};
    std::optional<std::string> error;
    bool chat_only = false;  // the model can't use tools

    static constexpr std::string_view record_name = "ModelProbe";
    static constexpr auto fields = core::Fields{
        core::required("ok", &ModelProbe::ok),
        core::required("latencyMs", &ModelProbe::latency_ms),
        core::required("tokensPerSec", &ModelProbe::tokens_per_sec),
        core::required("completionTokens", &ModelProbe::completion_tokens),
        core::required("estimated", &ModelProbe::estimated),
        core::required("probedAt", &ModelProbe::probed_at),
        core::defaulted("error", &ModelProbe::error),
        core::defaulted("chatOnly", &ModelProbe::chat_only),
    };
};

struct ModelEntry {
    std::string id;  // "provider::model", only for pages
    std::string provider_id;
    std::string model_name;
    bool enabled = true;
    std::optional<ModelProbe> last_probe;

    static constexpr std::string_view record_name = "ModelEntry";
    static constexpr auto fields = core::Fields{
        core::required("id", &ModelEntry::id),
        core::required("providerId", &ModelEntry::provider_id),
        core::required("modelName", &ModelEntry::model_name),
        core::defaulted("enabled", &ModelEntry::enabled),
        core::defaulted("lastProbe", &ModelEntry::last_probe),
    };
};

struct ModelRegistryFile {
    std::uint32_t version = 1;
    std::vector<ModelEntry> entries;

    static constexpr std::string_view file_name = "model-registry.json";
    static constexpr core::StoreTexts texts{"读取模型注册表失败，按空表处理",
                                            "模型注册表不是合法 JSON，按空表处理"};
    static constexpr std::string_view record_name = "ModelRegistryFile";
    static constexpr auto fields = core::Fields{
        core::defaulted("version", &ModelRegistryFile::version),
        core::defaulted("entries", &ModelRegistryFile::entries),
    };
};

// Returns null when the model was never listed, probed or switched on or off. Such a model is in
// use.
const ModelEntry* find_model(const std::vector<ModelEntry>& entries, std::string_view provider_id,
                             std::string_view model_name);

// Adds the models that are new. Models that the provider no longer lists stay.
void merge_entries(ModelRegistryFile& registry, std::string_view provider_id,
                   const std::vector<std::string>& model_names);

// Returns the entries of these models, each one once, in the order of the names.
std::vector<ModelEntry> entries_for_provider(const ModelRegistryFile& registry,
                                             std::string_view provider_id,
                                             const std::vector<std::string>& model_names);

// An answer of a model, to a request or to a test.
struct ModelAnswer {
    std::string provider_id;
    std::string model_name;
    core::UtcTime at{};
};
// If a model has answered after a failed probe, replaces the probe with a success without figures.
// Returns whether there were any.
bool end_errors(std::vector<ModelEntry>& entries, const std::vector<ModelAnswer>& answers);

// Both add the model if it is new.
void apply_probe(std::vector<ModelEntry>& entries, std::string_view provider_id,
                 std::string_view model_name, ModelProbe probe);
void set_enabled(std::vector<ModelEntry>& entries, std::string_view provider_id,
                 std::string_view model_name, bool enabled);

}  // namespace ravo::policy
