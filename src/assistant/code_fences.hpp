// Code blocks in what a model writes. The one that it wants to have run is marked as a shell's.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace ravo::assistant {

struct CodeBlock {
    std::size_t begin, end;  // with its fences
    std::string_view body;
};

// The first block that begins at `from` or behind it. Fences that a command writes into a file
// close nothing, and a command that isn't closed goes on to the end.
std::optional<CodeBlock> next_code_block(std::string_view text, std::size_t from = 0);
// What stands around the blocks.
std::string outside_code_blocks(std::string_view text);

struct FencedCommand {
    std::string prose;  // what stands around it
    std::string command;
};
// The first command that a text holds.
std::optional<FencedCommand> extract_fence(std::string_view text);
// A command begins and its end is missing.
bool has_unclosed_fence(std::string_view text);

}  // namespace ravo::assistant
