#include "settings/base_url.hpp"

#include "core/log.hpp"
#include "core/text.hpp"
#include "settings/vendors.hpp"

namespace ravo::settings {
namespace {

// Removes "/v1" when it stands behind another version.
std::string repair_openai_base_url(std::string_view base_url) {
    std::string_view base = core::trim_end(base_url, '/');
    const bool twice = base.ends_with("/api/v3/v1") || base.ends_with("/api/coding/v3/v1") ||
                       (base.ends_with("/v4/v1") && core::contains(base, "/paas/")) ||
                       (base.ends_with("/v3/v1") && is_volcengine_address(base));
    if (twice) base.remove_suffix(std::string_view("/v1").size());
    return std::string(base);
}

std::string normalize_base_url_for_protocol(std::string_view base_url, ProviderProtocol protocol) {
    std::string base = repair_openai_base_url(base_url);
    if (protocol == ProviderProtocol::OpenAi && !openai_base_has_version_suffix(base))
        base += "/v1";
    return base;
}

}  // namespace

bool openai_base_has_version_suffix(std::string_view base_url) {
    const std::string_view base = core::trim_end(base_url, '/');
    if (base.ends_with("/v1") || base.ends_with("/v4") || base.ends_with("/coding/v3")) return true;
    return base.ends_with("/v3") && (is_volcengine_address(base) || core::contains(base, "/api/"));
}

std::string resolve_provider_base_url(std::string_view base_url, ProviderProtocol protocol,
                                      bool auto_adapt) {
    const std::string_view raw = core::trim_end(core::trim(base_url), '/');
    const std::string_view name = variant_name(protocol);
    if (!auto_adapt) {
        core::log::debug("provider base_url kept as configured (auto_adapt disabled)",
                         {{"raw", raw}, {"protocol", name}});
        return std::string(raw);
    }
    std::string normalized = normalize_base_url_for_protocol(raw, protocol);
    if (normalized == raw)
        core::log::debug("provider base_url unchanged after auto-adapt check",
                         {{"raw", raw}, {"protocol", name}});
    else
        core::log::info("provider base_url auto-adapted",
                        {{"raw", raw}, {"normalized", normalized}, {"protocol", name}});
    return normalized;
}

}  // namespace ravo::settings
