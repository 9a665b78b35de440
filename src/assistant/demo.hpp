// Two small games that come with the program. A user who asks for such a game gets it from here
// when the model can't write so much text at once.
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
// Writes the page to a new file in the folder and opens it. Existing files stay.
core::Result<WrittenDemo> write_and_open_demo(const std::filesystem::path& directory,
                                              const Demo& demo, bool zh, ProgressSink& progress,
                                              const core::Environment& environment);

}  // namespace ravo::assistant
