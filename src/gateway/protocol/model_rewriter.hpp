// Translates model names: requests get the name that the upstream knows, answers get back the name
// that the client asked for.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/json.hpp"
#include "gateway/protocol/request_body.hpp"

namespace ravo::protocol {

// What the client calls its model; "kotai" when the request names none or is no JSON object.
std::string client_visible_model(const json::value& request);

// Sets the model of a request, and `max_tokens` when a default is given and the request has no
// limit of its own.
void rewrite_model(RequestEdit& request, std::string_view upstream_model,
                   std::optional<std::uint64_t> default_max_tokens, std::string_view request_id);

// Replaces the `model` of a whole answer. Without one, the answer stays the same byte for byte.
std::string rewrite_json_model(std::string answer, std::string_view client_model);

// The same for an event stream, which comes in pieces of any size.
class ModelRewriter {
public:
    explicit ModelRewriter(std::string client_model) : client_model_(std::move(client_model)) {}

    // The events that these bytes complete; often none.
    std::string push(std::string_view bytes);
    // The last event, when the upstream left its end out.
    std::string finish();

private:
    std::string client_model_;
    std::string pending_;         // the event that is still growing
    std::size_t line_start_ = 0;  // of its last line
};

}  // namespace ravo::protocol
