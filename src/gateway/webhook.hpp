// Sends messages to the chat robot that the user has chosen for notifications.
#pragma once

#include <string>

#include "core/error.hpp"
#include "net/task.hpp"

namespace ravo::gateway {

// `text` is Markdown. Errors are written for the user.
net::Task<core::Result<void>> send_to_webhook(std::string url, std::string title, std::string text);

}  // namespace ravo::gateway
