/*
 * Runs whole checks and installations against two scripted servers, the publisher's and a proxy
 * for its files. Each test sets `reachable`, `tampers`, the signature or the source file, and the
 * servers read these at each request, so a change works at once. The results are seen in the
 * channel's label, the error message, the stored prefix and the staged file. Steps within a test
 * build on each other, because the stored prefix and the update folder stay until something
 * changes them.
 */
#include "updates/updater.hpp"

#include <gmock/gmock.h>

#include "net/digest.hpp"
#include "net/loop.hpp"
#include "net/testing.hpp"
#include "platform/opener.hpp"
#include "updates/testing.hpp"

using namespace ravo;
using namespace ravo::updates;
using testing::HasSubstr;

namespace {

// A publisher's server and a proxy for its files.
struct UpdaterTest : testing::Test {
    // The answers capture `this` and read the members anew for each request.
    UpdaterTest() {
        host.answers([this](const auto& request) { return serve(request.path); });
        proxy.answers([this](const auto& request) { return pass_on(request.path); });
        write_source(publisher.public_key());
    }

    // Writes the file that RAVO_UPDATE_SOURCE names in `place`. An empty key leaves the
    // publisher's digest as the only proof.
    void write_source(const std::string& key) {
        const Source source{.feed = host.url("/latest"),
                            .release_page = "https://ravo.example",
                            .proxies = {proxy.url()},
                            .public_key = key,
                            .platform = "linux-test",
                            .package_words = {"linux"},
                            .allow_http = true};
        core::write_text(home / "source.json", core::write_json(source));
    }
    net::Answer serve(const std::string& path) const {
        if (!reachable) return {.status = 403};
        if (path == "/latest") return {.body = feed(net::sha256(package))};
        if (path == "/ravo-linux.zip") return {.body = package};
        if (path == "/ravo-linux.zip.sig") return {.body = signature};
        return {.status = 404};
    }
    net::Answer pass_on(const std::string& path) const {
        // The proxy's path holds more than the file's name, so only the part from the last slash
        // is compared.
        const std::string wanted = path.substr(path.rfind('/'));
        // The false list and the false package agree with each other, so a digest taken from the
        // proxy would accept "evil".
        if (tampers && wanted == "/latest") return {.body = feed(net::sha256("evil"))};
        if (tampers && wanted == "/ravo-linux.zip") return {.body = "evil"};
        if (wanted == "/latest") return {.body = feed(net::sha256(package))};
        if (wanted == "/ravo-linux.zip") return {.body = package};
        return {.body = signature};
    }
    std::string feed(const std::string& digest) const {
        // "html_url" is a required field, so it is there but empty. "body" may be left out.
        return R"({"tag_name":"v9.0.0","html_url":"","assets":[{"name":"ravo-linux.zip",)"
               R"("browser_download_url":")" +
               host.url("/ravo-linux.zip") + R"(","digest":"sha256:)" + digest + R"("}]})";
    }
    core::Result<UpdateInfo> check() {
        return loops.run([&] { return check_for_update(place); });
    }
    std::string apply(UpdateInfo info) {
        const auto applied = loops.run([&] {
            return download_and_apply(place, info, [this](const UpdateProgress& progress) {
                phases.push_back(progress.phase + " " + progress.message);
            });
        });
        return applied ? applied->channel_label : applied.error().message;
    }
    bool staged() const { return std::filesystem::exists(home / "updates/9.0.0/ravo-linux.zip"); }

    const core::TempDir home;
    net::ScriptedUpstream host, proxy;
    net::Loops loops{1};
    // Members are made in this order: the signature needs the publisher and the package, and
    // `place` needs the home folder.
    const Publisher publisher;
    std::string package = zip({{"RAVO.app/ravo", "#!/bin/sh\n"}});
    std::string signature = publisher.sign(signed_text("9.0.0", net::sha256(package)));
    bool reachable = true, tampers = false;
    std::vector<std::string> phases;
    const Place place{home.path(),
                      {home.path(), {{"RAVO_UPDATE_SOURCE", (home / "source.json").string()}}},
                      home / "RAVO.app/ravo"};
};

}  // namespace

