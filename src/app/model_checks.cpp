#include "app/model_checks.hpp"

#include "app/providers.hpp"
#include "core/by_id.hpp"
#include "core/log.hpp"
#include "core/text.hpp"
#include "gateway/entry.hpp"
#include "gateway/gateway.hpp"
#include "gateway/model_list.hpp"
#include "gateway/policy/stores.hpp"
#include "net/side_by_side.hpp"
#include "settings/base_url.hpp"
#include "settings/vendors.hpp"

namespace ravo::app {
namespace {

using namespace std::chrono;
using core::Clock, core::Error, core::Result, core::trim;
using settings::ProviderConfig;

std::uint64_t ms_since(core::SteadyTime start) {
    return duration_cast<milliseconds>(Clock::system().steady() - start).count();
}

net::Task<Result<void>> check_draft(AppRuntime& runtime, ListModelsInput draft) {
    if (trim(draft.api_key).empty()) co_return Error{"请先填写 API Key"};
    if (trim(draft.base_url).empty()) co_return Error{"请先填写 Base URL"};
    co_return co_await check_base_url(runtime, std::string(trim(draft.base_url)));
}

std::string resolved_address(const ListModelsInput& draft) {
    return settings::resolve_provider_base_url(draft.base_url, draft.protocol,
                                               draft.auto_adapt_base_url);
}

// `error` is unset when the model has answered.
void record_test(ProviderConfig& provider, const std::optional<std::string>& error) {
    provider.status =
        error ? settings::ProviderStatus::Unavailable : settings::ProviderStatus::Available;
    provider.last_error = error;
    provider.last_checked_at = Clock::system().utc();
}

}  // namespace

net::Task<Result<void>> store_test(AppRuntime& runtime, ProviderConfig tested,
                                   std::optional<std::string> error) {
    auto store = [tested = std::move(tested), error](settings::AppConfig& config) {
        ProviderConfig* now = core::find_by_id(config.providers, tested.id);
        if (now && same_connection(*now, tested)) record_test(*now, error);
    };
    const auto saved = co_await runtime.edit_config(std::move(store));
    if (!saved) co_return saved.error();
    co_return Result<void>();
}

net::Task<Result<free_models::ProviderTestOutcome>> test_provider(AppRuntime& runtime,
                                                                  std::string id) {
    const auto config = runtime.config_store->config();
    const ProviderConfig* provider = core::find_by_id(config->providers, id);
    if (!provider) co_return Error{"模型配置不存在"};
    const auto outcome = co_await free_models::test_provider(
        *provider, runtime.config_store->free_routes(), Clock::system());
    const auto stored = co_await store_test(runtime, *provider, outcome.report.error);
    if (!stored) co_return stored.error();
    if (!outcome.report.ok) co_return outcome;
    // The registry may still hold an old error of this model.
    auto end_errors = [settings = runtime.config_store, stores = runtime.stores,
                       answer =
                           policy::ModelAnswer{id, provider->model_name, Clock::system().utc()}] {
        return policy::end_stored_errors(*settings, *stores, {answer});
    };
    const auto ended = co_await net::run_blocking(std::move(end_errors));
    if (!ended) co_return ended.error();
    co_return outcome;
}

net::Task<Result<free_models::ProbeReport>> test_provider_draft(AppRuntime& runtime,
                                                                ListModelsInput draft,
                                                                std::string model_name) {
    const auto complete = co_await check_draft(runtime, draft);
    if (!complete) co_return complete.error();
    if (trim(model_name).empty()) co_return Error{"请先填写 Model Name"};
    ProviderConfig provider =
        settings::new_provider("draft", draft.vendor_id.value_or("custom"), resolved_address(draft),
                               std::string(trim(draft.api_key)), std::string(trim(model_name)));
    provider.protocol = draft.protocol;
    provider.auto_adapt_base_url = draft.auto_adapt_base_url;
    auto report = co_await free_models::probe_llm_connectivity(
        provider, runtime.config_store->free_routes(), Clock::system());
    record_test(provider, report.error);
    runtime.tested_draft.write([&](auto& tested) { tested = std::move(provider); });
    co_return report;
}

net::Task<Result<std::vector<ModelTestResult>>> test_provider_models(AppRuntime& runtime,
                                                                     std::string id) {
    const std::string request_id = gateway::new_request_id(Clock::system().utc());
    const auto start = Clock::system().steady();
    const core::log::Field request("request_id", request_id), action("action", "fetch_models"),
        channel("channel", "custom"), provider_id("provider_id", id);
    core::log::info("test provider models started",
                    {request, action, channel, {"stage", "start"}, provider_id});
    const auto config = runtime.config_store->config();
    const ProviderConfig* provider = core::find_by_id(config->providers, id);
    if (!provider) co_return Error{"模型配置不存在"};
    if (settings::is_experimental_free(*provider))
        co_return Error{"实验免费通道请使用 probe_experimental_free_models"};

    std::vector<std::string> models;
    runtime.stores->model_registry.read([&](const policy::ModelRegistryFile& registry) {
        for (const auto& entry : registry.entries)
            if (entry.provider_id == id && entry.enabled) models.push_back(entry.model_name);
    });
    std::vector<ModelTestResult> results;
    const auto test = [&](std::size_t i) -> net::Task<> {
        ProviderConfig one = *provider;
        one.model_name = models[i];
        const auto report = co_await free_models::probe_llm_connectivity(
            std::move(one), runtime.config_store->free_routes(), Clock::system());
        ModelTestResult result{models[i], report.ok, report.latency_ms, {}};
        if (report.ok) result.tokens_per_sec = report.tokens_per_sec;
        results.push_back(std::move(result));
    };
    constexpr std::size_t kAtOnce = 4;
    co_await net::side_by_side(kAtOnce, models.size(), test);
    core::log::info("test provider models finished",
                    {request,
                     action,
                     channel,
                     {"stage", "done"},
                     provider_id,
                     {"model_count", results.size()},
                     {"available", std::ranges::count_if(results, &ModelTestResult::available)},
                     {"elapsed_ms", ms_since(start)}});
    co_return results;
}

net::Task<Result<std::vector<std::string>>> list_provider_models(AppRuntime& runtime,
                                                                 ListModelsInput draft) {
    const auto complete = co_await check_draft(runtime, draft);
    if (!complete) co_return complete.error();
    const std::string address = resolved_address(draft);
    core::log::info("list_provider_models", {{"raw", trim(draft.base_url)},
                                             {"resolved", address},
                                             {"auto_adapt", draft.auto_adapt_base_url}});
    const std::string vendor_id = draft.vendor_id.value_or("");
    const auto* vendor = settings::vendor_by_id(vendor_id);
    if (vendor && vendor->manual_model_name_only)
        co_return Error{"该服务商需手动填写 Model Name，暂无公开模型列表接口"};
    co_return co_await gateway::list_openai_models(
        settings::resolve_models_base_url(vendor_id, address), std::string(trim(draft.api_key)),
        draft.protocol);
}

}  // namespace ravo::app
