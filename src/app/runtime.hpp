// Everything that an operation for the user works on: the settings, the user's stores, the gateway
// of this program, and the agents on this machine.
//
// A program has one runtime, which the windows, the console and the command line share. It is cheap
// until the gateway is used, because the gateway needs threads.
//
// An operation that only uses files and processes is a plain function. Call it through
// net::run_blocking, or from a thread that is no network loop. An operation that uses the network
// is a net::Task. Other threads wait for it with wait().
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <type_traits>

#include "app/threads.hpp"
#include "core/guarded.hpp"
#include "net/loop.hpp"
#include "settings/config_store.hpp"
#include "takeover/takeover.hpp"

namespace ravo::gateway {
class Gateway;
}
namespace ravo::policy {
struct Stores;
}

namespace ravo::app {

class ConsoleListener;

// What is needed to change agents' files. No other program changes them at the same time.
struct AgentChange : takeover::Situation {
    settings::ConfigStore& config_store;

    // Changes the settings on disk and in this object.
    template <class Change>
    core::Result<void> edit_config(Change&& change) {
        const auto saved = config_store.edit_config(std::forward<Change>(change));
        if (!saved) return saved.error();
        const auto answering_port = config.port;
        config = **saved;
        config.port = answering_port;
        return {};
    }
};

class AppRuntime {
public:
    static core::Result<std::shared_ptr<AppRuntime>> load_runtime(
        const core::Environment& environment, const settings::UserFolders& user);
    AppRuntime(std::shared_ptr<settings::ConfigStore> config_store, takeover::User user);
    ~AppRuntime();

    const std::filesystem::path& config_dir() const { return config_store->paths().config_dir; }
    takeover::User user() const { return user_.copy(); }
    core::Environment environment() const { return user().environment; }

    net::Loops& loops();
    // The gateway doesn't listen before it is started.
    gateway::Gateway& gateway();
    // Returns null if gateway() was never called.
    gateway::Gateway* own_gateway();

    // For main(), tests and other threads that are no loops.
    template <class T>
    T wait(net::Task<T> task) {
        return loops().run([&]() -> net::Task<T> { co_return co_await std::move(task); });
    }

    // For work that waits for this runtime.
    Threads& threads() { return threads_; }

    // Returns the first port in the settings on which a gateway of these settings answers. The
    // gateway may belong to another program.
    net::Task<std::optional<std::uint16_t>> find_reachable_listen_port();
    // Whether this gateway answers at the address in `config`.
    net::Task<bool> is_reachable_at(const settings::AppConfig& config) const;
    // Returns the settings with the port on which the gateway really listens. Use them for every
    // address that is given to users or agents.
    net::Task<settings::AppConfig> config_with_listen_port();
    // Returns the settings with the port on which the gateway listens, or nothing when no gateway
    // answers.
    net::Task<std::optional<settings::AppConfig>> config_of_answering_gateway();

    // Changes the settings as ConfigStore does. Some agents have the model's name in their files,
    // for example Codex. These files are changed at once.
    template <class Change>
    net::Task<core::Result<settings::ConfigSnapshot>> edit_config(Change change) {
        auto work = [store = config_store, change = std::move(change)] {
            return store->edit_config(change);
        };
        auto saved = co_await net::run_blocking(std::move(work));
        if (saved) co_await refresh_agents_models();
        co_return saved;
    }
    // Writes the model's name into the files of agents that have it there. Call this when the
    // settings were changed without edit_config.
    net::Task<void> refresh_agents_models();

    // Points the agents that are taken over at the gateway that answers now. A gateway that ends
    // with this command is not used. While no gateway answers, agents keep their address: a gateway
    // of other settings may be on our port, and the next start of ours tells the agents.
    net::Task<core::Result<void>> sync_client_endpoints_to_listen_port();

    // Returns what a takeover needs to know, for reading only.
    net::Task<takeover::Situation> situation();
    // `look` runs on a worker and gets a const takeover::Situation&. It must own what it uses.
    template <class Look>
    net::Task<std::invoke_result_t<Look&, const takeover::Situation&>> look_at_agents(Look look) {
        const takeover::Situation now = co_await situation();
        auto work = [now, look = std::move(look)]() mutable { return look(now); };
        co_return co_await net::run_blocking(std::move(work));
    }
    // Changes agents' files. `change` runs on a worker and gets an AgentChange&. It runs to its end
    // even if its caller is gone, so it must own what it uses.
    template <class Change>
    net::Task<std::invoke_result_t<Change&, AgentChange&>> change_agents(Change change) {
        const settings::AppConfig config = co_await config_with_listen_port();
        co_return co_await change_agents_for(config.port, std::move(change));
    }

    const std::shared_ptr<settings::ConfigStore> config_store;
    const std::shared_ptr<policy::Stores> stores;

    // Whether the user wants a gateway. This only becomes false when the user stops the gateway or
    // quits. The watchdog uses it.
    std::atomic<bool> gateway_wanted = false;
    // Whether the user has ever stopped the gateway since this program started.
    std::atomic<bool> gateway_was_stopped = false;
    // True for commands that only start a gateway in this program to ask it something.
    std::atomic<bool> ends_soon = false;

    // The latest draft of a provider that was tested, with the result.
    core::Guarded<std::optional<settings::ProviderConfig>> tested_draft;

    // Only for programs whose console follows the settings. Set this before the runtime is used.
    ConsoleListener* console = nullptr;

private:
    template <class Change>
    net::Task<std::invoke_result_t<Change&, AgentChange&>> change_agents_for(
        std::uint16_t answering_port, Change change) {
        auto work = [this, answering_port, change = std::move(change)]() mutable {
            return change_now(answering_port, change);
        };
        co_return co_await net::run_blocking(std::move(work));
    }
    template <class Change>
    std::invoke_result_t<Change&, AgentChange&> change_now(std::uint16_t answering_port,
                                                           Change& change) {
        const auto lock = takeover::lock_agent_files(config_dir(), user().home);
        if (!lock) return lock.error();
        // The program that had the lock before may have released agents, so the settings are read
        // again.
        settings::AppConfig config = *config_store->config();
        config.port = answering_port;
        AgentChange now{situation_with(std::move(config)), *config_store};
        auto changed = change(now);
        user_.write([&](takeover::User& user) { user = std::move(now.user); });
        return changed;
    }
    takeover::Situation situation_with(settings::AppConfig config);

    core::Guarded<takeover::User> user_;
    std::once_flag shell_known_;

    std::mutex building_;
    std::unique_ptr<net::Loops> loops_;
    std::unique_ptr<gateway::Gateway> gateway_;  // uses the loops, so it must end before them
    Threads threads_;                            // may use all other members, so it must end first
};

}  // namespace ravo::app
