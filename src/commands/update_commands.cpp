#include "commands/table.hpp"
#include "platform/processes.hpp"
#include "updates/updater.hpp"

namespace ravo::commands {
namespace {

using core::Result;

updates::Place place(app::AppRuntime& runtime) {
    const auto running = platform::running_program();
    return {runtime.config_dir(), runtime.user(), running ? *running : std::filesystem::path()};
}

net::Task<Result<updates::UpdateInfo>> check_app_update(app::AppRuntime& runtime) {
    return updates::check_for_update(place(runtime));
}

// The new version starts when this one has ended. So this one quits, a moment after the page has
// got its answer.
net::Task<Result<updates::ApplyResult>> apply_app_update(app::AppRuntime& runtime,
                                                         windowing::Shell& shell,
                                                         updates::UpdateInfo info) {
    const updates::Progress progress = [&shell](const updates::UpdateProgress& progress) {
        shell.emit(updates::kProgressEvent, core::to_value(progress));
    };
    const auto applied =
        co_await updates::download_and_apply(place(runtime), std::move(info), progress);
    if (applied && applied->will_exit)
        runtime.loops().start([&shell]() -> net::Task<void> {
            co_await net::sleep(std::chrono::milliseconds(1200));
            shell.request_quit();
        });
    co_return applied;
}

Result<void> open_app_release_page(app::AppRuntime& runtime, std::optional<std::string> url) {
    return updates::open_release_page(place(runtime), url);
}

}  // namespace

std::span<const Command> update_commands() {
    static constexpr Command kCommands[] = {
        command<check_app_update>("check_app_update").window_only(),
        command<apply_app_update>("apply_app_update", "info").window_only(),
        command<open_app_release_page>("open_app_release_page", "url").window_only(),
    };
    return kCommands;
}

}  // namespace ravo::commands
