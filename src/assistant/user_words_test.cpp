#include "assistant/user_words.hpp"

#include <gtest/gtest.h>

using namespace ravo::assistant;

namespace {

TEST(UserWords, OnlyAWholeYesIsAGoAhead) {
    const std::pair<const char*, Intake> cases[] = {{"OK!", Intake::Yes},
                                                    {" 确认写！ ", Intake::Yes},
                                                    {"执行", Intake::Run},
                                                    {"好的，运行吧", Intake::Run},
                                                    {"Run it.", Intake::Run},
                                                    {"请执行一下，谢谢", Intake::Run},
                                                    {"好的，谢谢", Intake::Text},
                                                    {"写吧", Intake::Yes},
                                                    {" Don't. ", Intake::No},
                                                    {"取消。？", Intake::No},
                                                    {"好的。", Intake::Yes},
                                                    {"可以", Intake::Yes},
                                                    {"是的～", Intake::Yes},
                                                    {"不要", Intake::No},
                                                    {"嗯嗯", Intake::Yes},
                                                    {"行啊", Intake::Yes},
                                                    {"是的，可以", Intake::Yes},
                                                    {"Yes, go ahead.", Intake::Yes},
                                                    {"不用了，算了吧", Intake::No},
                                                    {"行不行", Intake::Text},
                                                    {"好，不要", Intake::Text},
                                                    {"yesterday", Intake::Text},
                                                    {"好的，但是先看看别的", Intake::Text},
                                                    {"可以换个名字吗", Intake::Text},
                                                    {"yes please", Intake::Text},
                                                    {"!!", Intake::Text}};
    for (const auto& [text, meaning] : cases) EXPECT_EQ(intake(text), meaning) << text;
}

TEST(UserWords, PicturesComeInOneForm) {
    const auto normal = [](std::vector<MeImage> images) {
        const auto result = normalize_images(std::move(images));
        if (!result) return result.error().message;
        return result->empty() ? "" : result->back().media_type + " " + result->back().data;
    };
    const MeImage good = {" IMAGE/JPG ", " AA\nA= "};
    EXPECT_EQ(normal({}), "");
    EXPECT_EQ(normal({good, good, good}), "image/jpeg AAA=");
    EXPECT_EQ(normal({good, good, good, good}), "一次最多贴 3 张图");
    EXPECT_EQ(normal({{"image/bmp", "AAAA"}}), "不支持的图片类型：image/bmp");
    EXPECT_EQ(normal({{"image/png", " "}}), "图片内容是空的");
    EXPECT_EQ(normal({{"image/png", "A\tA"}}), "图片数据不是合法的 base64");
    EXPECT_NE(normal({{"image/png", std::string(2796203, 'A')}})[0], '\xe5');
    EXPECT_EQ(normal({{"image/png", std::string(2796204, 'A')}}), "单张图请控制在 2MB 以内");
}

}  // namespace
