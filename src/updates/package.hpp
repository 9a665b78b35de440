// Unpacks a package that has been checked, and replaces the running program when it has ended.
//
// A package can only write into its own folder. At every moment there is one whole program, the old
// one or the new one.
#pragma once

#include <filesystem>
#include <string>

#include "core/environment.hpp"
#include "core/error.hpp"

namespace ravo::updates {

// Returns the text if it is a plain file name. The error message calls it `label`.
core::Result<std::string> sanitize_file_component(std::string_view text, std::string_view label);
// Returns the path for a package with this name, inside `staging`.
core::Result<std::filesystem::path> safe_package_path(const std::filesystem::path& staging,
                                                      std::string_view name);

struct Installed {
    std::string message;
    bool will_exit = false;  // the new version starts when this program has ended
};
// `running` is the path of the running program.
core::Result<Installed> apply_package(const std::filesystem::path& package,
                                      const std::filesystem::path& running,
                                      const core::Environment& environment);

}  // namespace ravo::updates
