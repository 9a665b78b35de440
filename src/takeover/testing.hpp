// For tests that read start-up files of shells, or lists of models.
#pragma once

#include <filesystem>
#include <regex>
#include <string>

#include "core/testing.hpp"
#include "core/text.hpp"
#include "takeover/shell_exports.hpp"
#include "takeover/situation.hpp"

namespace ravo::takeover {

// Returns the text of a start-up file as short commands: without marks and conditions, and with the
// values that terminals read from other files.
inline std::string without_marks(const std::string& text) {
    const std::string lines = std::regex_replace(text, std::regex(" # ravo [0-9a-f]{8}\n"), "\n");
    std::string result;
    for (const auto line : core::split(lines, '\n')) {
        const auto file = read_file_line(line, ShellSyntax::Posix);
        const auto cleared = read_clear_line(line, ShellSyntax::Posix);
        result += result.empty() ? "" : "\n";
        if (file)
            result += "export " + file->filename().string() + "='" +
                      std::string(core::trim_end(core::read_text(*file), '\n')) + "'";
        else
            result += cleared.empty() ? std::string(line) : "unset " + core::join(cleared, " ");
    }
    return result;
}

// The last lines of a takeover in a start-up file. New terminals reach the gateway without a proxy,
// and find the command "ravo-cli".
inline std::string last_lines(const std::filesystem::path& config_dir) {
    const std::string owned = config_dir.parent_path().string();  // in "/tmp"
    return complete_no_proxy_line("127.0.0.1", ShellSyntax::Posix) + "\n" +
           complete_path_line((config_dir / "bin").string(), owned, ShellSyntax::Posix) + "\n";
}

// Lets the gateway offer these models.
inline void offer(Situation& situation, const std::vector<std::string>& models) {
    situation.config.providers.clear();
    for (const auto& model : models) {
        settings::ProviderConfig provider;
        provider.model_alias = provider.id = provider.model_name = model;
        situation.config.providers.push_back(provider);
    }
}

}  // namespace ravo::takeover
