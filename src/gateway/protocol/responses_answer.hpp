// Converts a whole Chat Completions answer to a Responses object.
//
// An unusable answer becomes a failed response, because agents would think that an empty one is a
// success.
#pragma once

#include <string>
#include <string_view>

#include "core/clock.hpp"
#include "core/json.hpp"
#include "gateway/protocol/responses_items.hpp"
#include "gateway/protocol/tool_names.hpp"

namespace ravo::protocol {

// `model` is the model's name for the client.
std::string chat_json_to_responses_body(std::string_view answer, std::string_view model,
                                        const ChatToolMeta& meta, const core::Clock& clock,
                                        const ResponseIds& ids = ResponseIds());

// Whether the answer is an error. Some upstreams send errors with a status of success.
bool is_openai_compat_error_body(const json::value& answer);

}  // namespace ravo::protocol
