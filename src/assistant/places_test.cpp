#include "assistant/places.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"

using namespace ravo;
using namespace ravo::assistant;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

std::vector<std::string> texts(const std::vector<MeMessage>& messages) {
    std::vector<std::string> texts;
    for (const auto& message : messages) texts.push_back(message.content);
    return texts;
}

class Places : public testing::Test {
protected:
    MeChat stored(const MePlace& place) { return load_chat(folder.path(), place); }
    void add(std::string content, std::vector<MeImage> images = {}) {
        (void)with_session(folder.path(), [&](MeSession& session) -> core::Result<void> {
            push_message(session.chat, "user", std::move(content), {}, std::move(images));
            return {};
        });
    }

    core::TempDir folder;
};

TEST_F(Places, AChatKeepsItsNewestMessagesAndTheNewestPictures) {
    const MePlace place;
    MeChat chat;
    for (int i = 0; i <= 80; ++i)
        push_message(chat, "user", std::to_string(i), {},
                     i > 77 && i != 80 ? std::vector<MeImage>{{"image/png", "AAAA"}}
                                       : std::vector<MeImage>());
    ASSERT_TRUE(save_chat(folder.path(), place, chat));
    chat = stored(place);
    ASSERT_EQ(chat.messages.size(), 80u);
    EXPECT_EQ(chat.messages[0].content, "1");
    EXPECT_THAT(chat.messages[77].images, IsEmpty());
    EXPECT_EQ(chat.messages[78].images.size(), 1u);

    // An id contains the number of messages in the chat. The chat has lost its oldest message, so
    // the same number comes twice. The ids must differ all the same.
    push_message(chat, "user", "new");
    EXPECT_EQ(std::count_if(chat.messages.begin(), chat.messages.end(),
                            [&](const auto& each) { return each.id == chat.messages.back().id; }),
              1);
}

TEST_F(Places, WhatCannotBeReadIsSetAsideAndReplaced) {
    core::write_text(folder / "me-place.json", R"({"mode": "Config", "project": " demo "})");
    core::write_text(folder / "me-chats/project-demo.json", R"({"messages": [{"id": "1"}]})");
    const MeView view = me_status(folder.path()).value();
    EXPECT_EQ(view.mode, "project");
    EXPECT_EQ(view.project, "demo");
    EXPECT_THAT(view.messages, IsEmpty());
    add("hello");
    int kept = 0;
    for (const auto& file : std::filesystem::directory_iterator(folder / "me-chats"))
        kept += core::read_text(file.path()).find(R"("id": "1"})") != std::string::npos;
    EXPECT_EQ(kept, 1);
}

TEST_F(Places, TheOneFileOfEarlierVersionsIsTakenApart) {
    const std::string legacy =
        R"({"mode":"project","project":"a/b","messages":[{"id":"1","role":"user","content":"hi","created_at":1}]})";
    core::write_text(folder / "me-session.json", legacy);
    // The old chat can't be saved, because a file stands in the place of its folder. The program
    // must try again later.
    core::write_text(folder / "me-chats", "in the way");
    EXPECT_THAT(load_session(folder.path()).chat.messages, IsEmpty());
    EXPECT_FALSE(std::filesystem::exists(folder / "me-place.json"));

    std::filesystem::remove(folder / "me-chats");
    const MeSession session = load_session(folder.path());
    EXPECT_EQ(session.place.project, "default");
    EXPECT_THAT(texts(session.chat.messages), ElementsAre("hi"));
    EXPECT_EQ(core::read_text(folder / "me-session.json.bak"), legacy);
    EXPECT_FALSE(std::filesystem::exists(folder / "me-session.json"));
}

TEST(ProjectNames, NameAFolderAndNothingElse) {
    const auto repeated = [](int count) {
        std::string text;
        while (count-- > 0) text += "项";
        return text;
    };
    const std::pair<std::string, std::string> cases[] = {
        {"  ", "项目名是空的"},
        {repeated(41), "项目名太长了"},
        {"..", "项目名不能以点开头"},
        {"a/b", "项目名不能带路径"},
        {std::string("a\0b", 3), "项目名不能带路径"},
        {"a\tb", "项目名含有控制字符"},
        {"a\u0085b", "项目名含有控制字符"}};
    for (const auto& [name, text] : cases)
        EXPECT_EQ(sanitize_project_name(name).error().message, text) << name;
    EXPECT_EQ(sanitize_project_name(" my site ").value(), "my site");
    EXPECT_EQ(sanitize_project_name(repeated(40)).value(), repeated(40));
}

TEST_F(Places, EachPlaceHasItsOwnChat) {
    const auto& directory = folder.path();
    EXPECT_EQ(me_create_project(directory, " demo ", true)->project, "demo");
    add("in demo");
    (void)with_session(directory, [](MeSession& session) -> core::Result<void> {
        session.chat.pending = MePending{"rm x", ""};
        return {};
    });

    MeView view = me_set_place(directory, "config", "other", true).value();
    EXPECT_EQ(view.mode, "config");
    EXPECT_EQ(view.project, "demo");
    EXPECT_EQ(view.work_dir, directory.string());
    EXPECT_THAT(view.messages, IsEmpty());
    EXPECT_FALSE(view.pending);
    add("in config");

    // An invalid project name changes the mode, but not the project.
    view = me_set_place(directory, "Config", "a/b", true).value();
    EXPECT_EQ(view.project, "demo");
    EXPECT_THAT(texts(view.messages), ElementsAre("in demo", "换了地方，刚才那条先不执行。"));
    EXPECT_EQ(view.work_dir, (directory / "projects/demo").string());

    std::filesystem::create_directories(directory / "projects/.hidden");
    core::write_text(directory / "projects/file", "");
    EXPECT_EQ(me_create_project(directory, "..", true).error().message, "项目名不能以点开头");
    EXPECT_THAT(me_create_project(directory, "a", true)->projects, ElementsAre("a", "demo"));
    EXPECT_THAT(texts(stored({"config", ""}).messages), ElementsAre("in config"));
}

TEST_F(Places, CuttingTheLastTurnTakesQuestionAndAnswer) {
    const std::pair<std::vector<const char*>, std::size_t> cases[] = {
        {{}, 0},
        {{"user"}, 0},
        {{"user", "assistant"}, 0},
        {{"user", "assistant", "assistant"}, 2}};
    for (const auto& [roles, left] : cases) {
        (void)with_session(folder.path(), [&](MeSession& session) -> core::Result<void> {
            session.chat = {{}, MePending{"x", ""}};
            for (const char* role : roles) push_message(session.chat, role, "text");
            return {};
        });
        const MeView view = me_truncate_last_turn(folder.path()).value();
        EXPECT_EQ(view.messages.size(), left);
        EXPECT_FALSE(view.pending);
    }
}

}  // namespace
