#include "gateway/upstream/hold_chat.hpp"

#include <algorithm>

#include "core/json.hpp"
#include "gateway/protocol/chat_json.hpp"
#include "gateway/protocol/sse_lines.hpp"
#include "gateway/request/bodies.hpp"

namespace ravo::gateway {
namespace {

class Watched : public net::Body {
public:
    Watched(net::BodyPtr answer, std::function<void()> only_talked)
        : answer_(std::move(answer)), only_talked_(std::move(only_talked)) {}

    net::Task<core::Result<std::string>> next() override {
        auto piece = co_await answer_->next();
        if (!piece || !only_talked_) co_return piece;
        const bool called_tool = piece->empty() ? watch_.finish() : watch_.push(*piece);
        if (piece->empty() && !called_tool) only_talked_();
        if (piece->empty() || called_tool) only_talked_ = nullptr;
        co_return piece;
    }

private:
    net::BodyPtr answer_;
    protocol::ToolCallWatch watch_;
    std::function<void()> only_talked_;
};

}  // namespace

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

net::BodyPtr watch_for_tools(net::BodyPtr answer, std::function<void()> only_talked) {
    return std::make_unique<Watched>(std::move(answer), std::move(only_talked));
}

}  // namespace ravo::gateway
