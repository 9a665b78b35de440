#include "app/gateway_control.hpp"
#include "app/takeovers.hpp"
#include "cli/commands.hpp"
#include "cli/program.hpp"
#include "core/text.hpp"
#include "platform/login_shell.hpp"
#include "takeover/values.hpp"

namespace ravo::cli {
namespace {

using app::AppRuntime;
using core::Result;

Result<void> ensure_gateway_reachable(AppRuntime& runtime, const Program& program) {
    if (runtime.wait(runtime.find_reachable_listen_port())) return {};
    if (!program.arguments.has("start-gateway"))
        return core::Error{
            "本地网关未运行：请先执行 ravo-cli serve，或加上 --start-gateway 自动启动"};
    constexpr int kAttempts = 20;
    const auto started = runtime.wait(app::start_in_background(runtime, kAttempts));
    if (!started) return started.error();
    if (*started) return {};
    return core::Error{"已尝试后台启动网关，但健康检查仍未通过，请手动执行 ravo-cli serve"};
}

void print_env_status(const takeover::ClientsEnvStatus& status) {
    print("listen_url={}", status.listen_url);
    for (const auto* client : {&status.claude, &status.codex}) {
        print("{} configured={}", client->client, client->configured);
        for (const auto& [name, value] : client->variables)
            print("  {}={}", name, core::printable(value));
        if (!client->issues.empty())
            print("  issues={}", core::printable(core::join(client->issues, " | ")));
        if (!client->missing.empty()) print("  missing={}", core::join(client->missing, ","));
    }
}

// Returns the variables that lead a program to the gateway.
std::vector<std::pair<std::string, std::string>> variables_for(const settings::AppConfig& config) {
    const auto gateway = takeover::gateway_endpoint_and_key(config);
    return {{"ANTHROPIC_BASE_URL", config.listen_url()},
            {"ANTHROPIC_AUTH_TOKEN", gateway.client_key},
            {"OPENAI_BASE_URL", gateway.openai_base},
            {"OPENAI_API_BASE", gateway.openai_base},
            {"OPENAI_API_KEY", gateway.client_key}};
}

// A takeover changes new terminals. This one keeps the variables that it has, and so does a tmux
// that was started with them. An agent then waits for minutes when the gateway is gone.
void warn_of_variables_left(const Program& program, const settings::AppConfig& config) {
    std::vector<std::string> left;
    for (const auto& [name, value] : variables_for(config))
        if (program.environment.get(name) == value) left.push_back(name);
    if (left.empty()) return;
    const bool is_fish = program.environment.get("SHELL").value_or("").ends_with("/fish");
    fmt::print(stderr,
               "warning: 本终端仍带有 {0}，在这里启动的 Agent 还会找网关；"
               "请新开终端，或先运行 {1} {0}\n",
               core::join(left, " "), is_fish ? "set -eg" : "unset");
    if (program.environment.get("TMUX"))
        fmt::print(stderr,
                   "warning: 如果 tmux 是在接管期间启动的，它的新窗口也带有它们，"
                   "直到逐个运行 tmux set-environment -gu\n");
}

takeover::ClientsEnvStatus status_of_terminal(AppRuntime& runtime) {
    const takeover::Situation here = runtime.wait(runtime.situation());
    auto status = takeover::status(here, true);
    takeover::ask_new_terminal(status, here.user);
    return status;
}

Result<void> set_up(Program& program,
                    net::Task<Result<takeover::ClientsEnvStatus>> (*operation)(AppRuntime&)) {
    const auto runtime = AppRuntime::load_runtime(program.environment, program.user);
    if (!runtime) return runtime.error();
    if (auto up = ensure_gateway_reachable(**runtime, program); !up) return up;
    if (const auto done = (*runtime)->wait(operation(**runtime)); !done) return done.error();
    const auto status = status_of_terminal(**runtime);
    print_env_status(status);
    print("launch_scripts={}", (*runtime)->config_dir().string());
    if (status.claude.configured &&
        program.environment.get("ANTHROPIC_BASE_URL") != status.listen_url)
        fmt::print(stderr, "info: 新开的终端才会走网关，已打开的终端不变\n");
    return {};
}

}  // namespace

Result<void> env_status(Program& program) {
    const auto runtime = AppRuntime::load_runtime(program.environment, program.user);
    if (!runtime) return runtime.error();
    print_env_status(status_of_terminal(**runtime));
    return {};
}

Result<void> env_install(Program& program) {
    return set_up(program,
                  [](AppRuntime& runtime) { return app::install_clients_env(runtime, "claude"); });
}

Result<void> env_repair(Program& program) {
    return set_up(program, app::repair_clients_env);
}

Result<void> env_uninstall(Program& program) {
    const auto runtime = AppRuntime::load_runtime(program.environment, program.user);
    if (!runtime) return runtime.error();
    const settings::AppConfig config = (*runtime)->wait((*runtime)->config_with_listen_port());
    const auto status = (*runtime)->wait(app::uninstall_clients_env(**runtime, "all"));
    if (!status) return status.error();
    print_env_status(*status);
    warn_of_variables_left(program, config);
    return {};
}

Result<void> env_print(Program& program) {
    const auto runtime = AppRuntime::load_runtime(program.environment, program.user);
    if (!runtime) return runtime.error();
    const settings::AppConfig config = (*runtime)->wait((*runtime)->config_with_listen_port());
    for (const auto& [name, value] : variables_for(config))
        print("export {}={}", name, platform::shell_word(value));
    return {};
}

Result<void> env_profiles(Program& program) {
    const auto runtime = AppRuntime::load_runtime(program.environment, program.user);
    if (!runtime) return runtime.error();
    const takeover::Situation now = (*runtime)->wait((*runtime)->situation());
    for (const auto& view : takeover::list_profile_views(now.config_dir, now.config, now.user))
        print("{} [{}] {} configured={} settings={} skills={}", core::printable(view.id),
              core::printable(view.protocol), core::printable(view.name), view.configured,
              view.settings_detected, view.skills_detected);
    return {};
}

Result<void> env_apply(Program& program) {
    const auto runtime = AppRuntime::load_runtime(program.environment, program.user);
    if (!runtime) return runtime.error();
    if (auto up = ensure_gateway_reachable(**runtime, program); !up) return up;
    const auto view = (*runtime)->wait(
        app::apply_takeover_profile(**runtime, *program.arguments.text("PROFILE"), false));
    if (!view) return view.error();
    print("applied profile={} configured={}", core::printable(view->name), view->configured);
    return {};
}

}  // namespace ravo::cli
