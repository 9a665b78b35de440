#include "takeover/earlier_lines.hpp"

#include <gtest/gtest.h>

#include "core/files.hpp"
#include "core/testing.hpp"

namespace ravo::takeover {
namespace {

// The configuration is gone, so only the form of the lines tells that a takeover wrote them.
TEST(EarlierLines, AreKnownWithoutAnyRecord) {
    const std::string claude =
        "export ANTHROPIC_AUTH_TOKEN='key'\nexport ANTHROPIC_BASE_URL='http://127.0.0.1:8787'\n";
    const std::string codex =
        "export OPENAI_API_BASE='http://127.0.0.1:8787/v1'\nexport OPENAI_API_KEY='key'\n"
        "export OPENAI_BASE_URL='http://127.0.0.1:8787/v1'\n";
    const std::string gone = "export PATH=\"$PATH\":'/no/such folder/bin'\n";
    const std::string vendor =
        "export ANTHROPIC_AUTH_TOKEN='sk'\nexport ANTHROPIC_BASE_URL='https://vendor.example'\n";
    const struct {
        ShellSyntax syntax;
        std::string text, users;
    } cases[] = {
        {ShellSyntax::Posix, "a=1\n" + claude + codex + gone, "a=1\n"},
        {ShellSyntax::Posix, codex + claude + gone + "b=1", "b=1"},
        {ShellSyntax::Posix, vendor + codex + gone, vendor},
        {ShellSyntax::Posix, claude, claude},
        {ShellSyntax::Posix, claude + "export PATH=\"$PATH\":'/usr/bin'\n",
         claude + "export PATH=\"$PATH\":'/usr/bin'\n"},
        {ShellSyntax::Fish, "set -gx PATH $PATH '/no/such/bin'\n",
         "set -gx PATH $PATH '/no/such/bin'\n"},
        {ShellSyntax::Fish,
         "set -gx ANTHROPIC_AUTH_TOKEN 'key'\nset -gx ANTHROPIC_BASE_URL 'http://10.0.0.1:1'\n"
         "set -gx PATH $PATH '/no/such/bin'\n",
         ""},
    };
    const auto none = [](const auto&, const auto&) { return false; };
    for (const auto& c : cases)
        EXPECT_EQ(without_earlier_lines(c.text, c.syntax, none, ""), c.users) << c.text;
}

TEST(EarlierLines, TheUsersOwnComeBackIntoForce) {
    const struct {
        std::string text, users;
    } cases[] = {
        {": # ravo # export KEY=old\n\n", "export KEY=old\n\n"},
        {"export ORG=\"a b\" # ravo #   export KEY=1 ORG=\"a b\" # work\n",
         "  export KEY=1 ORG=\"a b\" # work\n"},
        {": # ravo # export KEY=\"a\n: # ravo #\n: # ravo # b\"\n", "export KEY=\"a\n\nb\"\n"},
        {": # ravo # export KEY=1 \\\nexport OTHER=2 # ravo #     OTHER=2\n",
         "export KEY=1 \\\n    OTHER=2\n"},
        {":;echo ready # ravo # export KEY=1;echo ready", "export KEY=1;echo ready"},
        {"export 2>/dev/null # ravo # export KEY=1 2>/dev/null\n", "export KEY=1 2>/dev/null\n"},
        {"export ORG=b # ravo # export KEY=1 ORG=a\n", "export KEY=1 ORG=a\nexport ORG=b\n"},
        {"export KEY='ours'\nexport KEY='mine'\nexport KEY=ours",
         "export KEY='mine'\nexport KEY=ours"},
    };
    const auto ours = [](const auto&, const auto& value) { return value == "ours"; };
    for (const auto& c : cases)
        EXPECT_EQ(without_earlier_lines(c.text, ShellSyntax::Posix, ours, ""), c.users) << c.text;
}

}  // namespace
}  // namespace ravo::takeover
