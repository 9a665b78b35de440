// What clients get when the gateway itself refuses a request or fails: a status and a small JSON
// body, in the form that OpenAI or Anthropic clients read.
#pragma once

#include <string_view>

#include "net/http.hpp"

namespace ravo::policy {

net::Response json_error(int status, std::string_view message);
net::Response anthropic_error(int status, std::string_view message);

}  // namespace ravo::policy
