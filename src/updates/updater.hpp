// Looks for a newer version and installs it.
//
// A package is only installed when the publisher's key has signed it, or when its digest comes
// directly from the publisher. A proxy that changes the package could also change the digest.
#pragma once

#include "takeover/user.hpp"
#include "updates/channels.hpp"
#include "updates/release.hpp"

namespace ravo::updates {

inline constexpr std::string_view kProgressEvent = "ravo://update-progress";

struct UpdateProgress {
    std::string phase;  // "download", "verify" or "install"
    std::uint64_t downloaded = 0;
    std::optional<std::uint64_t> total;
    std::string message;

    static constexpr std::string_view record_name = "UpdateProgress";
    static constexpr auto fields = core::Fields{
        core::required("phase", &UpdateProgress::phase),
        core::required("downloaded", &UpdateProgress::downloaded),
        core::optional("total", &UpdateProgress::total),
        core::required("message", &UpdateProgress::message),
    };
};
using Progress = std::function<void(UpdateProgress)>;

struct ApplyResult {
    std::string message;
    bool will_exit = false;
    std::string channel_label;

    static constexpr std::string_view record_name = "ApplyResult";
    static constexpr auto fields = core::Fields{
        core::required("message", &ApplyResult::message),
        core::required("will_exit", &ApplyResult::will_exit),
        core::required("channel_label", &ApplyResult::channel_label),
    };
};

// The folders and files that an update needs.
struct Place {
    std::filesystem::path config_dir;
    takeover::User user;
    std::filesystem::path running;  // the path of this program
};

net::Task<core::Result<UpdateInfo>> check_for_update(Place place);
net::Task<core::Result<ApplyResult>> download_and_apply(Place place, UpdateInfo info,
                                                        Progress progress);

// Opens the page of this release in the browser, or that of the newest release when there is no
// `url`.
core::Result<void> open_release_page(const Place& place, const std::optional<std::string>& url);

// Returns the text that the publisher signs. Nothing else in a release can be trusted.
std::string signed_text(std::string_view version, std::string_view sha256);

}  // namespace ravo::updates
