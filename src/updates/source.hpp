// Where new versions of this program come from.
//
// A build that is published brings its source along: the CMake setting RAVO_UPDATE_SOURCE names a
// file with this record. Without one there are no updates, and nothing leaves the machine. The
// environment variable of the same name puts another file in its place.
#pragma once

#include <string>
#include <vector>

#include "core/environment.hpp"
#include "core/record.hpp"

namespace ravo::updates {

struct Source {
    std::string feed{};                  // answers the latest release
    std::string release_page{};          // for people
    std::string mirror_list{};           // further prefixes, kept up to date by the publisher
    std::vector<std::string> proxies{};  // built-in prefixes
    std::string public_key{};  // Ed25519, in Base64: what it has signed may come from anywhere
    std::string platform{};    // "macos-arm64"
    std::vector<std::string> package_words{};  // all in the name of the package for this machine
    bool allow_http = false;                   // for tests on this machine

    static constexpr std::string_view record_name = "Source";
    static constexpr auto fields = core::Fields{
        core::required("feed", &Source::feed),
        core::required("release_page", &Source::release_page),
        core::defaulted("mirror_list", &Source::mirror_list),
        core::defaulted("proxies", &Source::proxies),
        core::defaulted("public_key", &Source::public_key),
        core::required("platform", &Source::platform),
        core::required("package_words", &Source::package_words),
        core::defaulted("allow_http", &Source::allow_http),
    };

    // Fails when this build has none.
    static core::Result<Source> find(const core::Environment& environment);

    // Whether a package may be fetched from there at all.
    bool allows(std::string_view address) const;
};

}  // namespace ravo::updates
