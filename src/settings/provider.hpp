// A provider: an endpoint of a model vendor to which the gateway forwards requests.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/record.hpp"

namespace ravo::settings {

// The model name that clients see when a provider has no alias.
inline constexpr std::string_view kDefaultPublicModel = "kotai";

enum class ProviderProtocol { OpenAi, Anthropic };
constexpr auto spellings(ProviderProtocol) {
    using P = ProviderProtocol;
    return std::array{core::Spelling{"OpenAI", P::OpenAi}, core::Spelling{"OpenAi", P::OpenAi},
                      core::Spelling{"open_ai", P::OpenAi}, core::Spelling{"openai", P::OpenAi},
                      core::Spelling{"anthropic", P::Anthropic}};
}
// Returns the name of the protocol for the log.
constexpr std::string_view variant_name(ProviderProtocol protocol) {
    return protocol == ProviderProtocol::OpenAi ? "OpenAi" : "Anthropic";
}

// The result of the last connectivity test.
enum class ProviderStatus { Unknown, Available, Unavailable };
constexpr auto spellings(ProviderStatus) {
    using S = ProviderStatus;
    return std::array{core::Spelling{"Unknown", S::Unknown},
                      core::Spelling{"Available", S::Available},
                      core::Spelling{"Unavailable", S::Unavailable}};
}

// Says how requests of Anthropic clients are sent to providers. Auto decides for each provider,
// OpenAi always converts them to Chat Completions, and Anthropic always sends them unchanged.
enum class AnthropicAccessMode { Auto, OpenAi, Anthropic };
constexpr auto spellings(AnthropicAccessMode) {
    using M = AnthropicAccessMode;
    return std::array{core::Spelling{"auto", M::Auto}, core::Spelling{"open_ai", M::OpenAi},
                      core::Spelling{"openai", M::OpenAi},
                      core::Spelling{"anthropic", M::Anthropic}};
}

struct ProviderConfig {
    std::string id;
    std::string name;
    std::string provider;  // the vendor's id in vendors.hpp, or any other text
    std::string base_url;  // ends with the version, without a slash
    std::string api_key;
    std::string model_name;
    ProviderProtocol protocol = ProviderProtocol::OpenAi;
    bool enabled = true;
    ProviderStatus status = ProviderStatus::Unknown;
    std::optional<core::UtcTime> last_checked_at;
    std::optional<std::string> last_error;
    std::optional<std::string> model_alias;
    bool auto_adapt_base_url = true;
    // Asks the model again when it answers a request with tools in plain text only.
    bool tool_text_retry_enabled = false;
    std::uint32_t tool_text_retry_extra = 0;

    static constexpr std::string_view record_name = "ProviderConfig";
    static constexpr auto fields = core::Fields{
        core::required("id", &ProviderConfig::id),
        core::required("name", &ProviderConfig::name),
        core::required("provider", &ProviderConfig::provider),
        core::required("base_url", &ProviderConfig::base_url),
        core::required("api_key", &ProviderConfig::api_key),
        core::required("model_name", &ProviderConfig::model_name),
        core::defaulted("protocol", &ProviderConfig::protocol),
        core::required("enabled", &ProviderConfig::enabled),
        core::required("status", &ProviderConfig::status),
        core::defaulted("last_checked_at", &ProviderConfig::last_checked_at),
        core::defaulted("last_error", &ProviderConfig::last_error),
        core::defaulted("model_alias", &ProviderConfig::model_alias),
        core::defaulted("auto_adapt_base_url", &ProviderConfig::auto_adapt_base_url),
        core::defaulted("tool_text_retry_enabled", &ProviderConfig::tool_text_retry_enabled),
        core::defaulted("tool_text_retry_extra", &ProviderConfig::tool_text_retry_extra),
    };
};

// Returns a new provider with a new id. It is enabled and was never tested.
ProviderConfig new_provider(std::string name, std::string provider, std::string_view base_url,
                            std::string api_key, std::string model_name);

// Returns whether both have the same address, key, model and protocol. A test of one then holds for
// the other.
bool same_connection(const ProviderConfig& one, const ProviderConfig& other);

// Returns the model name that clients see for this provider.
std::string public_model_id(const ProviderConfig& provider);

}  // namespace ravo::settings
