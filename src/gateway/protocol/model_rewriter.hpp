// Translates model names. Requests get the name that the upstream knows, and answers get back the
// name that the client asked for. Chat upstreams are also asked for the usage. Clients only see it
// when they asked for it themselves.
#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "core/json.hpp"
#include "gateway/protocol/chat_json.hpp"
#include "gateway/protocol/request_body.hpp"

namespace ravo::protocol {

// Returns the client's name for the model, or "kotai" when the request names none.
std::string client_visible_model(const json::value& request);

// Sets the model of a request. Also sets `max_tokens` when there is a default and the request has
// no limit.
void rewrite_model(RequestEdit& request, std::string_view upstream_model,
                   std::optional<std::uint64_t> default_max_tokens, std::string_view request_id);

// Replaces the `model` of a whole answer, and corrects why it ended. An answer that needs no change
// keeps the same bytes.
std::string rewrite_json_model(std::string answer, std::string_view client_model);

// Makes a request for a stream ask for the usage, too. Many upstreams only count the tokens of a
// stream when they are asked.
void ask_for_usage(RequestEdit& request);
// Whether the client asks for the usage.
bool asks_for_usage(const json::value& request);

// Replaces the `model` in an event stream that arrives in pieces of any size. With `hides_usage`,
// the client doesn't see that the upstream was asked for the usage.
//
// Some upstreams give several tool calls the same number, or a call no id. Clients then lose a
// call, so each call gets a number and an id of its own. Some upstreams say "stop" after calls.
// Agents would then not run them, so the reason becomes "tool_calls".
class ModelRewriter {
public:
    explicit ModelRewriter(std::string client_model, bool hides_usage = false)
        : client_model_(std::move(client_model)), hides_usage_(hides_usage) {}

    // Returns the events that these bytes complete. Often there are none.
    std::string push(std::string_view bytes);
    // Returns the last event when the upstream left out its end.
    std::string finish();

private:
    bool is_worth_reading(std::string_view line) const;
    std::string rewrite_event(std::string event);
    bool repair_calls(json::value& chunk);

    const std::string client_model_;
    const bool hides_usage_;
    ToolCallNumbering numbering_;
    std::set<std::uint64_t> begun_;  // the numbers of the calls so far
    std::string pending_;            // the event that is not complete yet
    std::size_t line_start_ = 0;     // where its last line begins
};

}  // namespace ravo::protocol
