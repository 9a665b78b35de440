// Converts answers of upstreams that only speak Anthropic Messages to Chat Completions.
//
// A whole answer is converted at once, and an event stream while it arrives:
//
//     ChatStream stream(clock);
//     while (piece = next piece of the upstream) send(stream.feed(piece));
//     send(stream.finish());
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "core/clock.hpp"
#include "core/json.hpp"
#include "gateway/protocol/sse_lines.hpp"

namespace ravo::protocol {

// Fails when the upstream sent no message.
core::Result<std::string> messages_json_to_chat_body(std::string_view answer,
                                                     const core::Clock& clock);

class ChatStream {
public:
    explicit ChatStream(const core::Clock& clock);

    // Returns the chunks that these bytes complete, ready to send. Often there are none.
    std::string feed(std::string_view bytes);
    // Returns the last chunks. Fails when the upstream ended too early.
    core::Result<std::string> finish();

private:
    struct Call {
        std::uint64_t index = 0;     // counts only the calls, not all blocks
        bool has_arguments = false;  // the client has got some of them
    };

    void read(const json::value& event);
    void begin_block(const json::value& event);
    void read_delta(const json::value* delta, std::uint64_t block);
    void tell(json::object delta, json::value finish_reason = {});
    void tell_call(const Call& call, json::object more);
    void tell_arguments(std::uint64_t block, std::string_view text);
    void end();

    SseLineParser lines_;
    json::object chunk_;                   // the members that all chunks share
    json::object usage_;                   // the upstream's counts, with its names
    std::map<std::uint64_t, Call> calls_;  // by the number of the upstream's block
    std::string chunks_;                   // not returned yet
    bool has_finish_reason_ = false;
    bool ended_ = false;
};

}  // namespace ravo::protocol
