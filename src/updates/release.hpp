// The latest release as the publisher describes it, and what a page learns about it.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "updates/source.hpp"

namespace ravo::updates {

struct GhAsset {
    std::string name;
    std::string browser_download_url;
    std::optional<std::string> digest;

    static constexpr std::string_view record_name = "GhAsset";
    static constexpr auto fields = core::Fields{
        core::required("name", &GhAsset::name),
        core::required("browser_download_url", &GhAsset::browser_download_url),
        core::optional("digest", &GhAsset::digest),
    };
};

struct GhRelease {
    std::string tag_name;
    std::string html_url;
    std::string body;
    std::vector<GhAsset> assets;

    static constexpr std::string_view record_name = "GhRelease";
    static constexpr auto fields = core::Fields{
        core::required("tag_name", &GhRelease::tag_name),
        core::required("html_url", &GhRelease::html_url),
        core::defaulted("body", &GhRelease::body),
        core::defaulted("assets", &GhRelease::assets),
    };
};

// The result of a check. The page sends it back to install the update.
struct UpdateInfo {
    std::string current_version;
    std::string latest_version;
    bool update_available = false;
    std::string release_notes;
    std::string release_url;
    std::optional<std::string> asset_name;
    std::optional<std::string> asset_url;
    std::optional<std::string> asset_sha256;
    std::string channel_label;
    std::string channel_prefix;
    std::string platform;

    static constexpr std::string_view record_name = "UpdateInfo";
    static constexpr auto fields = core::Fields{
        core::required("current_version", &UpdateInfo::current_version),
        core::required("latest_version", &UpdateInfo::latest_version),
        core::required("update_available", &UpdateInfo::update_available),
        core::required("release_notes", &UpdateInfo::release_notes),
        core::required("release_url", &UpdateInfo::release_url),
        core::optional("asset_name", &UpdateInfo::asset_name),
        core::optional("asset_url", &UpdateInfo::asset_url),
        core::optional("asset_sha256", &UpdateInfo::asset_sha256),
        core::required("channel_label", &UpdateInfo::channel_label),
        core::required("channel_prefix", &UpdateInfo::channel_prefix),
        core::required("platform", &UpdateInfo::platform),
    };
};

// Major, minor and patch number. A "v" in front and text behind a number are ignored.
using Version = std::array<std::uint64_t, 3>;
Version parse_version(std::string_view text);

std::string version_of(const GhRelease& release);
const GhAsset* pick_asset(const GhRelease& release, const Source& source);
// Returns the digest in lower case, or nothing when it is not a valid SHA-256 digest.
std::optional<std::string> parse_sha256(const std::optional<std::string>& digest);

UpdateInfo describe(const GhRelease& release, const Source& source,
                    std::string_view current_version);

}  // namespace ravo::updates
