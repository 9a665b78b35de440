// The quick chat sends a message straight to one provider, without tools or memory. The page keeps
// the conversation and sends it with each message. These functions only save a copy to disk.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "core/clock.hpp"
#include "core/record.hpp"
#include "net/task.hpp"
#include "settings/config_store.hpp"

namespace ravo::assistant {

struct ChatTurn {
    std::string id;
    std::string role;
    std::string content;
    std::int64_t created_at = 0;
    std::optional<std::uint64_t> latency_ms;
    std::optional<std::uint64_t> input_tokens;
    std::optional<std::uint64_t> output_tokens;
    std::optional<double> tokens_per_sec;
    bool tokens_estimated = false;
    std::optional<std::string> provider_id;
    std::optional<std::string> provider_name;
    std::optional<std::string> model_name;

    static constexpr std::string_view record_name = "ChatTurn";
    static constexpr auto fields = core::Fields{
        core::required("id", &ChatTurn::id),
        core::required("role", &ChatTurn::role),
        core::required("content", &ChatTurn::content),
        core::required("created_at", &ChatTurn::created_at),
        core::defaulted("latency_ms", &ChatTurn::latency_ms).left_out_when_unset(),
        core::defaulted("input_tokens", &ChatTurn::input_tokens).left_out_when_unset(),
        core::defaulted("output_tokens", &ChatTurn::output_tokens).left_out_when_unset(),
        core::defaulted("tokens_per_sec", &ChatTurn::tokens_per_sec).left_out_when_unset(),
        core::defaulted("tokens_estimated", &ChatTurn::tokens_estimated),
        core::defaulted("provider_id", &ChatTurn::provider_id).left_out_when_unset(),
        core::defaulted("provider_name", &ChatTurn::provider_name).left_out_when_unset(),
        core::defaulted("model_name", &ChatTurn::model_name).left_out_when_unset(),
    };
};

struct ChatHistory {
    std::string provider_id;
    std::vector<ChatTurn> messages;

    static constexpr std::string_view record_name = "ChatHistory";
    static constexpr auto fields = core::Fields{
        core::defaulted("provider_id", &ChatHistory::provider_id),
        core::defaulted("messages", &ChatHistory::messages),
    };
};

ChatHistory load_history(const std::filesystem::path& config_dir);
core::Result<void> save_history(const std::filesystem::path& config_dir,
                                const ChatHistory& history);
core::Result<void> clear_history(const std::filesystem::path& config_dir);

struct HistoryMsg {
    std::string role;
    std::string content;

    static constexpr std::string_view record_name = "HistoryMsg";
    static constexpr auto fields = core::Fields{
        core::required("role", &HistoryMsg::role),
        core::required("content", &HistoryMsg::content),
    };
};

struct QuickChat {
    std::string message;
    std::optional<std::string> provider_id;  // blank: the active provider
    std::vector<HistoryMsg> history;
};

struct ChatReply {
    std::string content;
    std::uint64_t latency_ms = 0;  // until the answer was complete
    std::uint64_t input_tokens = 0;
    std::uint64_t output_tokens = 0;
    double tokens_per_sec = 0;
    bool tokens_estimated = false;
    std::string provider_id;
    std::string provider_name;
    std::string model_name;

    static constexpr std::string_view record_name = "ChatReply";
    static constexpr auto fields = core::Fields{
        core::required("content", &ChatReply::content),
        core::required("latency_ms", &ChatReply::latency_ms),
        core::required("input_tokens", &ChatReply::input_tokens),
        core::required("output_tokens", &ChatReply::output_tokens),
        core::required("tokens_per_sec", &ChatReply::tokens_per_sec),
        core::required("tokens_estimated", &ChatReply::tokens_estimated),
        core::required("provider_id", &ChatReply::provider_id),
        core::required("provider_name", &ChatReply::provider_name),
        core::required("model_name", &ChatReply::model_name),
    };
};

net::Task<core::Result<ChatReply>> quick_gateway_chat(
    std::shared_ptr<settings::ConfigStore> config_store, QuickChat chat,
    const core::Clock& clock = core::Clock::system());

// Ends every quick chat that waits for its answer now.
void stop_quick_chats();

}  // namespace ravo::assistant
