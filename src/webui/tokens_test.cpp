#include "webui/tokens.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

using namespace ravo;
using webui::Tokens;

TEST(Tokens, HoldForHalfADayAndUntilKeyOrAddressChange) {
    const core::TempDir folder;
    core::FakeClock clock;
    const Tokens tokens(folder.path(), clock);
    const std::string token = tokens.issue("key", "127.0.0.1");
    EXPECT_EQ(token.size(), 54u);
    EXPECT_TRUE(Tokens(folder.path(), clock).verify(token, "key", "127.0.0.1"))
        << "another program";
    EXPECT_FALSE(tokens.verify(token, "other", "127.0.0.1"));
    EXPECT_FALSE(tokens.verify(token, "key", "0.0.0.0"));
    std::string later = token;
    ++later[8];
    for (const std::string& forged : {later, token + ".", token.substr(0, 53), token.substr(0, 10),
                                      "." + token.substr(11), std::string()})
        EXPECT_FALSE(tokens.verify(forged, "key", "127.0.0.1")) << forged;

    clock.advance(std::chrono::hours(12) - std::chrono::seconds(1));
    EXPECT_TRUE(tokens.verify(token, "key", "127.0.0.1"));
    clock.advance(std::chrono::seconds(1));
    EXPECT_FALSE(tokens.verify(token, "key", "127.0.0.1"));
}

TEST(Tokens, AreSealedWithASecretOfTheirFolder) {
    const core::TempDir one, other;
    const std::string token = Tokens(one.path()).issue("key", "host");
    EXPECT_FALSE(Tokens(other.path()).verify(token, "key", "host"));

    const auto file = one / "webui-secret";
    EXPECT_EQ(std::filesystem::file_size(file), 32u);
    EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms(0600));
    core::write_text(file, "");  // invalid, so it gets a new secret
    EXPECT_FALSE(Tokens(one.path()).verify(token, "key", "host"));
    EXPECT_EQ(std::filesystem::file_size(file), 32u);

    std::filesystem::remove(file);
    std::filesystem::create_directory(file);
    const Tokens for_this_run(one.path());
    EXPECT_TRUE(for_this_run.verify(for_this_run.issue("key", "host"), "key", "host"));
    EXPECT_FALSE(Tokens(one.path()).verify(for_this_run.issue("key", "host"), "key", "host"));
}
