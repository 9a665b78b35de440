// Says where new versions of this program come from.
//
// For a published build, the CMake setting RAVO_UPDATE_SOURCE names a file with this record.
// Without it, there are no updates, and the program asks no server for them. The environment
// variable RAVO_UPDATE_SOURCE names another file to use instead.
#pragma once

#include <string>
#include <vector>

#include "core/environment.hpp"
#include "core/record.hpp"

namespace ravo::updates {

struct Source {
    std::string feed{};                        // the address that returns the latest release
    std::string release_page{};                // the page that people open
    std::string mirror_list{};                 // the address of a list with more prefixes
    std::vector<std::string> proxies{};        // prefixes that work without the list
    std::string public_key{};                  // Ed25519, in Base64
    std::string platform{};                    // such as "macos-arm64"
    std::vector<std::string> package_words{};  // all are in the package's name
    bool allow_http = false;                   // only for tests on this machine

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

    // Fails when this build has no source for updates.
    static core::Result<Source> find(const core::Environment& environment);

    // Returns whether files may be fetched from this address.
    bool allows(std::string_view address) const;
};

}  // namespace ravo::updates
