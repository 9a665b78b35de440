#include "gateway/policy/upstream_url.hpp"

#include <cctype>
#include <charconv>

#include "core/text.hpp"
#include "settings/base_url.hpp"
#include "settings/free_routes.hpp"
#include "settings/vendors.hpp"

namespace ravo::policy {
namespace {

std::string_view trim_start(std::string_view text, char unwanted) {
    while (text.starts_with(unwanted)) text.remove_prefix(1);
    return text;
}

}  // namespace

std::string build_target_url(std::string_view base_url, std::string_view path,
                             std::string_view query) {
    constexpr std::string_view kVersion = "v1/";
    base_url = core::trim(base_url);
    path = trim_start(path, '/');
    if (path.starts_with(kVersion) && settings::openai_base_has_version_suffix(base_url))
        path = trim_start(path.substr(kVersion.size()), '/');
    std::string url(core::trim_end(base_url, '/'));
    return url.append("/").append(path).append(query);
}

std::string chat_target(const settings::ProviderConfig& provider, std::string_view path,
                        std::string_view query) {
    if (settings::is_experimental_free(provider) && path.ends_with("chat/completions"))
        return settings::chat_url(provider.base_url).append(query);
    return build_target_url(provider.base_url, path, query);
}

std::optional<std::string> native_messages_base(const settings::ProviderConfig& provider) {
    if (provider.protocol == settings::ProviderProtocol::Anthropic) return provider.base_url;
    const auto* vendor = settings::vendor_by_id(provider.provider);
    if (!vendor || !vendor->anthropic_base_url) return std::nullopt;
    if (!settings::is_address_of(*vendor, provider.base_url)) return std::nullopt;
    return std::string(*vendor->anthropic_base_url);
}

bool provider_supports_native_responses(const settings::ProviderConfig& provider) {
    if (core::contains(core::ascii_lower(provider.model_name), "ark-code")) return true;
    const std::string base = core::ascii_lower(core::trim_end(core::trim(provider.base_url), '/'));
    return (settings::is_volcengine_address(base) || core::contains(base, "volcengine")) &&
           (base.ends_with("/api/v3") ||
            core::contains_any(base, {"/api/coding", "/api/plan", "/coding/v3", "/plan/v3"}));
}

bool leads_to_login(std::string_view url) {
    const std::string once_decoded = core::replace_all(std::string(url), "%25", "%");
    std::string plain;
    for (std::size_t i = 0; i < once_decoded.size(); ++i) {
        unsigned char letter = once_decoded[i];
        if (letter == '%' && i + 2 < once_decoded.size()) {
            std::from_chars(&once_decoded[i + 1], &once_decoded[i + 1] + 2, letter, 16);
            i += 2;
        }
        plain += letter == '\\' ? '/' : char(letter);
    }
    constexpr std::string_view kLogin = "/login";
    for (auto at = plain.find("//") + 2; (at = plain.find(kLogin, at)) != plain.npos;) {
        const unsigned char next = plain[at += kLogin.size()];
        if (!std::isalnum(next) && !core::contains("-._", {&plain[at], 1})) return true;
    }
    return false;
}

}  // namespace ravo::policy
