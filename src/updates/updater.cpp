/*
 * Finds the latest release and installs its package, trying one channel after another until one
 * works. A check returns an UpdateInfo, and download_and_apply() takes it back, gets proof for the
 * package, and only then writes it to disk and applies it. The prefix stored in the config folder
 * links the two: a channel that worked is saved to be tried first next time, and the empty prefix
 * is saved when a proxy's list may be wrong. File work and hashing run through run_blocking(),
 * outside the coroutine's own steps.
 */
#include "updates/updater.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "core/files.hpp"
#include "core/text.hpp"
#include "core/version.hpp"
#include "net/digest.hpp"
#include "net/loop.hpp"
#include "platform/opener.hpp"
#include "skills/settings.hpp"
#include "updates/package.hpp"

namespace ravo::updates {

using core::Result;
using namespace std::chrono_literals;

namespace {

constexpr auto kAskWithin = 8s, kLongestSilence = 45s;
constexpr std::size_t kLargestFeed = 4 << 20, kLargestSignature = 4 << 10;
// The whole package is held in memory until it is installed, so this also limits the memory for
// it: 1 GiB.
constexpr std::size_t kLargestPackage = std::size_t(1) << 30;
constexpr const char* kNoPackage = "当前平台暂无自动安装包，请打开发布页手动下载";

// Collects the error of each channel for the user: "direct: HTTP 403".
class Tried {
public:
    void add(const ChannelAttempt& channel, std::string_view why) {
        // Each entry starts with a line break, so failed() can put its own sentence directly in
        // front of the list.
        lines_ += fmt::format("\n{}: {}", channel.label, why);
    }
    core::Error failed(std::string_view what) const {
        return {fmt::format("{}已尝试直连/代理/镜像。{}", what, lines_)};
    }

private:
    std::string lines_;
};

net::Task<Attempts> channels(Place place, Source source, std::string preferred) {
    // The job has its own copies of what it reads. Settings that can't be loaded count as no user
    // prefix, and a `preferred` prefix takes the place of the stored one.
    auto read = [place, preferred]() -> std::pair<std::string, std::string> {
        const auto settings = skills::load_settings(skills::Store{place.config_dir, place.user});
        return {settings ? settings->github_proxy_prefix : "",
                preferred.empty() ? load_last_prefix(place.config_dir) : preferred};
    };
    const auto [user, last] = co_await net::run_blocking(std::move(read));
    co_return co_await find_channels(source, user, last);
}

// The source is only a reference, so the caller must keep it alive until the task has ended.
net::Task<Result<GhRelease>> ask_feed(const Source& source, ChannelAttempt channel) {
    const auto text = co_await fetch(source, channel, source.feed, kAskWithin, kLargestFeed);
    if (!text) {  // the cause says more than "request failed"
        const auto& causes = text.error().causes;
        co_return core::Error{causes.empty() ? text.error().message : causes.front()};
    }
    auto release = core::read_json<GhRelease>(*text);
    if (!release) co_return core::Error{"解析失败 (" + release.error().message + ")"};
    co_return release;
}

// Returns the package's digest from the publisher's own server, without a proxy.
net::Task<std::optional<std::string>> digest_at_the_source(const Place& place, const Source& source,
                                                           const UpdateInfo& info) {
    const ChannelAttempt direct{"direct", ""};
    const auto release = co_await ask_feed(source, direct);
    // A proxy's list may be old or wrong, so the next check asks the publisher again.
    if (release) save_last_prefix(place.config_dir, "");
    // A digest counts only for the same version and, below, the same asset name. If a proxy lists
    // 9.9.9 while the publisher has 9.0.0, there is no digest, and only a signature can prove the
    // package.
    if (!release || version_of(*release) != info.latest_version) co_return std::nullopt;
    const GhAsset* asset = pick_asset(*release, source);
    if (!asset || asset->name != info.asset_name) co_return std::nullopt;
    co_return parse_sha256(asset->digest);
}

struct Package {
    net::SharedText content;
    ChannelAttempt channel;
};

// Asks the publisher for the digest first, then goes through the channels until one delivers a
// package that matches this digest or has a valid signature. The digest in `info` is not used as
// proof, because it may come from a proxy. A package that fails the check is dropped, and the next
// channel gets its turn.
net::Task<Result<Package>> download(Place place, Source source, UpdateInfo info,
                                    Progress progress) {
    const auto digest = co_await digest_at_the_source(place, source, info);
    if (!digest && source.public_key.empty()) co_return core::Error{kNoPackage};
    const Attempts attempts = co_await channels(place, source, info.channel_prefix);
    const Received received = [progress](std::uint64_t bytes, std::optional<std::uint64_t> total) {
        // The total may be missing or 0, and then there is no percentage. With 512 of 2048 bytes,
        // the text says 25%.
        const std::string message = total.value_or(0) > 0
                                        ? fmt::format("下载中 {:.0f}%", 100.0 * bytes / *total)
                                        : fmt::format("已下载 {} KB", bytes / 1024);
        progress({"download", bytes, total, message});
    };
    Tried tried;
    // `proofs` tells that a package could be checked at all, `tampered` that one failed its check.
    // They choose the error after the loop.
    bool proofs = digest.has_value(), tampered = false;
    for (const auto& channel : attempts) {
        std::string signature;
        if (!source.public_key.empty()) {
            const auto text = co_await fetch(source, channel, *info.asset_url + ".sig", kAskWithin,
                                             kLargestSignature);
            // A failed request leaves the signature empty. That is no error yet, since the digest
            // alone is enough.
            if (text) signature = *text;
        }
        // Without either proof, the package could never pass, so it isn't downloaded from this
        // channel.
        if (!digest && signature.empty()) {
            tried.add(channel, "没有签名");
            continue;
        }
        proofs = true;
        auto content = co_await fetch(source, channel, *info.asset_url, kLongestSilence,
                                      kLargestPackage, received);
        if (!content) {
            tried.add(channel, content.error().message);
            continue;
        }
        const std::uint64_t size = content->size();
        progress({"verify", size, size, "校验文件…"});
        // The hash job, the result and the installation share these bytes, so what is installed is
        // exactly what was checked.
        const net::SharedText whole = net::share(std::move(*content));
        auto check = [whole] { return net::sha256(*whole); };
        const std::string found = co_await net::run_blocking(std::move(check));
        // An empty `digest` is unequal to every text, so then the signature decides. The signed
        // text contains the version, so a valid signature of 8.0.0 proves nothing for 9.0.0.
        if (found == digest ||
            net::is_signed(signed_text(info.latest_version, found), signature, source.public_key)) {
            save_last_prefix(place.config_dir, channel.prefix);
            co_return Package{whole, channel};
        }
        tampered = true;
        tried.add(channel, "校验失败");
    }
    // No channel offered a signature and the publisher gave no digest, so the user is sent to the
    // release page instead of seeing a list of errors.
    if (!proofs) co_return core::Error{kNoPackage};
    // One failed check outweighs the download errors of the other channels.
    if (tampered) {
        // A proxy may have changed the list of releases, too. So the next check asks the publisher
        // first.
        save_last_prefix(place.config_dir, "");
        co_return core::Error{"校验失败：SHA256 不匹配（可能镜像被篡改，请换通道或打开发布页）"};
    }
    co_return tried.failed("下载更新失败。");
}

// Expects content that has passed its check, and a version and name that are fit to be parts of a
// path. The package is written in full to updates/<version> in the config folder before it is
// applied.
Result<Installed> install(const Place& place, const std::string& version, const std::string& name,
                          const std::string& content) {
    const auto staging = place.config_dir / "updates" / version;
    if (auto made = core::make_directories(staging); !made)
        return core::wrap("无法创建 " + staging.string(), made.error());
    const auto package = safe_package_path(staging, name);
    if (!package) return package.error();
    if (auto written = core::replace_file(*package, content); !written)
        return core::wrap("无法写入 " + package->string(), written.error());
    return apply_package(*package, place.running, place.user.environment);
}

bool is_web_address(std::string_view address) {
    const std::string start = core::ascii_lower(address.substr(0, 8));
    const bool web = start.starts_with("https://") || start.starts_with("http://");
    return web && address.size() > address.find("://") + 3 && address.size() <= 2048 &&
           address.find_first_of("\"%&'()<>;\\^`|") == address.npos &&
           std::ranges::none_of(address, [](char c) {
               // Refuses spaces, control characters and all bytes outside ASCII.
               return static_cast<unsigned char>(c) <= ' ' || static_cast<unsigned char>(c) >= 127;
           });
}

}  // namespace

net::Task<Result<UpdateInfo>> check_for_update(Place place) {
    const auto source = Source::find(place.user.environment);
    if (!source) co_return source.error();
    const Attempts attempts = co_await channels(place, *source, "");
    Tried tried;
    for (const auto& channel : attempts) {
        const auto release = co_await ask_feed(*source, channel);
        if (!release) {
            tried.add(channel, release.error().message);
            continue;
        }
        // Saved only after the answer was parsed, so a proxy that returns an error page isn't
        // preferred next time.
        save_last_prefix(place.config_dir, channel.prefix);
        UpdateInfo info = describe(*release, *source, core::version());
        info.channel_label = channel.label;
        info.channel_prefix = channel.prefix;
        co_return info;
    }
    co_return tried.failed("无法访问 GitHub 检查更新。");
}

// Takes `info` from the page and checks it before any request. The package is then downloaded, and
// the installation starts only when download() has returned proven content.
net::Task<Result<ApplyResult>> download_and_apply(Place place, UpdateInfo info, Progress progress) {
    if (!info.update_available) co_return core::Error{"当前已是最新版本"};
    const auto source = Source::find(place.user.environment);
    if (!source) co_return source.error();
    if (!info.asset_url || !info.asset_sha256 || !source->allows(*info.asset_url))
        co_return core::Error{kNoPackage};
    // The name and the version become a file and a folder in the config folder, so both must pass
    // before they are used in a path.
    const auto name =
        sanitize_file_component(info.asset_name.value_or("update.bin"), "更新包文件名");
    if (!name) co_return name.error();
    const auto version = sanitize_file_component(info.latest_version, "版本号");
    if (!version) co_return version.error();

    progress({"download", 0, std::nullopt, "正在下载…"});
    const auto package = co_await download(place, *source, info, progress);
    if (!package) co_return package.error();
    const std::uint64_t size = package->content->size();
    progress({"install", size, size, "准备安装…"});
    auto work = [place, version = *version, name = *name, content = package->content] {
        return install(place, version, name, *content);
    };
    const auto installed = co_await net::run_blocking(std::move(work));
    if (!installed) co_return installed.error();
    // The label is that of the channel that delivered the package, which may differ from the one
    // that answered the check.
    co_return ApplyResult{installed->message, installed->will_exit, package->channel.label};
}

Result<void> open_release_page(const Place& place, const std::optional<std::string>& url) {
    std::string address(core::trim(url.value_or("")));
    if (address.empty()) {
        const auto source = Source::find(place.user.environment);
        if (!source) return source.error();
        address = source->release_page;
    }
    // The source's own page goes through the same test as an address from the caller.
    if (!is_web_address(address))
        return core::Error{"链接不合法，已拒绝打开：" + core::quoted(address)};
    const auto opened = platform::open_address(address, place.user.environment);
    // An error with a code is passed on as it is, so the caller can still tell it apart. One
    // without a code gets a message for the user.
    if (!opened && !opened.error().code) return core::wrap("无法打开浏览器", opened.error());
    return opened;
}

// The publisher must sign exactly this text, down to the spaces. A change here makes the existing
// signatures invalid.
std::string signed_text(std::string_view version, std::string_view sha256) {
    return fmt::format("RAVO {} {}", version, sha256);
}

}  // namespace ravo::updates
