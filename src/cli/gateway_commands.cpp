#include <fmt/format.h>

#include "app/gateway_settings.hpp"
#include "app/takeovers.hpp"
#include "cli/commands.hpp"
#include "cli/program.hpp"
#include "platform/logging.hpp"
#include "platform/processes.hpp"

namespace ravo::cli {
namespace {

// The system would pick any free port for it, and no client could know which.
core::Result<void> check_port(std::optional<std::uint16_t> port) {
    if (port == 0) return core::Error{"端口不能为 0"};
    return {};
}

void tell_how_to_connect(const settings::AppConfig& config, bool new_key) {
    if (new_key)
        fmt::print(stderr,
                   "info: 局域网/服务器模式已启用（bind={}）；已自动生成强客户端密钥并写入配置，"
                   "请妥善保管并分发给内网员工：\n"
                   "      gateway_client_api_key = {}\n"
                   "      内网客户端必须携带 Authorization: Bearer <该密钥> 或 x-api-key\n",
                   config.bind_host(), config.gateway_client_api_key);
    else
        fmt::print(stderr,
                   "info: LAN/server 模式已启用（bind={}）；局域网客户端必须带 "
                   "Authorization: Bearer <gateway_client_api_key> 或 x-api-key\n",
                   config.bind_host());
}

}  // namespace

core::Result<void> serve(const Serve& arguments, Program& program) {
    if (auto port = check_port(arguments.port); !port) return port;
    if (arguments.webui) return not_supported();
    const auto runtime = app::AppRuntime::load_runtime(program.environment, program.user);
    if (!runtime) return runtime.error();

    std::string old_key;
    const auto config = app::edit_gateway_access(**runtime, [&](settings::AppConfig& config) {
        old_key = config.gateway_client_api_key;
        if (arguments.host) config.host = *arguments.host;
        if (arguments.port) config.port = *arguments.port;
        if (arguments.lan) config.allow_lan_access = true;
        return core::Result<void>();
    });
    if (!config) return config.error();
    if ((*config)->binds_non_loopback())
        tell_how_to_connect(**config, (*config)->gateway_client_api_key != old_key);

    const auto pruning = platform::keep_logs_pruned(
        (*runtime)->config_store->paths().log_file,
        [store = (*runtime)->config_store] { return store->config()->log_retention_days; });
    const platform::StopSignal stop;
    (*runtime)->gateway_wanted = true;
    const auto address = (*runtime)->gateway().start();
    if (!address) return address.error();
    print("RAVO gateway listening on {}", *address);
    const auto following = app::keep_agents_following(**runtime);
    stop.wait();
    return {};
}

core::Result<void> team_setup(const TeamSetup& arguments, Program&) {
    if (auto port = check_port(arguments.port); !port) return port;
    return not_supported();
}

}  // namespace ravo::cli
