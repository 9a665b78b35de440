// The wire formats in which clients talk to the gateway.
#pragma once

namespace ravo::protocol {

enum class ClientProtocol {
    Chat,      // OpenAI Chat Completions
    Messages,  // Anthropic Messages
    Responses  // OpenAI Responses
};

}  // namespace ravo::protocol
