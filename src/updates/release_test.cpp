/*
 * Checks how release texts become versions, packages and digests, and in which order the channels
 * for a download are tried. The cases call the functions directly with values made here, so they
 * need no server. The order of entries matters in the inputs for assets and prefixes, because the
 * first match wins and later duplicates are dropped.
 */
#include "updates/release.hpp"

#include <gtest/gtest.h>

#include "updates/channels.hpp"

using namespace ravo::updates;

// Leading "v"s go first and "V"s second. So "vV1.10.0" loses both letters, while "Vv1" keeps its
// "v", which is no number and gives 0.
TEST(Release, VersionsAreNumbers) {
    const struct {
        const char* text;
        Version version;
    } cases[] = {
        {"1.2.4", {1, 2, 4}},     {"v2.0", {2, 0, 0}}, {"1.2.5-beta.1", {1, 2, 5}},
        {"1.x.3", {1, 0, 3}},     {"", {0, 0, 0}},     {" V1.3.0 ", {1, 3, 0}},
        {"vV1.10.0", {1, 10, 0}}, {"Vv1", {0, 0, 0}},  {"1.99999999999999999999.2", {1, 0, 2}},
    };
    for (const auto& c : cases) EXPECT_EQ(parse_version(c.text), c.version) << c.text;
}

TEST(Release, ThePackageForThisMachineIsTheFirstThatFits) {
    const Source source{.release_page = "https://x.example/latest",
                        .platform = "macos-arm64",
                        .package_words = {"macos", "arm64"}};
    GhRelease release{" v1.3.0 ", "", "notes", {}};
    EXPECT_FALSE(describe(release, source, "1.2.4").asset_url);
    const std::string digest(64, 'A');
    // The first name has the wrong ending and the second lacks "arm64". The last two both fit once
    // in lower case, so the earlier one is taken.
    for (const char* name : {"ravo-macos-arm64.dmg", "ravo-macos-x64.zip", "Ravo-MacOS-ARM64.ZIP",
                             "ravo-macos-arm64.zip"})
        release.assets.push_back({name, std::string("https://x.example/") + name, digest});
    const UpdateInfo info = describe(release, source, "1.2.4");
    EXPECT_EQ(info.asset_name, "Ravo-MacOS-ARM64.ZIP");
    EXPECT_EQ(info.asset_sha256, std::string(64, 'a'));
    EXPECT_EQ(info.latest_version, "1.3.0");
    EXPECT_EQ(info.release_url, "https://x.example/latest");
    EXPECT_TRUE(info.update_available);
    EXPECT_FALSE(describe(release, source, "1.3.0").update_available);

    // The prefix must be in lower case, but the digits behind it may be in either case.
    EXPECT_EQ(parse_sha256("sha256:ABC"), "abc");
    EXPECT_EQ(parse_sha256("SHA256:" + digest), std::nullopt);
}

TEST(Channels, EachPrefixIsTriedOnce) {
    const std::vector<std::string> proxies{"https://p1", "https://p2/", "https://p3"};
    using Expected = Attempts;
    EXPECT_EQ(build_attempt_order("", "", {}, proxies), (Expected{{"direct", ""},
                                                                  {"builtin", "https://p1"},
                                                                  {"builtin", "https://p2"},
                                                                  {"builtin", "https://p3"}}));
    EXPECT_EQ(build_attempt_order("https://u/", " https://p2",
                                  {" https://m/ ", "", "https://m", "https://u//"}, proxies),
              (Expected{{"last", "https://p2"},
                        {"direct", ""},
                        {"user", "https://u"},
                        {"mirror", "https://m"},
                        {"builtin", "https://p1"},
                        {"builtin", "https://p3"}}));
    // "/" shrinks to the empty prefix, which is the direct way, so no "direct" entry follows.
    EXPECT_EQ(build_attempt_order("", "/", {}, {}), (Expected{{"last", ""}}));
}
