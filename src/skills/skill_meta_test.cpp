#include "skills/skill_meta.hpp"

#include <gmock/gmock.h>

#include "core/testing.hpp"

namespace ravo::skills {
namespace {

using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::SizeIs;

class SkillMetaTest : public testing::Test {
protected:
    SkillMeta parse(const std::string& text) {
        core::write_text(home / "my-skill/SKILL.md", text);
        return parse_skill_meta(home / "my-skill/SKILL.md").value();
    }
    core::TempDir home{core::memory_folder()};
};

TEST_F(SkillMetaTest, NameAndDescriptionComeFromTheBestPlace) {
    const struct {
        const char *text, *name, *description;
    } cases[] = {
        {"---\nNAME: \"PDF Tools\"\nname: other\nDescription: Fill: forms\r\n---\n# Title\nwords",
         "PDF Tools", "Fill: forms"},
        {"# My Skill\n\n## Part\n#tag\nDoes things.\nmore", "My Skill", "Does things."},
        {"words\n", "my-skill", ""},
        {"---\nname: open\n# Title", "Title", ""},  // the second "---" is missing
        {" ---\nname: late\n---\n", "my-skill", ""},
        {"---\ndescription: a --- b\nname: whole\n--- \r\n", "whole", "a --- b"},
        {"---\ndescription: |\n  long: text\n\n  more\nname: 表单\n---", "表单", "long: text more"},
        {"---\ndescription: >-\n  'a'\n  b\nname: 2026\n---", "2026", "'a' b"},
        {"---\n[1],\n---\n# Title\nwords", "Title", "words"},
        {"\uFEFF---\r\nname: Forms\r\ndescription: a\r\n---\r\n", "Forms", "a"},
        {"\uFEFF# My Skill\r\n\r\nDoes things.", "My Skill", "Does things."},
        {"---\r\nname: Forms\r\ndescription: >-\r\n  a\r\n  b\r\n---\r\n", "Forms", "a b"},
    };
    for (const auto& c : cases) {
        const SkillMeta meta = parse(c.text);
        EXPECT_EQ(meta.name, c.name) << c.text;
        EXPECT_EQ(meta.description.value_or(""), c.description) << c.text;
    }
}

TEST_F(SkillMetaTest, TriggersAreShortAndFew) {
    const auto triggers = [&](const std::string& lines) {
        return parse("---\n" + lines + "\n---\n").triggers;
    };
    EXPECT_THAT(triggers("triggers: pdf, 表单，合并、a;b|a"),
                ElementsAre("pdf", "表单", "合并", "a", "b"));
    EXPECT_THAT(triggers("关键: x\n触发词:\n- 'a'\n\n- \"b\"\nother: x\n- c"),
                ElementsAre("a", "b"));
    EXPECT_THAT(triggers("keywords: [pdf form, 表单]"), ElementsAre("pdf form", "表单"));
    EXPECT_THAT(parse("---\r\ntriggers: [a, b]\r\n---\r\n").triggers, ElementsAre("a", "b"));
    EXPECT_THAT(triggers("触发词:\n  - a, b\n  - \"c: d\""), ElementsAre("a, b", "c: d"));
    EXPECT_THAT(triggers("triggers: " + std::string(40, 'a') + "," + std::string(41, 'b')),
                SizeIs(1));
    EXPECT_THAT(triggers("triggers: 一二三四五六七八九十一二三,一二三四五六七八九十一二三四"),
                SizeIs(1));
    EXPECT_THAT(triggers("triggers: 1,2,3,4,5,6,7,8,9,10,11,12,13"), SizeIs(12));
}

TEST_F(SkillMetaTest, AuthorsGetHints) {
    EXPECT_THAT(parse("# My Skill\n\nDoes things.").suggestions,
                ElementsAre(HasSubstr("frontmatter"), HasSubstr("仅 12 字"), HasSubstr("触发词"),
                            HasSubstr("分节")));
    EXPECT_THAT(parse("---\ndescription: 一二三四五六七八九十一二三四五六七八九十\n"
                      "triggers: a\n---\n## Steps")
                    .suggestions,
                IsEmpty());
    core::write_text(home / "SKILL.md", "\xff");
    core::write_text(home / "large", "");
    std::filesystem::resize_file(home / "large", 1ull << 40);
    for (const auto& file : {home / "SKILL.md", home / "missing", home / "large"})
        EXPECT_EQ(parse_skill_meta(file).error().message, "无法读取 " + file.string());
}

}  // namespace
}  // namespace ravo::skills
