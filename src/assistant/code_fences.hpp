// Finds the code blocks in a model's text. A block is a command when its language is a shell, such
// as "bash".
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace ravo::assistant {

struct CodeBlock {
    std::size_t begin, end;   // including the fences
    std::string body;         // without the signs that put the block into a list or a quotation
    bool is_command = false;  // the language is a shell, such as "bash"
    bool is_closed = true;
};

// Returns the first block that begins at `from` or later. A command may write fences into a file,
// and a longer fence may hold shorter ones: these don't close the block. A command that isn't
// closed goes on to the end of the text.
std::optional<CodeBlock> next_code_block(std::string_view text, std::size_t from = 0);
std::vector<CodeBlock> code_blocks(std::string_view text);
// Returns the text without its code blocks.
std::string outside_code_blocks(std::string_view text);

// Whether the place is inside inline code, between two backquotes.
bool is_inline_code(std::string_view text, std::size_t place);

}  // namespace ravo::assistant
