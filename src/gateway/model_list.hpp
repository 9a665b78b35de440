// Which models an upstream offers, for users who would rather choose a name than type it.
#pragma once

#include <string>
#include <vector>

#include "core/json.hpp"
#include "net/task.hpp"
#include "settings/provider.hpp"

namespace ravo::gateway {

// In alphabetical order, and never an empty list. Errors are written for the user. Of upstreams
// that speak Messages, some want the key as they do there.
net::Task<core::Result<std::vector<std::string>>> list_openai_models(
    std::string base_url, std::string api_key,
    settings::ProviderProtocol protocol = settings::ProviderProtocol::OpenAi);

// The names in the answer of such an endpoint, in their order.
std::vector<std::string> model_ids(const json::value& list);

}  // namespace ravo::gateway
