// Two small games that come with the program, for users who ask for one when their model can't
// write that much at once.
#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

#include "assistant/progress.hpp"
#include "core/environment.hpp"

namespace ravo::assistant {

struct Demo {
    std::string_view file_name;
    std::string_view page;
};

std::optional<Demo> detect_mini_demo(std::string_view ask);

struct WrittenDemo {
    std::string reply;
    MeStep step;
};
// Writes the page beside what is there and opens it.
core::Result<WrittenDemo> write_and_open_demo(const std::filesystem::path& directory,
                                              const Demo& demo, bool zh, ProgressSink& progress,
                                              const core::Environment& environment);

}  // namespace ravo::assistant
