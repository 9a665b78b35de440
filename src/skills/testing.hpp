// A store in a temporary home folder. Repositories on this disk replace those on GitHub.
#pragma once

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "core/testing.hpp"
#include "platform/spawn.hpp"
#include "skills/paths.hpp"

namespace ravo::skills {

class StoreTest : public testing::Test {
protected:
    using Files = std::vector<std::pair<std::string, std::string>>;  // each with its path and text

    static std::string skill(std::string_view name) {
        return "---\nname: " + std::string(name) + "\ndescription: What it does.\n---\n";
    }

    // Adds these files to the repository that stands for "https://github.com/NAME".
    void publish(const std::string& name, const Files& files, const std::string& branch = "main") {
        const auto folder = github / name;
        if (!std::filesystem::exists(folder)) {
            std::filesystem::create_directories(folder);
            git(folder, {"init", "-q", "-b", branch});
        }
        for (const auto& [path, text] : files) core::write_text(folder / path, text);
        commit(folder);
    }
    void commit(const std::filesystem::path& folder) {
        git(folder, {"add", "-A"});
        git(folder, {"-c", "user.name=t", "-c", "user.email=t@example.com", "commit", "-qm", "."});
    }
    std::string git(const std::filesystem::path& folder, std::vector<std::string> arguments) {
        const auto finished =
            platform::run_hidden({"git", std::move(arguments), environment(), folder}).value();
        EXPECT_TRUE(finished.succeeded()) << finished.error_output;
        return finished.output;
    }

    // Runs this script before git. Afterwards the real git runs, unless the script ends itself.
    void wrap_git(const std::string& script) {
        core::write_text(home / "bin/git", "#!/bin/sh\n" + script + "\nexec /usr/bin/git \"$@\"\n");
        ::chmod((home / "bin/git").c_str(), 0755);
    }

    core::Environment environment() const {
        return {{"HOME", home.path()},
                {"PATH", (home / "bin").string() + ":/usr/bin:/bin"},
                {"GIT_CONFIG_NOSYSTEM", "1"},
                {"GIT_CONFIG_COUNT", "1"},
                {"GIT_CONFIG_KEY_0", "url.file://" + github.string() + "/.insteadOf"},
                {"GIT_CONFIG_VALUE_0", "https://github.com/"}};
    }

    core::TempDir home{core::memory_folder()};
    std::filesystem::path github = home / "github";
    core::FakeClock clock;
    Store store{home / "config", {home.path(), environment()}, clock};
};

}  // namespace ravo::skills
