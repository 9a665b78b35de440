#include "app/access_info.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/by_id.hpp"
#include "core/log.hpp"
#include "core/text.hpp"
#include "gateway/model_list.hpp"
#include "gateway/policy/error_hint.hpp"
#include "net/client.hpp"
#include "platform/lan.hpp"

namespace ravo::app {
namespace {

using settings::AppConfig;

std::string address(std::string_view host, std::uint16_t port, std::string_view path = "") {
    return fmt::format("http://{}:{}{}", host, port, path);
}

}  // namespace

LanShareInfo lan_share_info_from_config(const AppConfig& config,
                                        const std::vector<std::string>& lan_addresses) {
    LanShareInfo info;
    info.enabled = config.allow_lan_access;
    info.port = config.port;
    info.api_key = config.gateway_client_api_key;
    if (const auto* active =
            core::find_by_id(config.providers, config.active_provider_id.value_or("")))
        info.model_id = settings::public_model_id(*active);
    if (info.enabled) info.hosts = lan_addresses;
    for (const auto& host : info.hosts) {
        info.openai_bases.push_back(address(host, info.port, "/v1"));
        info.anthropic_bases.push_back(address(host, info.port));
        info.copy_text += fmt::format("OpenAI Base: {}\nAnthropic Base: {}\n",
                                      info.openai_bases.back(), info.anthropic_bases.back());
    }
    if (!info.hosts.empty())
        info.copy_text += fmt::format(
            "Model: {}", info.model_id.empty() ? settings::kDefaultPublicModel : info.model_id);
    return info;
}

LocalAccessInfo local_access_info_from_config(const AppConfig& config,
                                              const std::vector<std::string>& lan_addresses) {
    LocalAccessInfo info;
    info.host = config.bind_host();
    info.port = config.port;
    info.lan_host = "127.0.0.1";
    if (config.binds_non_loopback() && !lan_addresses.empty())
        info.lan_host = lan_addresses.front();
    info.models_url = address(info.lan_host, info.port, "/v1/models");

    const auto add = [&](const std::string& label, const std::string& model) {
        if (std::ranges::find(info.entries, model, &LocalAccessEntry::model_id) ==
            info.entries.end())
            info.entries.push_back({label, address(info.lan_host, info.port, "/v1"), model});
    };
    const std::string any_model(settings::kDefaultPublicModel);
    add(any_model, any_model);
    for (const auto& provider : config.providers)
        if (provider.enabled) add(provider.name, settings::public_model_id(provider));
    return info;
}

net::Task<LanShareInfo> get_lan_share_info(AppRuntime& runtime) {
    const AppConfig config = co_await runtime.config_with_listen_port();
    co_return lan_share_info_from_config(config, platform::lan_ipv4_addrs());
}

net::Task<LocalAccessInfo> get_local_access_info(AppRuntime& runtime) {
    const AppConfig config = co_await runtime.config_with_listen_port();
    co_return local_access_info_from_config(config, platform::lan_ipv4_addrs());
}

net::Task<LocalModelsFetchReport> fetch_local_models(AppRuntime& runtime) {
    LocalModelsFetchReport report;
    const auto config = co_await runtime.config_of_answering_gateway();
    if (!config) {
        report.error = "网关没在运行，先启动它";
        co_return report;
    }
    net::Call call("GET", config->listen_url() + "/v1/models", {}, {}, std::chrono::seconds(10));
    call.direct = true;
    const std::string key(core::trim(config->gateway_client_api_key));
    if (!key.empty()) call.headers.add("authorization", "Bearer " + key);

    const core::Clock& clock = core::Clock::system();
    const core::SteadyTime asked = clock.steady();
    const auto answer = co_await net::send(std::move(call));
    std::string body;
    if (answer) {
        const auto text = co_await net::read_all(*answer->body);
        if (text) body = core::to_utf8(*text);
        report.status = answer->status;
    }
    report.elapsed_ms =
        std::chrono::duration_cast<std::chrono::milliseconds>(clock.steady() - asked).count();
    if (!answer) {
        report.error = policy::explain(policy::failure_of(answer.error()));
    } else if (answer->status < 200 || answer->status > 299) {
        core::log::warning("fetch_local_models http error", {{"status", answer->status}});
        report.error = policy::explain(policy::failure_of(answer->status, body));
    } else if (const auto models = core::parse_json(body)) {
        report.ok = true;
        report.model_ids = gateway::model_ids(*models);
    } else {
        report.error = "响应不是合法 JSON：" + models.error().message;
    }
    co_return report;
}

}  // namespace ravo::app
