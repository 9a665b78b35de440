#include "free/tools_probe.hpp"

#include "core/text.hpp"
#include "free/ask.hpp"
#include "gateway/protocol/chat_json.hpp"

namespace ravo::free_models {

using namespace std::chrono_literals;

net::Task<ToolsVerdict> probe_tools_capability(settings::ProviderConfig provider) {
    json::object question = core::parse_json(R"({
            "messages": [{
                "role": "user",
                "content": "Call the tool named ping_probe with argument note=\"ok\". Do not answer in plain text."
            }],
            "tools": [{
                "type": "function",
                "function": {
                    "name": "ping_probe",
                    "description": "Connectivity probe tool; call it once.",
                    "parameters": {
                        "type": "object",
                        "properties": {"note": {"type": "string"}},
                        "required": ["note"]
                    }
                }
            }],
            "tool_choice": "auto",
            "max_tokens": 64,
            "stream": false
        })")
                                ->as_object();
    const auto reply = co_await ask(std::move(provider), settings::ProviderProtocol::OpenAi,
                                    std::move(question), 25s, core::Clock::system());
    co_return reply ? tools_verdict(reply->status, reply->text) : ToolsVerdict::Inconclusive;
}

ToolsVerdict tools_verdict(int status, std::string_view body) {
    if (status >= 200 && status <= 299) {
        const auto answer = core::parse_json(body);
        if (!answer) return ToolsVerdict::Inconclusive;
        const auto* choice = protocol::first_choice(*answer);
        const auto* calls = core::as_array(core::find(choice, "message", "tool_calls"));
        if (calls && !calls->empty()) return ToolsVerdict::Supported;
        // The model may have used all its tokens for thinking.
        const bool was_cut_off = protocol::finish_reason(choice) == "length";
        return was_cut_off ? ToolsVerdict::Inconclusive : ToolsVerdict::Unsupported;
    }
    const bool about_tools = core::contains_any(core::ascii_lower(body),
                                                {"tool", "function", "not support", "unsupported"});
    return status == 400 || about_tools ? ToolsVerdict::Unsupported : ToolsVerdict::Inconclusive;
}

}  // namespace ravo::free_models
