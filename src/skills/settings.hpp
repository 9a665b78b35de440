// The store's two settings: the editor that opens skills, and a mirror through which GitHub is
// reached.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "core/record.hpp"
#include "skills/paths.hpp"

namespace ravo::skills {

struct StoreSettings {
    std::string editor_command;       // blank: the system's own choice
    std::string github_proxy_prefix;  // stands in front of whole addresses

    static constexpr std::string_view record_name = "StoreSettings";
    static constexpr auto fields = core::Fields{
        core::required("editor_command", &StoreSettings::editor_command),
        core::defaulted("github_proxy_prefix", &StoreSettings::github_proxy_prefix),
    };
};

// Settings that can't be understood count as none; they are set aside when they are replaced.
core::Result<StoreSettings> load_settings(const Store& store);
core::Result<void> save_settings(const Store& store, const StoreSettings& settings);

// Starts the editor and leaves it to the user.
core::Result<void> open_with_editor(const Store& store, std::string_view editor_command,
                                    const std::filesystem::path& path);

std::string apply_github_proxy(std::string_view prefix, std::string_view address);
// Tries a prefix that need not be saved. Answers what to tell the user.
core::Result<std::string> test_github_proxy(const Store& store, std::string_view prefix);

}  // namespace ravo::skills
