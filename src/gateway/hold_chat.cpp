#include "gateway/hold_chat.hpp"

#include "core/json.hpp"
#include "core/text.hpp"
#include "gateway/bodies.hpp"
#include "gateway/protocol/tool_calls.hpp"

namespace ravo::gateway {
namespace {

// Whether an event stream has come to its end.
bool says_done(const std::vector<std::string>& pieces) {
    constexpr std::string_view kDone = "[DONE]";
    std::string end;
    for (auto piece = pieces.rbegin(); piece != pieces.rend() && end.size() < 20; ++piece)
        end.insert(0, *piece);
    return core::trim(end).ends_with(kDone);
}

}  // namespace

net::Task<core::Result<HeldChat>> hold_chat_sse(net::BodyPtr answer) {
    std::vector<std::string> pieces;
    protocol::ToolCallWatch watch;
    HeldChat held;
    while (!held.called_tool) {
        auto piece = co_await answer->next();
        // A connection that is closed rudely after the last word has lost nothing.
        if (!piece && !says_done(pieces)) co_return piece.error();
        if (!piece || piece->empty()) {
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
