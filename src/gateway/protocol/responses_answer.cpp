#include "gateway/protocol/responses_answer.hpp"

#include <algorithm>

#include "core/log.hpp"
#include "core/text.hpp"
#include "gateway/protocol/chat_json.hpp"
#include "gateway/protocol/command_mode.hpp"

namespace ravo::protocol {
namespace {

using core::as_text;
using core::find;
namespace log = core::log;

json::object response(std::string_view model, const core::Clock& clock) {
    return {{"created_at", core::unix_seconds(clock.utc())},
            {"error", nullptr},
            {"id", "ravo-resp-error"},
            {"incomplete_details", nullptr},
            {"model", model},
            {"object", "response"},
            {"output", json::array()},
            {"output_text", ""},
            {"parallel_tool_calls", false},
            {"status", "failed"},
            {"store", false},
            {"tool_choice", "auto"},
            {"usage", responses_usage({})}};
}

std::string responses_upstream_failure(std::string_view model, std::string_view message,
                                       const core::Clock& clock) {
    json::object failed = response(model, clock);
    failed["error"] = responses_error(message);
    return core::write_sorted(failed);
}

std::string error_message(const json::value& answer) {
    const auto* error = find(&answer, "error");
    const auto message = as_text(find(error, "message"));
    return std::string(message ? *message : as_text(error).value_or("上游返回错误响应"));
}

core::TokenUsage reported_usage(const json::value& answer) {
    auto reported = core::extract_usage_from_json(answer).value_or(core::TokenUsage{});
    // Some upstreams report their counts twice, under the names of both protocols. The names of
    // Responses win, unless the count there is 0.
    const auto prefer = [&](std::string_view name, std::uint64_t& count) {
        const auto other = core::as_count(find(&answer, "usage", name)).value_or(0);
        if (other > 0) count = other;
    };
    prefer("input_tokens", reported.input);
    prefer("output_tokens", reported.output);
    reported.cached = std::min(reported.cached, reported.input);
    return reported;
}

// Returns the calls of a message. Each one gets an id, because the client needs it for the result.
std::vector<StreamedToolCall> calls_of(const json::value* message, const ResponseIds& ids) {
    std::vector<StreamedToolCall> calls;
    const auto* list = core::as_array(find(message, "tool_calls"));
    for (std::size_t i = 0; list && i < list->size(); ++i) {
        StreamedToolCall& call = calls.emplace_back();
        call.add((*list)[i]);
        if (call.id.empty()) call.id = ids.call(i);
        if (call.name.empty()) call.name = "function";
    }
    return calls;
}

}  // namespace

std::string chat_json_to_responses_body(std::string_view answer, std::string_view model,
                                        const ChatToolMeta& meta, const core::Clock& clock,
                                        const ResponseIds& ids) {
    if (core::trim(answer).empty()) {
        log::warning("上游返回空响应体，降级为 Responses failed 而非伪装成功");
        return responses_upstream_failure(model, "上游返回空响应体", clock);
    }
    const auto chat = core::parse_json(answer);
    if (!chat) {
        const std::string& error = chat.error().message;
        log::warning("上游返回非法 JSON，降级为 Responses failed 而非伪装成功", {{"error", error}});
        return responses_upstream_failure(model, "上游返回非法 JSON：" + error, clock);
    }
    if (is_openai_compat_error_body(*chat)) {
        const std::string message = error_message(*chat);
        log::warning("上游 Chat 错误体转为 Responses failed，避免客户端按成功解析",
                     {{"message", message}});
        return responses_upstream_failure(model, message, clock);
    }
    const auto* choice = first_choice(*chat);
    if (!choice) {
        log::warning("上游返回空 choices，降级为 Responses failed 而非伪装 completed");
        return responses_upstream_failure(model, "上游返回空 choices / 无有效内容", clock);
    }

    const auto* message = find(choice, "message");
    std::string text = said_text(message);
    auto calls = calls_of(message, ids);
    if (meta.command_mode && !text.empty()) {
        auto written = materialize_command_mode_output(text, ids.response(), meta);
        text = std::move(written.text);
        if (calls.empty()) calls = std::move(written.calls);
    }
    json::array output;
    if (const auto reasoning = reasoning_text(message); !reasoning.empty()) {
        output.push_back(reasoning_item(ids.item("rs", 0), reasoning));
        if (text.empty() && calls.empty()) {
            log::warning(
                "codex non-stream: only reasoning_content present; also emitting as output_text "
                "fallback",
                {{"reasoning_len", reasoning.size()}});
            text = reasoning;
        }
    }
    if (!text.empty() || (calls.empty() && output.empty()))
        output.push_back(message_item(ids.item("msg", output.size()), text));
    for (const auto& call : calls) output.push_back(tool_item(call, meta, ids, output.size()));

    json::object completed = response(model, clock);
    completed["id"] = as_text(find(&*chat, "id")).value_or(ids.response());
    completed["output"] = std::move(output);
    completed["output_text"] = text;
    completed["status"] = "completed";
    set_status(completed, finish_reason(choice).value_or(""), calls.size(), meta);
    completed["usage"] = responses_usage(reported_usage(*chat));
    return core::write_sorted(completed);
}

bool is_openai_compat_error_body(const json::value& answer) {
    if (find(&answer, "error") && upstream_error(answer)) return true;
    return find(&answer, "code") && !find(&answer, "choices") && !find(&answer, "output");
}

}  // namespace ravo::protocol
