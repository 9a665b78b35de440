// Code blocks in what a model writes. The one that it wants to have run is marked as a shell's.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace ravo::assistant {

struct CodeBlock {
    std::size_t begin, end;  // with its fences
    std::string_view body;
    bool is_command = false;  // its language is a shell's
    bool is_closed = true;
};

// The first block that begins at `from` or behind it. Fences that a command writes into a file
// close nothing, and a command that isn't closed goes on to the end.
std::optional<CodeBlock> next_code_block(std::string_view text, std::size_t from = 0);
std::vector<CodeBlock> code_blocks(std::string_view text);
// What stands around the blocks.
std::string outside_code_blocks(std::string_view text);

}  // namespace ravo::assistant
