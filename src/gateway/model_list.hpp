// Lists the models that an upstream offers, so that users can choose a name instead of typing it.
#pragma once

#include <string>
#include <vector>

#include "core/json.hpp"
#include "net/task.hpp"
#include "settings/provider.hpp"

namespace ravo::gateway {

// Returns the names in alphabetical order, and never an empty list. Errors are written for the
// user. Some upstreams that speak Messages want the key in another header, so they are asked twice.
net::Task<core::Result<std::vector<std::string>>> list_openai_models(
    std::string base_url, std::string api_key,
    settings::ProviderProtocol protocol = settings::ProviderProtocol::OpenAi);

// Returns the model names in an upstream's list, in the same order.
std::vector<std::string> model_ids(const json::value& list);

}  // namespace ravo::gateway
