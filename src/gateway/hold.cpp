#include "gateway/hold.hpp"

#include "core/json.hpp"
#include "core/text.hpp"
#include "gateway/protocol/tool_calls.hpp"
#include "gateway/protocol/usage_meter.hpp"

namespace ravo::gateway {
namespace {

class Replay : public net::Body {
public:
    explicit Replay(ChatHold hold) : hold_(std::move(hold)) {}

    net::Task<core::Result<std::string>> next() override {
        if (next_ < hold_.pieces.size()) co_return std::move(hold_.pieces[next_++]);
        if (!hold_.rest) co_return std::string();
        auto piece = co_await hold_.rest->next();
        co_return piece;
    }

private:
    ChatHold hold_;
    std::size_t next_ = 0;
};

class UsageTap : public net::Body {
public:
    UsageTap(net::BodyPtr body, std::string_view content_type, std::string request_id,
             std::function<void(const core::TokenUsage&)> count)
        : body_(std::move(body)),
          meter_(content_type, std::move(request_id)),
          count_(std::move(count)) {}

    net::Task<core::Result<std::string>> next() override {
        auto piece = co_await body_->next();
        if (piece)
            if (const auto added = piece->empty() ? meter_.finish() : meter_.push(*piece))
                count_(*added);
        co_return piece;
    }

private:
    net::BodyPtr body_;
    protocol::UsageMeter meter_;
    std::function<void(const core::TokenUsage&)> count_;
};

// Whether an event stream has come to its end.
bool says_done(const std::vector<std::string>& pieces) {
    constexpr std::string_view kDone = "[DONE]";
    std::string end;
    for (auto piece = pieces.rbegin(); piece != pieces.rend() && end.size() < 20; ++piece)
        end.insert(0, *piece);
    return core::trim(end).ends_with(kDone);
}

class Converted : public net::Body {
public:
    Converted(net::BodyPtr body, Converter converter)
        : body_(std::move(body)), converter_(std::move(converter)) {}

    net::Task<core::Result<std::string>> next() override {
        while (!ended_) {
            auto piece = co_await body_->next();
            if (piece && !piece->empty()) {
                std::string converted = converter_.feed(*piece);
                if (!converted.empty()) co_return converted;
                continue;
            }
            ended_ = true;
            if (piece) co_return converter_.finish(nullptr);
            const core::Error broken = piece.error();
            co_return converter_.finish(&broken);
        }
        co_return std::string();
    }

private:
    net::BodyPtr body_;
    Converter converter_;
    bool ended_ = false;
};

}  // namespace

net::Task<core::Result<ChatHold>> hold_chat_sse(net::BodyPtr answer) {
    ChatHold hold;
    protocol::ToolCallWatch watch;
    for (;;) {
        auto piece = co_await answer->next();
        // A connection that is closed rudely after the last word has lost nothing.
        if (!piece && !says_done(hold.pieces)) co_return piece.error();
        if (!piece || piece->empty()) co_return hold;
        hold.called_tool = watch.push(*piece);
        hold.pieces.push_back(std::move(*piece));
        if (hold.called_tool) break;
    }
    hold.rest = std::move(answer);
    co_return hold;
}

net::Task<core::Result<ChatHold>> hold_chat_json(net::BodyPtr answer) {
    auto text = co_await net::read_all(*answer);
    if (!text) co_return text.error();
    ChatHold hold;
    const auto json = core::parse_json(*text);
    hold.called_tool = !json || !protocol::assistant_text_omits_tools(*json);
    hold.pieces.push_back(std::move(*text));
    co_return hold;
}

net::BodyPtr replay_upstream(ChatHold hold) {
    return std::make_unique<Replay>(std::move(hold));
}

net::BodyPtr tap_usage(net::BodyPtr body, std::string_view content_type, std::string request_id,
                       std::function<void(const core::TokenUsage&)> count) {
    return std::make_unique<UsageTap>(std::move(body), content_type, std::move(request_id),
                                      std::move(count));
}

net::BodyPtr convert(net::BodyPtr body, Converter converter) {
    return std::make_unique<Converted>(std::move(body), std::move(converter));
}

}  // namespace ravo::gateway
