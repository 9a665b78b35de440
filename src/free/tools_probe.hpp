// Whether a model calls tools, which coding agents can't do without.
#pragma once

#include <string_view>

#include "net/task.hpp"
#include "settings/provider.hpp"

namespace ravo::free_models {

enum class ToolsVerdict {
    Supported,
    Unsupported,   // it answers, but calls none, or the upstream refuses them
    Inconclusive,  // nothing was learnt; agents may try
};

// Offers a single tool and asks for it, in Chat Completions. For a model that is known to answer.
net::Task<ToolsVerdict> probe_tools_capability(settings::ProviderConfig provider);

// What an answer tells.
ToolsVerdict tools_verdict(int status, std::string_view body);

}  // namespace ravo::free_models
