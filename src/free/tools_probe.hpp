// Tests whether a model calls tools. Coding agents can't work without that.
#pragma once

#include <string_view>

#include "net/task.hpp"
#include "settings/provider.hpp"

namespace ravo::free_models {

enum class ToolsVerdict {
    Supported,
    Unsupported,   // it answers without calling tools, or the upstream rejects them
    Inconclusive,  // the test gave no result; agents may try the model
};

// Sends a question with one tool and asks the model to call it, in Chat Completions. Use it for
// models that are known to answer.
net::Task<ToolsVerdict> probe_tools_capability(settings::ProviderConfig provider);

// Reads the result from the upstream's answer.
ToolsVerdict tools_verdict(int status, std::string_view body);

}  // namespace ravo::free_models
