#include "webui/tokens.hpp"

#include <fmt/format.h>

#include <charconv>

#include "core/files.hpp"
#include "core/log.hpp"
#include "core/random.hpp"
#include "core/text.hpp"
#include "net/digest.hpp"

namespace ravo::webui {
namespace {

constexpr std::size_t kSecretSize = 32;

std::string load_or_make_secret(const std::filesystem::path& config_dir) {
    const auto file = config_dir / "webui-secret";
    // Two programs that start at the same time must use the same secret.
    const auto lock = core::FileLock::where_possible(config_dir / ".webui-secret.lock");
    const auto kept = core::read_file(file);
    if (kept && kept->size() == kSecretSize) return *kept;
    std::string secret = core::random_bytes(kSecretSize);
    core::Result<void> saved;
    if (kept || kept.error().is(std::errc::no_such_file_or_directory))
        saved = core::replace_file(file, secret);
    else
        saved = kept.error();
    if (!saved) core::log::warning("console secret not kept", {{"error", saved.error().chain()}});
    return secret;
}

std::int64_t seconds(core::UtcTime time) {
    return std::chrono::floor<std::chrono::seconds>(time).time_since_epoch().count();
}

}  // namespace

Tokens::Tokens(const std::filesystem::path& config_dir, const core::Clock& clock)
    : clock_(clock), secret_(load_or_make_secret(config_dir)) {}

std::string Tokens::issue(std::string_view client_key, std::string_view host) const {
    const std::string expiry = std::to_string(seconds(clock_.utc() + kLifetime));
    return expiry + "." + net::seal(expiry, sealing_key(client_key, host));
}

bool Tokens::verify(std::string_view token, std::string_view client_key,
                    std::string_view host) const {
    const auto dot = std::min(token.find('.'), token.size());
    const auto expiry = token.substr(0, dot);
    if (dot == token.size() ||
        !net::is_sealed(expiry, token.substr(dot + 1), sealing_key(client_key, host)))
        return false;
    std::int64_t end = 0;
    std::from_chars(expiry.data(), expiry.data() + expiry.size(), end);
    return seconds(clock_.utc()) < end;
}

std::string Tokens::sealing_key(std::string_view client_key, std::string_view host) const {
    return fmt::format("{}{}\n{}", secret_, host, client_key);
}

}  // namespace ravo::webui
