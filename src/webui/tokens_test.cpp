#include "webui/tokens.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

using namespace ravo;
using webui::Tokens;

TEST(Tokens, HoldForHalfADayAndUntilKeyOrAddressChange) {
    const core::TempDir folder;
    core::FakeClock clock;
    const settings::AppConfig config;
    const Tokens tokens(folder.path(), clock);
    const std::string token = tokens.issue(config);
    EXPECT_EQ(token.size(), 54u);
    EXPECT_TRUE(Tokens(folder.path(), clock).verify(token, config)) << "another program";

    settings::AppConfig other_key = config, other_host = config;
    other_key.gateway_client_api_key = "other";
    other_host.host = "0.0.0.0";
    EXPECT_FALSE(tokens.verify(token, other_key));
    EXPECT_FALSE(tokens.verify(token, other_host));
    std::string later = token;
    ++later[8];
    for (const std::string& forged : {later, token + ".", token.substr(0, 53), token.substr(0, 10),
                                      "." + token.substr(11), std::string()})
        EXPECT_FALSE(tokens.verify(forged, config)) << forged;

    clock.advance(std::chrono::hours(12) - std::chrono::seconds(1));
    EXPECT_TRUE(tokens.verify(token, config));
    clock.advance(std::chrono::seconds(1));
    EXPECT_FALSE(tokens.verify(token, config));
}

TEST(Tokens, AreSealedWithASecretThatNobodyElseHas) {
    const core::TempDir one, other;
    const settings::AppConfig config;
    const std::string token = Tokens(one.path()).issue(config);
    EXPECT_FALSE(Tokens(other.path()).verify(token, config));

    const auto file = one / "webui-secret";
    EXPECT_EQ(std::filesystem::file_size(file), 32u);
    EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms(0600));
    core::write_text(file, "");  // worth nothing: it gets a new one
    EXPECT_FALSE(Tokens(one.path()).verify(token, config));
    EXPECT_EQ(std::filesystem::file_size(file), 32u);

    std::filesystem::remove(file);
    std::filesystem::create_directory(file);
    const Tokens for_this_run(one.path());
    EXPECT_TRUE(for_this_run.verify(for_this_run.issue(config), config));
    EXPECT_FALSE(Tokens(one.path()).verify(for_this_run.issue(config), config));
}
