// Makes the parts of Responses answers, for whole answers and for streams.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "core/json.hpp"
#include "core/random.hpp"
#include "core/token_usage.hpp"
#include "gateway/protocol/chat_json.hpp"
#include "gateway/protocol/tool_names.hpp"

namespace ravo::protocol {

// The ids of a response and its items. They are random, so that no two items have the same id:
// clients refer to items by id.
class ResponseIds {
public:
    explicit ResponseIds(std::string random = core::new_uuid_digits())
        : random_(std::move(random)) {}

    std::string response() const { return "ravo-resp-" + random_; }
    // `kind` is "msg", "rs", "fc" or another kind that clients know.
    std::string item(std::string_view kind, std::uint64_t index) const;
    // Returns an id for a call to which the upstream gave none.
    std::string call(std::uint64_t number) const;

private:
    std::string random_;
};

// Whether the gateway made the item with this id.
bool is_own_item(std::string_view id);

json::object reasoning_item(std::string_view id, std::string_view text);
json::object message_item(std::string_view id, std::string_view text);
// Returns the part of a message that contains its text.
json::object text_part(std::string_view text);

// Both convert an upstream's call to a call of the client's own tool. tool_item_shell returns it
// without its arguments: a stream announces a call before they have arrived.
json::object tool_item(const StreamedToolCall& call, const ChatToolMeta& meta,
                       const ResponseIds& ids, std::uint64_t index);
json::object tool_item_shell(const StreamedToolCall& call, const ChatToolMeta& meta,
                             const ResponseIds& ids, std::uint64_t index);

// Marks a response as incomplete when its upstream has ended it for such a reason. With calls, it
// is complete: the client goes on with their results. But it can't go on when the limit cuts call
// after call.
void set_status(json::object& response, std::string_view finish_reason, std::size_t call_count,
                const ChatToolMeta& meta);

json::object responses_usage(const core::TokenUsage& usage);

// Returns the `error` of a failed response.
json::object responses_error(std::string_view message);

}  // namespace ravo::protocol
