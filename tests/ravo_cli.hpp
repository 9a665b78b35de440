// Runs the real ravo-cli in a temporary home folder.
#pragma once

#include "core/testing.hpp"
#include "platform/spawn.hpp"

namespace ravo {

class RavoCli {
public:
    platform::Finished run(std::vector<std::string> arguments) const {
        return platform::run_hidden({RAVO_CLI, std::move(arguments), environment},
                                    std::chrono::seconds(60))
            .value();
    }

    core::TempDir home;
    std::filesystem::path config_dir = home / "config";
    std::filesystem::path config_file = config_dir / "config.toml";
    // Contains none of this machine's own variables. Tests may add some.
    core::Environment environment = {{"HOME", home.path()},
                                     {"PATH", "/usr/bin:/bin"},
                                     {"RAVO_CONFIG_DIR", config_dir},
                                     {"RAVO_LOG_LEVEL", "warning"}};
};

}  // namespace ravo