TEST_F(UpdaterTest, ATamperingProxyIsPassedOver) {
    std::filesystem::create_directory(home / "RAVO.app");
    tampers = true;
    // The stored prefix puts the proxy first, so the check believes its false list. The
    // installation then gets the true digest from the publisher, refuses "evil" and goes on to the
    // direct channel.
    save_last_prefix(home.path(), proxy.url());
    const UpdateInfo info = check().value();
    EXPECT_EQ(info.channel_label, "last");
    EXPECT_EQ(apply(info), "direct");
    EXPECT_EQ(load_last_prefix(home.path()), "");
    EXPECT_EQ(phases.front(), "download 正在下载…");
    EXPECT_EQ(phases.back(), "install 准备安装…");

    // Without the publisher's server, nothing proves that the proxy's package is right.
    std::filesystem::remove_all(home / "updates");
    // Now there is no digest, and the direct channel has no signature. The proxy still passes on
    // the true signature, which doesn't fit "evil".
    reachable = false;
    EXPECT_THAT(apply(info), HasSubstr("校验失败：SHA256 不匹配"));
    EXPECT_FALSE(staged());
}

TEST_F(UpdaterTest, ASignedPackageMayComeFromAnywhere) {
    std::filesystem::create_directory(home / "RAVO.app");
    reachable = false;
    const UpdateInfo info = check().value();
    EXPECT_EQ(info.channel_label, "builtin");
    // It is the same proxy as in the check, but its prefix now comes from `info` and is tried
    // first, so its label changes.
    EXPECT_EQ(apply(info), "last");

    // Neither a digest nor a signature arrives, so no package is downloaded or found false, and
    // the stored prefix stays.
    proxy.answers({{.status = 503}});
    EXPECT_THAT(apply(info), HasSubstr("请打开发布页"));
    EXPECT_EQ(load_last_prefix(home.path()), proxy.url()) << "it had the list of releases";
    proxy.answers([this](const auto& request) { return pass_on(request.path); });

    // The signature of an old package must not prove a new one.
    std::filesystem::remove_all(home / "updates");
    // The signature is genuine and the package unchanged. Only the version in the signed text
    // differs.
    signature = publisher.sign(signed_text("8.0.0", net::sha256(package)));
    EXPECT_THAT(apply(info), HasSubstr("校验失败"));
    EXPECT_EQ(load_last_prefix(home.path()), "") << "the list may be wrong, too";
    // Without a key and with the publisher out of reach, the download ends before it tries a
    // channel.
    write_source("");
    EXPECT_EQ(apply(info), "当前平台暂无自动安装包，请打开发布页手动下载");
    EXPECT_FALSE(staged());

    // The proxy has listed a version that the publisher doesn't have.
    reachable = true;
    save_last_prefix(home.path(), proxy.url());
    UpdateInfo wrong = info;
    // The publisher answers with 9.0.0, so its digest doesn't count for 9.9.9, and there is still
    // no key. Its answer alone resets the stored prefix.
    wrong.latest_version = "9.9.9";
    EXPECT_EQ(apply(wrong), "当前平台暂无自动安装包，请打开发布页手动下载");
    EXPECT_EQ(load_last_prefix(home.path()), "") << "the next check asks the publisher";
}

TEST_F(UpdaterTest, WithoutASourceNothingLeavesTheMachine) {
    // This environment has no RAVO_UPDATE_SOURCE, so the test needs a program that was built
    // without a source.
    const Place nowhere{home.path(), {home.path(), {}}, {}};
    const auto refused = loops.run([&] { return check_for_update(nowhere); });
    EXPECT_THAT(refused.error().message, HasSubstr("没有更新来源"));
    EXPECT_TRUE(host.requests().empty());
}

TEST_F(UpdaterTest, ACheckTellsWhatWasTried) {
    reachable = false;
    // The proxy's request succeeds, but its body is no JSON, so this channel counts as failed,
    // too.
    proxy.answers({{.body = "<html>"}});
    EXPECT_THAT(check().error().message,
                testing::MatchesRegex("无法访问 GitHub 检查更新。已尝试直连/代理/镜像。\n"
                                      "direct: HTTP 403 Forbidden\nbuiltin: 解析失败 \\(.*\\)"));
}

TEST(ReleasePage, OpensWebAddressesAlone) {
    const Place place;
    // In turn: another scheme, nothing behind "://", a space, a percent sign, and a scheme that
    // would run a script.
    for (const std::string address :
         {"file:///etc/passwd", "https://", "https://a b", "https://a%20", "javascript:alert(1)"})
        EXPECT_THAT(open_release_page(place, address).error().message,
                    testing::StartsWith("链接不合法，已拒绝打开："));

    const core::TempDir programs;
    const auto opener = programs / platform::system_opener();
    core::write_text(opener, "#!/bin/sh\nexit 3\n");
    std::filesystem::permissions(opener, std::filesystem::perms::owner_all);
    const Place without_browser{{}, {{}, {{"PATH", programs.path().string()}}}, {}};
    EXPECT_EQ(open_release_page(without_browser, "https://a").error().message, "无法打开浏览器");
}
