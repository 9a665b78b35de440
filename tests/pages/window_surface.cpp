// Serves the pages of the desktop program on a port of this machine, with all commands of a window.
// Its shell only records what it is asked to do. Use it to build and try pages without a window.
//
//     RAVO_CONFIG_DIR=/tmp/try build/debug/ravo-window-surface PORT [FOLDER]
//
// FOLDER contains pages from web/build. Without it, the pages in the program are used.
#include <fmt/format.h>
#include <signal.h>

#include "commands/table.hpp"
#include "core/files.hpp"
#include "core/guarded.hpp"
#include "core/text.hpp"
#include "net/job.hpp"
#include "net/router.hpp"
#include "net/server.hpp"
#include "pages/pages.hpp"
#include "platform/logging.hpp"
#include "platform/processes.hpp"
#include "windowing/testing.hpp"

using namespace ravo;

namespace {

// Replaces the bridge of a real window.
constexpr std::string_view kBridge = R"js(
const listeners = new Set();
window.ravo = {
    async invoke(name, args) {
        const answer = await fetch("/invoke", { method: "POST", body: JSON.stringify([name, args]) });
        const { value, failed } = await answer.json();
        if (failed !== undefined) throw failed;
        return value;
    },
    listen(listener) {
        listeners.add(listener);
        return () => listeners.delete(listener);
    },
};
(async () => {
    for (let seen = "new";;) {
        const answer = await fetch("/events?" + seen).then((got) => got.json()).catch(() => null);
        if (!answer) return;
        seen = answer.seen;
        for (const [event, payload] of answer.events)
            for (const listener of listeners) listener(event, payload);
    }
})();
)js";

class Shell : public windowing::RecordingShell {
public:
    void emit(std::string_view event, json::value payload) override {
        told_.write([&](json::array& told) {
            told.push_back(json::array{json::value(event), std::move(payload)});
        });
    }
    // Returns the events after the first `seen`. Waits until there is one.
    net::Task<json::value> next(std::size_t seen) {
        for (int i = 0; i < 400 && told_.copy().size() <= seen; ++i)
            co_await net::sleep(std::chrono::milliseconds(25));
        const json::array told = told_.copy();
        json::array events;
        for (std::size_t i = seen; i < told.size(); ++i) events.push_back(told[i]);
        co_return json::object{{"seen", told.size()}, {"events", std::move(events)}};
    }
    std::size_t told() const { return told_.copy().size(); }

private:
    core::Guarded<json::array> told_;
};

net::Response answer(const json::value& value) {
    return net::text_response(200, "application/json", core::write_compact(value));
}

struct Surface {
    app::AppRuntime& runtime;
    Shell& shell;
    std::string folder;

    net::Task<net::Response> invoke(net::Request request) {
        const auto text = co_await net::read_all(*request.body);
        const json::value call = core::parse_json(text.value()).value();
        const std::string name(call.at(0).as_string());
        const commands::Command* command = commands::find_window_command(name);
        commands::Answer done = core::Error{fmt::format("Command {} not found", name)};
        if (command) {
            const commands::WindowArguments arguments(name, call.at(1));
            auto task = commands::invoke(*command, {runtime, shell}, arguments);
            done = co_await std::move(task);
        }
        co_return answer(done ? json::object{{"value", *done}}
                              : json::object{{"failed", done.error().message}});
    }

    net::Task<net::Response> events(net::Request request) {
        const std::string seen =
            request.query.substr(std::min<std::size_t>(1, request.query.size()));
        auto task = shell.next(seen == "new" ? shell.told() : std::stoul(seen));
        const json::value told = co_await std::move(task);
        co_return answer(told);
    }

    net::Response page(const std::string& path) {
        const auto file = pages::embedded_file(path);
        if (!file) return net::text_response(404, "text/plain", "");
        // All windows open the same page.
        const bool is_page = core::contains(file->content_type, "html");
        std::string content(file->content);
        if (!folder.empty())
            content = core::read_file(folder + (is_page ? "/index.html" : path)).value();
        constexpr std::string_view kScript = "<script type=\"module\" src=\"/app.js\">";
        if (const auto at = content.find(kScript); is_page && at != content.npos)
            content.insert(at, "<script src=\"/bridge.js\"></script>");
        return net::text_response(200, file->content_type, std::move(content));
    }
};

}  // namespace

int main(int argc, char** argv) {
    if (argc < 2) {
        fmt::print(stderr, "usage: {} PORT [FOLDER]\n", argv[0]);
        return 2;
    }
    platform::prepare_process();
    const core::Environment environment = core::Environment::from_process();
    const auto user = settings::UserFolders::find(environment);
    const auto runtime = app::AppRuntime::load_runtime(environment, user).value();
    const auto logging =
        platform::init_logging(runtime->config_store->paths().log_file, environment).value();

    Shell shell;
    Surface surface{*runtime, shell, argc > 2 ? argv[2] : ""};
    net::Router router;
    router.add("POST", "/invoke", [&](net::Request r) { return surface.invoke(std::move(r)); });
    router.add("GET", "/events", [&](net::Request r) { return surface.events(std::move(r)); });
    router.add("GET", "/bridge.js", [](net::Request) {
        return net::at_once(net::text_response(200, "text/javascript", std::string(kBridge)));
    });
    router.otherwise([&](net::Request r) { return net::at_once(surface.page(r.path)); });

    sigset_t ends;
    sigemptyset(&ends);
    sigaddset(&ends, SIGINT);
    sigaddset(&ends, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &ends, nullptr);
    const auto server =
        net::Server::listen(runtime->loops(), "127.0.0.1",
                            static_cast<std::uint16_t>(std::stoi(argv[1])), router.handler());
    if (!server) {
        fmt::print(stderr, "{}\n", server.error().chain());
        return 1;
    }
    fmt::print("http://{}\n", (*server)->address());
    std::fflush(stdout);
    int signal = 0;
    sigwait(&ends, &signal);
}
