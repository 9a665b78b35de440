#include "assistant/memory.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"

using namespace ravo;
using namespace ravo::assistant;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

TEST(Memory, KeepsWhatUsersWantTheAssistantToBe) {
    const core::TempDir folder;
    core::FakeClock clock;
    const auto hear = [&](std::string_view text) {
        return remember_user_words(folder.path(), text, false, clock);
    };
    const auto notes = [&] { return AssistantMemory::load(folder.path()).notes; };

    for (const std::string& text :
         {std::string("What's new?"), std::string("记住"), "remember " + std::string(192, 'x')})
        EXPECT_EQ(hear(text), std::nullopt);
    EXPECT_FALSE(std::filesystem::exists(folder / "me-memory.json"));

    hear(" Remember that I like tea ");
    EXPECT_THAT(notes(), ElementsAre("Remember that I like tea"));
    EXPECT_THAT(hear("Are you a boy or a girl?").value_or(""), HasSubstr("no gender"));
    EXPECT_EQ(hear("Before we go on, tell me: are you a girl?"), std::nullopt);
    EXPECT_THAT(notes(), ElementsAre("Remember that I like tea", HasSubstr("不分男女")));

    // Kept aside, not lost.
    core::write_text(folder / "me-memory.json", "{");
    hear("be more polite");
    EXPECT_THAT(notes(), ElementsAre("be more polite"));
}

TEST(Memory, HoldsTheNewestNotesAndEachOnce) {
    core::FakeClock clock;
    AssistantMemory memory;
    for (int i = 0; i < 25; ++i) memory.push_note(std::to_string(i), clock);
    const std::int64_t changed = memory.updated_at;
    clock.advance(std::chrono::hours(1));
    memory.push_note(" 24 ", clock);
    memory.push_note("  ", clock);
    EXPECT_EQ(memory.updated_at, changed);
    EXPECT_EQ(memory.notes.size(), 24u);
    EXPECT_EQ(memory.notes.front(), "1");
    memory.push_note(std::string(300, 'x'), clock);
    EXPECT_EQ(memory.notes.back(), std::string(240, 'x'));
}

TEST(Memory, TellsTheModelWhatThereIs) {
    AssistantMemory memory;
    EXPECT_EQ(memory.prompt_block(true), "");
    memory.gender_stance_saved = true;
    EXPECT_TRUE(memory.prompt_block(true).ends_with("- 性格与偏好笔记：\n（尚无额外性格笔记）\n"));
    memory.preferred_name = "Momo";
    memory.notes = {"a", "b"};
    EXPECT_THAT(memory.prompt_block(false), HasSubstr("My name is Momo;"));
    EXPECT_TRUE(memory.prompt_block(false).ends_with("notes:\n- a\n- b\n"));
}

}  // namespace
