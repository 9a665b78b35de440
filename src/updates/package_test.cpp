#include "updates/package.hpp"

#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include "net/testing.hpp"
#include "updates/testing.hpp"

namespace fs = std::filesystem;
using namespace ravo;
using namespace ravo::updates;
using core::read_text, core::write_text;

TEST(Package, NamesAreOnePlainFile) {
    const core::TempDir staging;
    for (const char* name : {"ravo-1.2.5+mac_arm64.zip", " update.bin "})
        EXPECT_TRUE(safe_package_path(staging.path(), name)) << name;
    for (const std::string name :
         {"../x.zip", "a/b.zip", ".hidden.zip", "pkg.zip.", "a b", "", "a..b"})
        EXPECT_THAT(safe_package_path(staging.path(), name).error().message,
                    testing::StartsWith("更新包文件名不合法，已拒绝：\""))
            << name;
    EXPECT_FALSE(sanitize_file_component(std::string(129, 'a'), "版本号"));
    fs::create_symlink("/etc/passwd", staging / "link.zip");
    EXPECT_EQ(safe_package_path(staging.path(), "link.zip").error().message,
              "更新包目标是符号链接，已拒绝");
}

struct PackageTest : testing::Test {
    fs::path package(const std::map<std::string, std::string>& files) {
        write_text(folder / "update/package.zip", zip(files));
        return folder / "update/package.zip";
    }
    // Calls apply_package in a child process that ends at once, because the update waits for its
    // end.
    std::string apply(const fs::path& package, const fs::path& running) {
        const pid_t child = ::fork();
        if (child == 0) {
            const auto installed =
                apply_package(package, running, core::Environment::from_process());
            write_text(folder / "answer",
                       installed ? installed->message : installed.error().message);
            ::_exit(0);
        }
        ::waitpid(child, nullptr, 0);
        return read_text(folder / "answer");
    }

    const core::TempDir folder;
    const std::string started = "#!/bin/sh\necho \"$0\" > \"$(dirname \"$0\")/../../started\"\n";
};

TEST_F(PackageTest, TheNewVersionTakesThePlaceOfTheOldAndStarts) {
    const fs::path bundle = folder / "my 'old' $HOME \"RAVO\".app";
    write_text(bundle / "bin/ravo", "old");
    write_text(bundle / "dropped by the new one", "old");
    const auto answer =
        apply(package({{"a/b/RAVO.app/bin/ravo", started}, {"a/b/RAVO.app/bin/ravo-cli", "new"}}),
              bundle / "bin/ravo");
    EXPECT_EQ(answer,
              "已准备安装到 " + bundle.string() + "。应用即将退出，完成后会自动打开新版本。");
    const std::string line = (bundle / "bin/ravo").string() + "\n";
    ASSERT_TRUE(net::eventually([&] { return read_text(folder / "started") == line; }))
        << read_text(folder / "started");
    EXPECT_EQ(read_text(bundle / "bin/ravo-cli"), "new");
    EXPECT_FALSE(fs::exists(bundle / "dropped by the new one"));
    EXPECT_FALSE(fs::exists(bundle.string() + ".old"));
}

TEST_F(PackageTest, NothingLeadsOutOfAPackage) {
    const std::map<std::string, std::string> cases[] = {
        {{"../escaped", "x"}},
        {{"/tmp/ravo-test-escaped", "x"}},
        {{"RAVO.app/a@", "../../../escaped"}, {"RAVO.app/b", "x"}},
        {{"RAVO.app/a@", "/etc"}, {"RAVO.app/a/x", "x"}},
    };
    for (const auto& files : cases)
        EXPECT_EQ(apply(package(files), folder / "RAVO.app/ravo"), "解压失败")
            << files.begin()->first;
    EXPECT_EQ(apply(package({{"a/b/c/d/e/RAVO.app/x", "x"}}), folder / "RAVO.app/ravo"),
              "压缩包中未找到 .app");
}
