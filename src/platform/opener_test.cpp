#include "platform/opener.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

using namespace ravo;

TEST(Opener, TellsWhetherAnythingOpened) {
    const core::TempDir folder;
    const auto opener = folder / platform::system_opener();
    const core::Environment environment = {{"PATH", folder.path().string() + ":/usr/bin:/bin"}};
    const auto open = [&](const char* script) {
        core::write_text(opener, std::string("#!/bin/sh\n") + script);
        std::filesystem::permissions(opener, std::filesystem::perms::owner_all);
        return platform::open_path(folder / "./page.html", environment);
    };
    EXPECT_TRUE(open("echo \"$1\" > \"$0.opened\""));
    EXPECT_EQ(core::read_text(opener.string() + ".opened"),
              (folder / "./page.html").string() + "\n");
    EXPECT_EQ(open("exit 3").error().message,
              "open 失败：" + (folder / "./page.html").string() + "（status exit status: 3）");
    EXPECT_TRUE(platform::open_path("/", {{"PATH", "/nowhere"}})
                    .error()
                    .is(std::errc::no_such_file_or_directory));
}
