#include "assistant/opened_files.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

using namespace ravo;
using namespace ravo::assistant;
namespace fs = std::filesystem;

namespace {

TEST(OpenedFiles, ProgramsWait) {
    const core::TempDir home{core::memory_folder()};
    const fs::path project = home / "project";
    for (const char* file : {"docs/a.html", "LICENSE", "run", "run.command", "Tool.app/x"})
        core::write_text(project / file, "x");
    fs::permissions(project / "run", fs::perms::owner_all);
    fs::create_symlink("run.command", project / "b.html");
    fs::create_symlink("Tool.app", project / "pictures");
    const Shell shell{project, {{"HOME", home.path()}}};
    for (const char* command : {"open run", "open b.html", "xdg-open ~/project/b.html",
                                "open pictures", "cd docs && open ../run", "cd $X; open a.html"})
        EXPECT_TRUE(may_start_opened_file(command, shell)) << command;
    for (const char* command :
         {"open .", "open docs LICENSE", "cd docs; open a.html", "open gone", "open ~", "cat run"})
        EXPECT_FALSE(may_start_opened_file(command, shell)) << command;
}

}  // namespace
