// What clients get when the gateway itself refuses a request or fails: a status and a small JSON
// body, in the form that OpenAI or Anthropic clients read.
#pragma once

#include <string_view>

#include "net/http.hpp"

namespace ravo::protocol {

net::Response json_error(int status, std::string_view message);
net::Response messages_error(int status, std::string_view message);

// For Messages clients that leave their conversation with the upstream and send only what is new.
// The next request may go to another upstream, which knows nothing of it. Told so in these words,
// clients send the whole conversation.
net::Response threads_unsupported_error();

// The same for Responses clients that lean on a stored answer, in the words of the vendor. Some
// clients know them and send the whole conversation.
net::Response response_not_stored_error();
// And for those that refer to an item of one.
net::Response item_not_stored_error(std::string_view id);
// For requests about a stored answer itself.
inline constexpr std::string_view kNothingStored = "网关不保存回复";

}  // namespace ravo::protocol
