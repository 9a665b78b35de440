// The two settings of the store: the editor that opens skills, and the mirror through which GitHub
// is reached.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "core/record.hpp"
#include "skills/paths.hpp"

namespace ravo::skills {

struct StoreSettings {
    std::string editor_command;       // blank: the system's usual program
    std::string github_proxy_prefix;  // put in front of whole addresses

    static constexpr std::string_view record_name = "StoreSettings";
    static constexpr auto fields = core::Fields{
        core::required("editor_command", &StoreSettings::editor_command),
        core::defaulted("github_proxy_prefix", &StoreSettings::github_proxy_prefix),
    };
};

// Invalid settings count as empty. Saving new ones keeps the invalid file beside them.
core::Result<StoreSettings> load_settings(const Store& store);
core::Result<void> save_settings(const Store& store, const StoreSettings& settings);

// Starts the editor and doesn't wait for its end.
core::Result<void> open_with_editor(const Store& store, std::string_view editor_command,
                                    const std::filesystem::path& path);

std::string apply_github_proxy(std::string_view prefix, std::string_view address);
// Tries a prefix without saving it. Returns a text for the user.
core::Result<std::string> test_github_proxy(const Store& store, std::string_view prefix);

}  // namespace ravo::skills
