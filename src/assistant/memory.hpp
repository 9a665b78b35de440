// What the assistant knows about how its user wants it to be. It comes from the user's own words
// and outlives every chat.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "core/clock.hpp"
#include "core/record.hpp"

namespace ravo::assistant {

struct AssistantMemory {
    std::vector<std::string> notes;  // the oldest first
    bool gender_stance_saved = false;
    std::optional<std::string> preferred_name;
    std::int64_t updated_at = 0;  // seconds

    static AssistantMemory load(const std::filesystem::path& config_dir);

    void push_note(std::string_view text, const core::Clock& clock = core::Clock::system());
    // For the system prompt; empty when there is nothing to say.
    std::string prompt_block(bool zh) const;

    static constexpr std::string_view record_name = "AssistantMemory";
    static constexpr auto fields = core::Fields{
        core::defaulted("notes", &AssistantMemory::notes),
        core::defaulted("gender_stance_saved", &AssistantMemory::gender_stance_saved),
        core::defaulted("preferred_name", &AssistantMemory::preferred_name),
        core::defaulted("updated_at", &AssistantMemory::updated_at),
    };
};

// Keeps what a message wishes for all time. A question about the assistant's gender is answered at
// once. For callers that hold the session's lock.
std::optional<std::string> remember_user_words(const std::filesystem::path& config_dir,
                                               std::string_view text, bool zh,
                                               const core::Clock& clock = core::Clock::system());

// Answers the notes that are left.
core::Result<std::vector<std::string>> forget_note(
    const std::filesystem::path& config_dir, std::string_view note,
    const core::Clock& clock = core::Clock::system());

}  // namespace ravo::assistant
