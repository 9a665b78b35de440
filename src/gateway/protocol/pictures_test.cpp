#include "gateway/protocol/pictures.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"
#include "core/text.hpp"

namespace ravo::protocol {
namespace {

using core::find;
using core::parsed;

// Returns the messages as text. PIC stands for a picture, and TEXT for the words that replace it.
std::string written(std::string_view messages) {
    const std::string hidden = R"({"text":")" + std::string(kHiddenPicture) + R"(","type":"text"})";
    return core::replace_all(
        core::replace_all(std::string(messages), "PIC",
                          R"({"image_url":{"url":"data:"},"type":"image_url"})"),
        "TEXT", hidden);
}

TEST(Pictures, WordsStandWhereOneIsNotShown) {
    const std::string two = written(
        R"([{"role":"tool","content":[PIC]},{"role":"user","content":[PIC,{"cache_control":{},"text":"a","type":"text"}]}])");
    const std::string words = core::quoted(kHiddenPicture);
    const struct {
        Pictures shown;
        std::string messages;
    } cases[] = {
        {Pictures::AllButLatest,
         written(
             R"([{"role":"tool","content":[PIC]},{"role":"user","content":[TEXT,{"cache_control":{},"text":"a","type":"text"}]}])")},
        {Pictures::NoneOfTools,
         written(
             R"([{"role":"tool","content":)" + words +
             R"(},{"role":"user","content":[PIC,{"cache_control":{},"text":"a","type":"text"}]}])")},
        {Pictures::None,
         written(
             R"([{"role":"tool","content":)" + words +
             R"(},{"role":"user","content":[TEXT,{"cache_control":{},"text":"a","type":"text"}]}])")},
    };
    const json::value messages = parsed(two);
    for (const auto& c : cases) EXPECT_EQ(hide_pictures(&messages, c.shown), parsed(c.messages));
    EXPECT_TRUE(hide_pictures(&messages, Pictures::All).is_null());

    const json::value of_messages = parsed(
        R"([{"content":[{"type":"tool_result","content":[{"type":"image","source":{}}]}]}])");
    EXPECT_EQ(hide_pictures(&of_messages, Pictures::None),
              parsed(written(R"([{"content":[{"type":"tool_result","content":[TEXT]}]}])")));
    const json::value items = parsed(
        R"([{"output":[{"type":"input_image","image_url":"data:"}],"type":"function_call_output"}])");
    EXPECT_EQ(
        find(&*hide_pictures(&items, Pictures::NoneOfTools).get_array().begin(), "output")->at(0),
        json::value({{"text", kHiddenPicture}, {"type", "input_text"}}));
    const json::value without = parsed(R"([{"role":"user","content":"a"}])");
    EXPECT_TRUE(hide_pictures(&without, Pictures::None).is_null());
}

TEST(Pictures, OfToolsStandBehindTheResults) {
    const struct {
        const char *messages, *sent;
    } cases[] = {
        {R"([{"role":"assistant","content":null},{"role":"tool","content":[{"text":"a","type":"text"},PIC]},
             {"role":"tool","content":[PIC]},{"role":"user","content":"b"},{"role":"user","content":"c"}])",
         R"([{"role":"assistant","content":null},{"role":"tool","content":"a"},
             {"role":"tool","content":"[image]"},
             {"role":"user","content":[PIC,PIC,{"text":"b","type":"text"}]},{"role":"user","content":"c"}])"},
        {R"([{"role":"tool","content":[PIC]},{"role":"assistant","content":"b"},{"role":"tool","content":[PIC]}])",
         R"([{"role":"tool","content":"[image]"},{"role":"user","content":[PIC]},
             {"role":"assistant","content":"b"},
             {"role":"tool","content":"[image]"},{"role":"user","content":[PIC]}])"},
        {R"([{"role":"user","content":[{"type":"file","file":{}},{"text":"b","type":"text"}]}])",
         R"([{"role":"user","content":"[document not shown to this model]\nb"}])"},
    };
    for (const auto& c : cases) {
        const json::value messages = parsed(written(c.messages));
        EXPECT_EQ(fit_for_chat(&messages), parsed(written(c.sent)));
    }
}

TEST(Pictures, TheOneAtFaultIsHidden) {
    const auto picture = [](std::string_view url) {
        return R"({"image_url":{"url":")" + std::string(url) + R"("},"type":"image_url"})";
    };
    const std::string gif = picture("data:image/gif;base64,A"),
                      png = picture("data:image/png;base64,AA"),
                      address = picture("https://example.com/a.png");
    const json::value messages =
        parsed(R"([{"role":"user","content":[)" + core::join({png, gif, address}, ",") + "]}]");
    const auto hides = [&](Pictures shown, std::initializer_list<std::string_view> hidden) {
        const std::string left = core::write_sorted(hide_pictures(&messages, shown));
        for (const auto& one : {png, gif, address})
            EXPECT_EQ(core::contains(left, one), std::ranges::find(hidden, one) == hidden.end())
                << one;
    };
    hides(Pictures::UsualOnes, {gif, address});
    hides(Pictures::AllButLargest, {address});
    hides(Pictures::AllButLatest, {address});
    hides(Pictures::OnlyLatest, {png, gif});
}

TEST(Pictures, ARefusalTellsWhichOnesToHide) {
    using List = std::vector<Pictures>;
    const List unusual{Pictures::UsualOnes, Pictures::AllButLatest};
    const List large{Pictures::AllButLargest, Pictures::AllButLatest};
    const struct {
        const char* refusal;
        List then;
    } cases[] = {
        {"messages[1]: unknown variant `image_url`, expected `text`", {Pictures::None}},
        {"Invalid content type. image_url is only supported by certain models.", {Pictures::None}},
        {"No endpoints found that support image input", {Pictures::None}},
        {"At most 0 image(s) may be provided in one request.", {Pictures::None}},
        {"messages[1].content must be a string", {Pictures::None}},
        {"messages.3.content.1.image.source.base64: image exceeds 5 MB maximum", large},
        {"Could not process image", {Pictures::AllButLatest}},
        {"You uploaded an unsupported image. Please use one of the following formats", unusual},
        {"Unsupported MIME type: image/gif", unusual},
        {"image URLs are not supported, send base64", unusual},
        {"the image url is not accepted", unusual},
        {"Fetching images over plain http:// is not supported", unusual},
        {"the vision service is overloaded", {Pictures::AllButLatest}},
        {"the provisioned model does not support it", {}},
        {"At most 1 image(s) may be provided in one request.", {Pictures::OnlyLatest}},
        {"Unexpected role 'user' after role 'tool'", {Pictures::NoneOfTools}},
        {"temperature: must be at most 1", {}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(pictures_after(Pictures::All, c.refusal), c.then) << c.refusal;
    EXPECT_EQ(pictures_after(Pictures::AllButLatest, "Could not process image"),
              List{Pictures::NoneNow});
    EXPECT_EQ(pictures_after(Pictures::None, "Could not process image"), List());
}

TEST(Pictures, StoredFilesAreToldApart) {
    const json::value messages = parsed(R"([{"content":[{"file_id":"a","type":"input_image"},
                                                        {"file_id":"b","type":"input_image"}]}])");
    const auto refused = hidden_pictures(&messages, Pictures::AllButLatest);
    const std::string shown = core::write_sorted(hide_pictures(&messages, refused));
    EXPECT_TRUE(core::contains(shown, R"("file_id":"a")")) << shown;
    EXPECT_FALSE(core::contains(shown, R"("file_id":"b")")) << shown;
}

}  // namespace
}  // namespace ravo::protocol
