#include "app/skills.hpp"

#include <fmt/format.h>

#include "core/text.hpp"
#include "platform/opener.hpp"
#include "skills/install.hpp"
#include "skills/settings.hpp"
#include "takeover/client_environment.hpp"

namespace ravo::app {
namespace {

namespace fs = std::filesystem;
using core::Error, core::Result;

Result<void> open_in_editor(const skills::Store& store, const fs::path& folder) {
    const auto settings = skills::load_settings(store);
    if (!settings) return settings.error();
    return skills::open_with_editor(store, settings->editor_command, folder);
}

}  // namespace

skills::Store skill_store(const AppRuntime& runtime) {
    return {runtime.config_dir(), runtime.user()};
}

Result<void> open_skill_library(AppRuntime& runtime) {
    const skills::Store store = skill_store(runtime);
    if (auto made = store.paths.ensure_dirs(); !made) return made;
    return open_in_editor(store, store.paths.skills_dir);
}

Result<void> open_skill(AppRuntime& runtime, std::string_view skill_id, bool staged,
                        const std::optional<std::string>& client) {
    const skills::Store store = skill_store(runtime);
    const auto folder = skills::resolve_skill_path(store, skill_id, staged, client);
    if (!folder) return folder.error();
    return open_in_editor(store, *folder);
}

net::Task<Result<void>> launch_client(AppRuntime& runtime, std::string client,
                                      std::optional<std::string> work_dir) {
    const auto written = co_await runtime.change_agents(
        [](AgentChange& agents) { return takeover::write_launch_scripts(agents); });
    if (!written) co_return written;
    auto launch = [config_dir = runtime.config_dir(), user = runtime.user(),
                   name = takeover::launch_script_basename(core::trim(client)),
                   chosen = std::string(core::trim(work_dir.value_or("")))]() -> Result<void> {
        const fs::path script = config_dir / name;
        std::error_code error;
        if (!skills::validate_single_segment(name, "") || !fs::exists(script, error))
            return Error{fmt::format("启动脚本不存在：{}", script.string())};
        const fs::path home = user.home.empty() ? config_dir : user.home;
        const fs::path folder = chosen.empty() ? home : fs::path(chosen);
        if (!fs::is_directory(folder, error))
            return Error{fmt::format("工作目录无效：{}", folder.string())};
        return platform::launch_in_terminal(script, fs::absolute(folder), user.environment);
    };
    co_return co_await net::run_blocking(std::move(launch));
}

}  // namespace ravo::app
