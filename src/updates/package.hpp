// What becomes of a package that has been proved: unpacked, and put in the place of the running
// program once that has ended.
//
// Nothing of a package decides where anything is written but its own folder, and at every moment
// one whole program is there, the old or the new one.
#pragma once

#include <filesystem>
#include <string>

#include "core/environment.hpp"
#include "core/error.hpp"

namespace ravo::updates {

// A text that is one plain file name. `label` says what it names.
core::Result<std::string> sanitize_file_component(std::string_view text, std::string_view label);
// Where a package of that name may be written.
core::Result<std::filesystem::path> safe_package_path(const std::filesystem::path& staging,
                                                      std::string_view name);

// The first application folder ("*.app"), at most four folders down.
std::optional<std::filesystem::path> find_app_bundle(const std::filesystem::path& folder);

// The bundle that the program runs from, or else where programs belong; nothing where neither may
// be written.
std::optional<std::filesystem::path> install_target(const std::filesystem::path& running);

struct Installed {
    std::string message;
    bool will_exit = false;  // the new version waits for this one to end
};
// `running` is the program's own file.
core::Result<Installed> apply_package(const std::filesystem::path& package,
                                      const std::filesystem::path& running,
                                      const core::Environment& environment);

}  // namespace ravo::updates
