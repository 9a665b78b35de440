// The assistant's memory: how the user wants it to behave. It comes from the user's own words and
// outlives every chat.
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
    std::int64_t updated_at = 0;  // Unix time in seconds

    static AssistantMemory load(const std::filesystem::path& config_dir);

    void push_note(std::string_view text, const core::Clock& clock = core::Clock::system());
    // Returns the memory as a part of the system prompt, or an empty text when there is nothing to
    // say.
    std::string prompt_block(bool zh) const;

    static constexpr std::string_view record_name = "AssistantMemory";
    static constexpr auto fields = core::Fields{
        core::defaulted("notes", &AssistantMemory::notes),
        core::defaulted("gender_stance_saved", &AssistantMemory::gender_stance_saved),
        core::defaulted("preferred_name", &AssistantMemory::preferred_name),
        core::defaulted("updated_at", &AssistantMemory::updated_at),
    };
};

// Saves the lasting wishes in a message. When the message asks about the assistant's gender,
// returns the reply to it. Callers must hold the session's lock.
std::optional<std::string> remember_user_words(const std::filesystem::path& config_dir,
                                               std::string_view text, bool zh,
                                               const core::Clock& clock = core::Clock::system());

// Removes a note and returns the notes that are left.
core::Result<std::vector<std::string>> forget_note(
    const std::filesystem::path& config_dir, std::string_view note,
    const core::Clock& clock = core::Clock::system());

}  // namespace ravo::assistant
