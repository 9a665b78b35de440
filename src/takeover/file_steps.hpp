// Changes to several files of another program that can be cut off after any of them.
//
// An operation first works out all of its steps, then carries them out. Whatever is left when the
// program dies in between, its plans are made so that the next operation finds its way from there.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "core/files.hpp"

namespace ravo::takeover {

struct FileStep {
    std::filesystem::path path;
    std::optional<std::string> before;  // unset: no file
    std::optional<std::string> after;
    core::Access access = core::Access::OwnerOnly;
};

// The text of a regular file; unset when there is none.
core::Result<std::optional<std::string>> read_if_there(const std::filesystem::path& path);

enum class Outcome {
    Done,
    Overtaken  // somebody else changed a file since the plan was made: make a new one
};
core::Result<Outcome> carry_out(const std::vector<FileStep>& steps);

}  // namespace ravo::takeover
