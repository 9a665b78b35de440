// The addresses of the console: logins, calls of commands, and the pages.
#pragma once

#include "commands/command.hpp"
#include "net/http.hpp"
#include "webui/tokens.hpp"

namespace ravo::webui {

// The arguments must exist longer than the server that uses the returned handler.
net::Handler routes(const commands::Context& context, const Tokens& tokens);

}  // namespace ravo::webui
