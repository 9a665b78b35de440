// Command markup: a model without tools writes commands as text. They must become calls that a
// client can run.
#include "core/text.hpp"
#include "fuzz.hpp"
#include "gateway/protocol/command_mode.hpp"
#include "gateway/protocol/testing.hpp"

using namespace ravo;

void ravo::fuzz(std::string_view input) {
    static const auto tools = protocol::declare_tools(
        {R"({"type":"function","name":"exec","parameters":{"properties":{"cmd":{"type":"array"}}}})",
         R"({"type":"namespace","name":"n","tools":[{"type":"function","name":"f"}]})"});
    const std::string answer = core::to_utf8(input);
    const auto output = protocol::materialize_command_mode_output(answer, "id", tools);
    require(core::is_utf8(output.text), "text that is no UTF-8", output.text);
    for (const auto& call : output.calls) {
        require(!call.name.empty() && !call.id.empty(), "a call without a name", answer);
        require(core::is_utf8(call.name + call.arguments), "a call that is no UTF-8", answer);
    }
    protocol::tools_unsupported_hint(input);
}
