// The first message of every model call. It tells the model who the assistant is, where it works
// and what it may do.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace ravo::assistant {

struct PromptFacts {
    std::filesystem::path work_dir;
    std::filesystem::path projects_root;
    std::filesystem::path config_dir;
    std::string place;   // from place_line()
    std::string memory;  // from AssistantMemory::prompt_block()
    std::string brief;   // what is known about this machine
    std::string mark;    // of commands that are to run now
};

std::string system_prompt_with_brief_and_memory(bool zh, const PromptFacts& facts);

}  // namespace ravo::assistant
