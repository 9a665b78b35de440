// For upstreams that speak Responses, but refuse all tools that are no functions.
//
// They get the client's tools as functions, like upstreams that speak Chat Completions. The calls
// in their answers become calls of the client's own tools again.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "gateway/protocol/request_body.hpp"
#include "gateway/protocol/sse_lines.hpp"
#include "gateway/protocol/tool_names.hpp"

namespace ravo::protocol {

// Declares the tools of a Responses request as functions, and changes the earlier calls to match.
// Tools that only the vendor can run are left out.
ChatToolMeta declare_only_functions(RequestEdit& request);

// Turns the calls of one answer back.
class ClientCalls {
public:
    explicit ClientCalls(ChatToolMeta tools) : tools_(std::move(tools)) {}

    // Returns a whole answer with the client's calls.
    std::string whole(std::string answer) const;
    // Returns the events that these bytes complete, with the client's calls.
    std::string feed(std::string_view bytes);

private:
    void restore(json::value& item, bool has_begun = false) const;
    void restore_all(json::value& answer) const;
    bool restore_event(json::value& event);

    ChatToolMeta tools_;
    std::map<std::uint64_t, std::string> names_;  // of the functions, by their place in the output
    SseLineParser lines_;
};

}  // namespace ravo::protocol
