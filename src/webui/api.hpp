// What the console answers: logins, calls of commands, and the pages.
#pragma once

#include "commands/command.hpp"
#include "net/http.hpp"
#include "webui/tokens.hpp"

namespace ravo::webui {

// Everything given must outlive the server that uses the handler.
net::Handler routes(const commands::Context& context, const Tokens& tokens);

}  // namespace ravo::webui
