// Translates model names: requests get the name that the upstream knows, answers get back the name
// that the client asked for. Chat upstreams are also asked for the usage, which clients see only
// when they want it.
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

// Adds the wish for the usage to a request for a stream. Many upstreams count the tokens of a
// stream only when asked.
void ask_for_usage(RequestEdit& request);
// Whether the client itself asks for it.
bool asks_for_usage(const json::value& request);

// Replaces the `model` in an event stream, which comes in pieces of any size. With `hides_usage`,
// the client doesn't see that the upstream was asked for the usage.
class ModelRewriter {
public:
    explicit ModelRewriter(std::string client_model, bool hides_usage = false)
        : client_model_(std::move(client_model)), hides_usage_(hides_usage) {}

    // The events that these bytes complete; often none.
    std::string push(std::string_view bytes);
    // The last event, when the upstream left its end out.
    std::string finish();

private:
    bool is_worth_reading(std::string_view line) const;
    std::string rewrite_event(std::string event) const;

    const std::string client_model_;
    const bool hides_usage_;
    std::string pending_;         // the event that is still growing
    std::size_t line_start_ = 0;  // of its last line
};

}  // namespace ravo::protocol
