// What a model writes to the assistant: an answer, or a command and what it may do.
#include "agent/cleaning.hpp"
#include "agent/confirmation.hpp"
#include "agent/model_action.hpp"
#include "agent/written_files.hpp"
#include "core/text.hpp"
#include "fuzz.hpp"

using namespace ravo;

void ravo::fuzz(std::string_view input) {
    const std::string reply = core::to_utf8(input);
    const auto action = agent::parse_model_action(agent::strip_thinking_blocks(reply));
    if (const auto* answer = std::get_if<agent::FinalReply>(&action))
        require(!answer->text.empty() && core::is_utf8(answer->text), "no answer at all", reply);
    if (const auto* run = std::get_if<agent::RunCommand>(&action))
        require(core::contains(reply, run->command), "a command that nobody wrote", reply);

    // Words in comments are enough for a catastrophe.
    if (!agent::command_needs_confirm(reply) && !agent::is_catastrophic(reply))
        require(agent::should_auto_run(agent::MeAuthMode::Ask, reply), "looking needs a go-ahead");
    agent::build_verify_command(reply, "/home/me");
}
