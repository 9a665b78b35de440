// The web console. With a client key, any browser can use the commands of the window.
//
// The console has its own port, and no other ports to try. It listens on the network only while the
// gateway is shared. It uses the shell of its program, so that the program's windows also get the
// events.
#pragma once

#include <memory>
#include <mutex>

#include "app/program_settings.hpp"
#include "commands/command.hpp"
#include "net/server.hpp"
#include "webui/tokens.hpp"

namespace ravo::webui {

class Console : public app::ConsoleListener {
public:
    explicit Console(const commands::Context& context);
    // Ends all answers that are still being sent.
    ~Console() override;

    core::Result<std::string> start(std::uint16_t port) override;
    // Stops listening. Answers that have begun are finished.
    void stop() override;

private:
    core::Result<std::unique_ptr<net::Server>> listen(const std::string& host, std::uint16_t port);
    void replace(std::unique_ptr<net::Server> server);

    const commands::Context context_;
    const Tokens tokens_;

    // Starting and stopping wait for the loops, so never call them on a loop.
    std::mutex listening_;
    std::string host_;
    std::unique_ptr<net::Server> server_;
    std::unique_ptr<net::Server> finishing_;
};

}  // namespace ravo::webui
