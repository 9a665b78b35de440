#include "app/providers.hpp"
#include "cli/commands.hpp"
#include "cli/program.hpp"
#include "core/text.hpp"
#include "free/connectivity_probe.hpp"
#include "gateway/find_gateway.hpp"
#include "gateway/policy/provider_health.hpp"
#include "net/loop.hpp"
#include "settings/config_store.hpp"

namespace ravo::cli {

core::Result<void> init(Program& program) {
    const auto runtime = app::AppRuntime::load_runtime(program.environment, program.user);
    if (!runtime) return runtime.error();
    settings::ConfigStore& store = *(*runtime)->config_store;
    const auto& base_url = program.arguments.text("base-url");
    const auto& api_key = program.arguments.text("api-key");
    const auto& model = program.arguments.text("model");
    if (base_url && api_key && model) {
        const auto sound = (*runtime)->wait(app::check_base_url(**runtime, *base_url));
        if (!sound) return sound;
        const auto saved = store.edit_config([&](settings::AppConfig& config) {
            auto provider = settings::new_provider("CLI 初始化模型", "OpenAI Compatible", *base_url,
                                                   *api_key, *model);
            config.active_provider_id = provider.id;
            config.providers.push_back(std::move(provider));
        });
        if (!saved) return saved.error();
    } else if (base_url || api_key || model) {
        std::fputs("info: 未添加模型：--base-url、--api-key 和 --model 需要同时给出\n", stderr);
    }
    print("config_dir={}", store.paths().config_dir.string());
    print("config_file={}", store.paths().config_file.string());
    return {};
}

core::Result<void> status(Program& program) {
    const auto store =
        settings::ConfigStore::load_or_init_config(program.environment, program.user);
    if (!store) return store.error();
    const auto config = (*store)->config();
    net::Loops loops(1);
    const auto answering = loops.run([&] {
        return gateway::probe_first_reachable(gateway::gateway_id((*store)->paths().config_dir),
                                              config->client_host(), config->port_candidates());
    });
    print("RAVO config: {}", (*store)->paths().config_file.string());
    print("listen: http://{}:{}", config->host, config->port);
    print("failover: {}", config->failover_enabled);
    if (!answering) print("网关未运行");  // agents search for these words
    if (answering && *answering != config->port)
        print("port {} was taken, listening on: http://{}:{}", config->port, config->client_host(),
              *answering);
    for (const auto& provider : config->providers)
        print("{} [{}] {} -> {} ({})", provider.id == config->active_provider_id ? "*" : "-",
              core::printable(provider.provider), core::printable(provider.model_name),
              core::printable(provider.base_url),
              core::printable(core::mask_secret(provider.api_key)));
    return {};
}

core::Result<void> test(Program& program) {
    const auto store =
        settings::ConfigStore::load_or_init_config(program.environment, program.user);
    if (!store) return store.error();
    const auto config = (*store)->config();
    net::Loops loops(1);
    for (const auto& provider : config->providers) {
        const auto outcome = loops.run([&] {
            return free_models::test_provider(provider, (*store)->free_routes(),
                                              core::Clock::system());
        });
        print("{}: {} ({}ms, {:.1f} t/s)", core::printable(provider.name),
              core::spelling(outcome.status), outcome.report.latency_ms,
              outcome.report.tokens_per_sec);
    }
    return {};
}

}  // namespace ravo::cli
