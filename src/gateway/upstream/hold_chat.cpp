#include "gateway/upstream/hold_chat.hpp"

#include "core/json.hpp"
#include "gateway/protocol/chat_json.hpp"
#include "gateway/protocol/sse_lines.hpp"
#include "gateway/request/bodies.hpp"

namespace ravo::gateway {

net::Task<core::Result<HeldChat>> hold_chat_sse(net::BodyPtr answer) {
    std::vector<std::string> pieces;
    protocol::ToolCallWatch watch;
    HeldChat held;
    while (!held.called_tool) {
        auto piece = co_await answer->next();
        if (!piece) co_return piece.error();
        if (piece->empty()) {
            held.called_tool = watch.finish();
            answer = nullptr;
            break;
        }
        held.called_tool = watch.push(*piece);
        pieces.push_back(std::move(*piece));
    }
    held.answer = replay(std::move(pieces), std::move(answer));
    co_return held;
}

net::Task<core::Result<HeldChat>> hold_chat_json(net::BodyPtr answer) {
    auto text = co_await net::read_all(*answer);
    if (!text) co_return text.error();
    HeldChat held;
    const auto json = core::parse_json(*text);
    held.called_tool = !json || !protocol::assistant_text_omits_tools(*json);
    held.answer = net::text_body(std::move(*text));
    co_return held;
}

}  // namespace ravo::gateway
