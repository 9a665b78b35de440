// What people need to use this gateway in other programs: its addresses, key and models, for
// programs on this machine and on the network.
//
// `config` must contain the port that answers (AppRuntime::config_with_listen_port).
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "app/runtime.hpp"

namespace ravo::app {

struct LanShareInfo {
    bool enabled = false;
    std::uint16_t port = 0;
    std::string api_key;
    std::string model_id;            // of the active provider, or empty
    std::vector<std::string> hosts;  // the three lists are empty while nothing is shared
    std::vector<std::string> openai_bases;
    std::vector<std::string> anthropic_bases;
    std::string copy_text;  // for a colleague, who also needs a key of his own

    static constexpr std::string_view record_name = "LanShareInfo";
    static constexpr auto fields = core::Fields{
        core::required("enabled", &LanShareInfo::enabled),
        core::required("port", &LanShareInfo::port),
        core::required("api_key", &LanShareInfo::api_key),
        core::required("model_id", &LanShareInfo::model_id),
        core::required("hosts", &LanShareInfo::hosts),
        core::required("openai_bases", &LanShareInfo::openai_bases),
        core::required("anthropic_bases", &LanShareInfo::anthropic_bases),
        core::required("copy_text", &LanShareInfo::copy_text),
    };
};

struct LocalAccessEntry {
    std::string label;
    std::string base_url;
    std::string model_id;

    static constexpr std::string_view record_name = "LocalAccessEntry";
    static constexpr auto fields = core::Fields{
        core::required("label", &LocalAccessEntry::label),
        core::required("baseUrl", &LocalAccessEntry::base_url),
        core::required("modelId", &LocalAccessEntry::model_id),
    };
};

struct LocalAccessInfo {
    std::string host;  // where the gateway listens
    std::uint16_t port = 0;
    std::string lan_host;  // the host for clients
    std::string models_url;
    std::vector<LocalAccessEntry> entries;

    static constexpr std::string_view record_name = "LocalAccessInfo";
    static constexpr auto fields = core::Fields{
        core::required("host", &LocalAccessInfo::host),
        core::required("port", &LocalAccessInfo::port),
        core::required("lanHost", &LocalAccessInfo::lan_host),
        core::required("modelsUrl", &LocalAccessInfo::models_url),
        core::required("entries", &LocalAccessInfo::entries),
    };
};

// `lan_addresses` come from platform::lan_ipv4_addrs().
LanShareInfo lan_share_info_from_config(const settings::AppConfig& config,
                                        const std::vector<std::string>& lan_addresses);
LocalAccessInfo local_access_info_from_config(const settings::AppConfig& config,
                                              const std::vector<std::string>& lan_addresses);

net::Task<LanShareInfo> get_lan_share_info(AppRuntime& runtime);
net::Task<LocalAccessInfo> get_local_access_info(AppRuntime& runtime);

// What the gateway answered when it was asked for its models, as a client would ask.
struct LocalModelsFetchReport {
    bool ok = false;
    std::optional<std::uint16_t> status;
    std::uint64_t elapsed_ms = 0;
    std::vector<std::string> model_ids;
    std::optional<std::string> error;

    static constexpr std::string_view record_name = "LocalModelsFetchReport";
    static constexpr auto fields = core::Fields{
        core::required("ok", &LocalModelsFetchReport::ok),
        core::required("status", &LocalModelsFetchReport::status),
        core::required("elapsedMs", &LocalModelsFetchReport::elapsed_ms),
        core::required("modelIds", &LocalModelsFetchReport::model_ids),
        core::required("error", &LocalModelsFetchReport::error),
    };
};
net::Task<LocalModelsFetchReport> fetch_local_models(AppRuntime& runtime);

}  // namespace ravo::app
