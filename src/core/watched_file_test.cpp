#include "core/watched_file.hpp"

#include <gtest/gtest.h>

#include <functional>

#include "core/testing.hpp"

namespace ravo::core {
namespace {

namespace fs = std::filesystem;

TEST(WatchedFile, SeesEveryChangeAtOnce) {
    struct Place {
        TempDir dir, other;
        fs::path file = dir / "in/file", elsewhere = other / "file";
        // Keeps the replaced file open, so that it still exists without a name.
        std::ifstream reader = {};
    };
    const auto link_elsewhere = [](Place& place) {
        fs::rename(place.file, place.elsewhere);
        fs::create_symlink(place.elsewhere, place.file);
        place.reader.open(place.elsewhere);
    };
    const auto nothing = [](Place&) {};
    const struct {
        const char* name;
        std::function<void(Place&)> before, change;
    } cases[] = {
        {"written in place", nothing, [](Place& place) { write_text(place.file, "newer"); }},
        {"replaced", nothing, [](Place& place) { (void)replace_file(place.file, "newer"); }},
        {"removed", nothing, [](Place& place) { fs::remove(place.file); }},
        {"made", [](Place& place) { fs::remove(place.file); },
         [](Place& place) { write_text(place.file, "new"); }},
        {"written by another name",
         [](Place& place) { fs::create_hard_link(place.file, place.elsewhere); },
         [](Place& place) { write_text(place.elsewhere, "newer"); }},
        {"a link's target written", link_elsewhere,
         [](Place& place) { write_text(place.elsewhere, "newer"); }},
        {"a link's target replaced", link_elsewhere,
         [](Place& place) { (void)replace_file(place.elsewhere, "newer"); }},
        {"a link led elsewhere", link_elsewhere,
         [](Place& place) {
             write_text(place.other / "newer", "newer");
             fs::remove(place.file);
             fs::create_symlink(place.other / "newer", place.file);
         }},
        {"in a folder that is replaced", nothing,
         [](Place& place) {
             fs::rename(place.dir / "in", place.dir / "out");
             write_text(place.file, "newer");
         }},
    };
    for (const auto& c : cases) {
        Place place;
        write_text(place.file, "old");
        c.before(place);
        const WatchedFile watched(place.file);
        const auto old = watched.stamp();
        EXPECT_EQ(watched.stamp(), old) << c.name;
        c.change(place);
        EXPECT_NE(watched.stamp(), old) << c.name;
        EXPECT_EQ(watched.stamp(), FileStamp::of(place.file)) << c.name;
        write_text(place.file, "the newest");
        EXPECT_EQ(watched.stamp(), FileStamp::of(place.file)) << c.name << ", then written";
    }
}

}  // namespace
}  // namespace ravo::core
