// One upstream: an endpoint of a model vendor that the gateway forwards requests to.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/record.hpp"

namespace ravo::core {

// The model name under which clients see a provider without an alias.
inline constexpr std::string_view kDefaultPublicModel = "kotai";

enum class ProviderProtocol { OpenAi, Anthropic };
constexpr auto spellings(ProviderProtocol) {
    using P = ProviderProtocol;
    return std::array{Spelling{"OpenAI", P::OpenAi}, Spelling{"OpenAi", P::OpenAi},
                      Spelling{"open_ai", P::OpenAi}, Spelling{"openai", P::OpenAi},
                      Spelling{"anthropic", P::Anthropic}};
}
// As log fields show it.
constexpr std::string_view variant_name(ProviderProtocol protocol) {
    return protocol == ProviderProtocol::OpenAi ? "OpenAi" : "Anthropic";
}

// What the latest connectivity test found.
enum class ProviderStatus { Unknown, Available, Unavailable };
constexpr auto spellings(ProviderStatus) {
    using S = ProviderStatus;
    return std::array{Spelling{"Unknown", S::Unknown}, Spelling{"Available", S::Available},
                      Spelling{"Unavailable", S::Unavailable}};
}

// How requests of Anthropic clients reach providers: decided for each one, always converted to
// Chat Completions, or always sent as they are.
enum class AnthropicAccessMode { Auto, OpenAi, Anthropic };
constexpr auto spellings(AnthropicAccessMode) {
    using M = AnthropicAccessMode;
    return std::array{Spelling{"auto", M::Auto}, Spelling{"open_ai", M::OpenAi},
                      Spelling{"openai", M::OpenAi}, Spelling{"anthropic", M::Anthropic}};
}

struct ProviderConfig {
    std::string id;
    std::string name;
    std::string provider;  // the vendor's id in the catalogue, or any text
    std::string base_url;  // ends where the version segment ends, without a slash
    std::string api_key;
    std::string model_name;
    ProviderProtocol protocol = ProviderProtocol::OpenAi;
    bool enabled = true;
    ProviderStatus status = ProviderStatus::Unknown;
    std::optional<UtcTime> last_checked_at;
    std::optional<std::string> last_error;
    std::optional<std::string> model_alias;
    bool auto_adapt_base_url = true;
    // Ask again when a request that offers tools is answered with plain text. Files written before
    // these keys existed mean "yes, twice"; a new provider starts without.
    bool tool_text_retry_enabled = false;
    std::uint32_t tool_text_retry_extra = 0;

    static constexpr std::string_view record_name = "ProviderConfig";
    static constexpr auto fields = std::tuple{
        required("id", &ProviderConfig::id),
        required("name", &ProviderConfig::name),
        required("provider", &ProviderConfig::provider),
        required("base_url", &ProviderConfig::base_url),
        required("api_key", &ProviderConfig::api_key),
        required("model_name", &ProviderConfig::model_name),
        defaulted("protocol", &ProviderConfig::protocol),
        required("enabled", &ProviderConfig::enabled),
        required("status", &ProviderConfig::status),
        defaulted("last_checked_at", &ProviderConfig::last_checked_at),
        defaulted("last_error", &ProviderConfig::last_error),
        defaulted("model_alias", &ProviderConfig::model_alias),
        defaulted("auto_adapt_base_url", &ProviderConfig::auto_adapt_base_url),
        defaulted("tool_text_retry_enabled", &ProviderConfig::tool_text_retry_enabled, true),
        defaulted("tool_text_retry_extra", &ProviderConfig::tool_text_retry_extra, 2u),
    };
};

// A provider that was just added: a fresh id, enabled, never tested.
ProviderConfig new_provider(std::string name, std::string provider, std::string_view base_url,
                            std::string api_key, std::string model_name);

// The model name that clients see for this provider.
std::string public_model_id(const ProviderConfig& provider);

}  // namespace ravo::core
