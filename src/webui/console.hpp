// The web console: the commands of the window for any browser whose user knows a client key.
//
// It has a port of its own, without any other to give way to, and listens on the network exactly
// when the gateway is shared. Its shell is that of the program it runs in, so that the program's
// own windows hear of what browsers do.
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
    // Breaks off what browsers still wait for.
    ~Console() override;

    core::Result<std::string> start(std::uint16_t port) override;
    // Answers that are being made are still sent.
    void stop() override;

private:
    core::Result<std::unique_ptr<net::Server>> listen(const std::string& host, std::uint16_t port);
    void replace(std::unique_ptr<net::Server> server);

    const commands::Context context_;
    const Tokens tokens_;

    // Starting and stopping wait for the loops, so nothing on a loop may wait for them.
    std::mutex listening_;
    std::string host_;
    std::unique_ptr<net::Server> server_;
    std::unique_ptr<net::Server> finishing_;
};

}  // namespace ravo::webui
