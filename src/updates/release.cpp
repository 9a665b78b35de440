/*
 * Turns the publisher's description of a release into the record that a page gets. describe()
 * brings the other functions together: the tag gives the version, the parsed numbers decide
 * whether it is newer, and the first asset that fits the source's package words gives the name,
 * address and digest. No state is kept between calls, and a release without a fitting asset still
 * gives a result, with its asset fields empty.
 */
#include "updates/release.hpp"

#include <algorithm>
#include <charconv>

#include "core/text.hpp"

namespace ravo::updates {
namespace {

std::string_view without_leading(std::string_view text, char letter) {
    // The position is npos when the text is empty or has only this letter, so min() limits it to
    // the size and the result is empty.
    text.remove_prefix(std::min(text.find_first_not_of(letter), text.size()));
    return text;
}

bool is_hex(std::string_view text) {
    return text.find_first_not_of("0123456789abcdefABCDEF") == text.npos;
}

}  // namespace

Version parse_version(std::string_view text) {
    text = without_leading(without_leading(core::trim(text), 'v'), 'V');
    Version version{};
    for (std::uint64_t& number : version) {
        const std::string_view piece = text.substr(0, text.find('.'));
        // The number stays 0 when the text has no number or one that is too large.
        std::from_chars(piece.data(), piece.data() + piece.size(), number);
        // No dot is left, so the numbers that follow stay 0: "v2.0" gives 2, 0, 0.
        if (piece.size() == text.size()) break;
        text.remove_prefix(piece.size() + 1);
    }
    return version;
}

std::string version_of(const GhRelease& release) {
    return std::string(without_leading(core::trim(release.tag_name), 'v'));
}

const GhAsset* pick_asset(const GhRelease& release, const Source& source) {
    const auto fits = [&](const GhAsset& asset) {
        const std::string name = core::ascii_lower(asset.name);
        return name.ends_with(".zip") &&
               std::ranges::all_of(source.package_words, [&](const std::string& word) {
                   return core::contains(name, word);
               });
    };
    const auto found = std::ranges::find_if(release.assets, fits);
    // The pointer leads into release.assets, so it is valid only while the release lives and its
    // list stays unchanged.
    return found == release.assets.end() ? nullptr : &*found;
}

std::optional<std::string> parse_sha256(const std::optional<std::string>& digest) {
    if (!digest) return std::nullopt;
    constexpr std::string_view kPrefix = "sha256:";
    const std::string_view text = core::trim(*digest);
    if (text.starts_with(kPrefix)) return core::ascii_lower(text.substr(kPrefix.size()));
    if (text.size() == 64 && is_hex(text)) return core::ascii_lower(text);
    return std::nullopt;
}

UpdateInfo describe(const GhRelease& release, const Source& source,
                    std::string_view current_version) {
    UpdateInfo info;
    info.current_version = current_version;
    info.latest_version = version_of(release);
    // Arrays compare from the left, number by number, so 1.10.0 is newer than 1.9.0. Text behind
    // the patch number doesn't count: 1.2.5-beta.1 equals 1.2.5.
    info.update_available = parse_version(current_version) < parse_version(info.latest_version);
    info.release_notes = release.body;
    info.release_url = release.html_url.empty() ? source.release_page : release.html_url;
    if (const GhAsset* asset = pick_asset(release, source)) {
        info.asset_name = asset->name;
        info.asset_url = asset->browser_download_url;
        info.asset_sha256 = parse_sha256(asset->digest);
    }
    info.platform = source.platform;
    return info;
}

}  // namespace ravo::updates
