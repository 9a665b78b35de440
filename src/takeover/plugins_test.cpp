#include "takeover/plugins.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"

namespace fs = std::filesystem;
using namespace ravo::takeover;

TEST(Plugins, AreWhatTheAgentHasInstalledAndWhatTheUserPutThere) {
    const ravo::core::TempDir home{ravo::core::memory_folder()};
    const fs::path folder = home / "plugins";
    EXPECT_FALSE(plugins_in(folder));
    for (const auto* file :
         {"cache/house/tidy/1.0.0/x", "data/tidy-house/x", "marketplaces/house/x", "mine/x",
          ".hidden/x", "known_marketplaces.json"})
        ravo::core::write_text(folder / file, "");
    const auto found = [&](const std::string& list) {
        ravo::core::write_text(folder / "installed_plugins.json", list);
        std::vector<std::string> found;
        for (const auto& plugin : plugins_in(folder).value())
            found.push_back(plugin.name + " " + plugin.marketplace + " " + plugin.folder.string());
        return found;
    };
    const std::string mine = "mine  " + (folder / "mine").string();
    EXPECT_THAT(found("damaged"), testing::ElementsAre(mine));
    EXPECT_THAT(found(R"({"version":2,"plugins":{"tidy@house":[{"installPath":"/a"},{}],
                          "lost@house":[]}})"),
                testing::ElementsAre(mine, "tidy house /a"));
    EXPECT_THAT(found(R"({"version":1,"plugins":{"tidy@house":{"installPath":"/a"}}})"),
                testing::ElementsAre(mine, "tidy house /a"));
}
