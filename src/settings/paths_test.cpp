#include "settings/paths.hpp"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>

#include "core/testing.hpp"

namespace ravo::settings {
namespace {

namespace fs = std::filesystem;

const fs::path kDefault = "Library/Application Support/ravo";
const fs::path kCloud = "Library/Mobile Documents/com~apple~CloudDocs/Documents";

class Paths : public testing::Test {
protected:
    core::TempDir dir;
    fs::path home = dir / "home";
    UserFolders user{home, home / "Documents"};

    void SetUp() override {
        fs::create_directories(home / "Documents");
        core::write_text(home / "Documents/.ravo/config.toml", "old");
    }
    // Makes the Documents folder look like one that iCloud synchronises on macOS.
    void synchronise() {
        fs::create_directories((home / kCloud).parent_path());
        fs::create_directory_symlink(home / "Documents", home / kCloud);
    }
    std::string chosen(const core::Environment& environment = {}) const {
        const auto paths = resolve_paths(environment, user);
        return paths ? paths->config_dir.string() : paths.error().chain();
    }
};

TEST_F(Paths, TheOldDirectoryStaysInUseUntilThereIsANewOne) {
    EXPECT_EQ(chosen(), home / "Documents/.ravo");
    EXPECT_EQ(chosen({{"RAVO_CONFIG_DIR", "~/x "}}), "~/x ");
    EXPECT_EQ(chosen({{"RAVO_CONFIG_DIR", ""}}), "");
    EXPECT_EQ(AppPaths("").config_file, "config.toml");
    user.documents.reset();
    EXPECT_EQ(chosen(), home / kDefault);
    core::write_text(home / ".ravo/config.toml", "older");
    EXPECT_EQ(chosen(), home / ".ravo");
    ASSERT_TRUE(ensure_paths({{"RAVO_CONFIG_DIR", (home / kDefault).string()}}, user));
    EXPECT_EQ(chosen(), home / kDefault);
    user.home.reset();
    EXPECT_EQ(chosen(), "无法解析用户目录");
}

TEST_F(Paths, ASynchronisedDirectoryMovesOut) {
    synchronise();
    EXPECT_EQ(chosen(), home / kDefault);
    EXPECT_EQ(core::read_text(home / kDefault / "config.toml"), "old");
    EXPECT_EQ(fs::read_symlink(home / "Documents/.ravo"), home / kDefault);
    EXPECT_EQ(chosen(), home / kDefault);
}

// The new place is on another disk, which becomes full while the folder is copied.
TEST_F(Paths, AFailedMoveLeavesTheOldDirectoryInUse) {
    synchronise();
    if (core::memory_folder() == fs::temp_directory_path()) GTEST_SKIP() << "no second file system";
    const core::TempDir other(core::memory_folder());
    fs::create_directory_symlink(other.path(), home / "Library/Application Support");
    const fs::path old = home / "Documents/.ravo";
    core::write_text(old / "skills/large", std::string(100'000, 'x'));
    fs::create_directory_symlink("skills", old / "link");

    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit small{50'000, before.rlim_max};
    const auto handler = signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    const std::string failure = chosen();
    setrlimit(RLIMIT_FSIZE, &before);
    signal(SIGXFSZ, handler);

    EXPECT_TRUE(failure.starts_with("无法从 " + old.string() + " 迁到 ")) << failure;
    EXPECT_FALSE(fs::exists(home / kDefault));
    EXPECT_EQ(core::read_text(old / "config.toml"), "old");

    EXPECT_EQ(chosen(), home / kDefault);
    EXPECT_EQ(core::read_text(home / kDefault / "config.toml"), "old");
    EXPECT_EQ(fs::file_size(home / kDefault / "link/large"), 100'000u);
    EXPECT_TRUE(fs::is_symlink(home / kDefault / "link"));
    EXPECT_TRUE(fs::is_symlink(old));
}

TEST_F(Paths, TheDocumentsFolderIsWhereTheDesktopSaysItIs) {
    core::write_text(home / ".config/user-dirs.dirs",
                     "# written by the desktop\nXDG_DOWNLOAD_DIR=\"$HOME/Downloads\"\n"
                     "XDG_DOCUMENTS_DIR=\"$HOME/Dokumente/\"\n");
    const auto found = UserFolders::find({{"HOME", home.string()}});
    EXPECT_EQ(found.home, home);
#ifndef __APPLE__
    EXPECT_EQ(found.documents, home / "Dokumente");
    EXPECT_FALSE(UserFolders::find({{"HOME", "/nowhere"}}).documents);
#endif
}

}  // namespace
}  // namespace ravo::settings
