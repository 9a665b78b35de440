/*
 * Checks how single items of a Responses input come out as Chat messages, by comparing their
 * sorted JSON. One table covers the item types, followed by the few items that give no message.
 * The other tests cover pictures and documents in messages and tool results, and the warning for
 * parts that Chat cannot carry.
 */
#include "gateway/protocol/responses_input.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::protocol {
namespace {

// Some cases differ in small ways on purpose. The role "developer" turns into "system" only when
// the item has a type. Parts of a message are joined with line breaks ("a\nb\n"), but those of a
// developer_message without them ("ab"). A function_call without members still gives a full call,
// with the name "function", the id "call" and the arguments "{}". The types shell_call_output,
// new_call, note and search_call have no rule of their own and take the general path, which ends
// with the whole item as text.
TEST(ResponsesInput, EveryItemBecomesAMessage) {
    const struct {
        const char *item, *message;
    } cases[] = {
        {R"("hi")", R"({"content":"hi","role":"user"})"},
        {"42", R"({"content":"42","role":"user"})"},
        {R"({"type":"message","role":"developer","content":[{"text":"a"},"b",{"text":""}]})",
         R"({"content":"a\nb\n","role":"system"})"},
        {R"({"role":"developer","content":null})", R"({"content":null,"role":"developer"})"},
        {R"({"role":"tool","tool_call_id":"c","content":"ok"})",
         R"({"content":"ok","role":"tool","tool_call_id":"c"})"},
        {R"({"type":"function_call","call_id":"c1","name":"run","arguments":{"x":1,"a":2}})",
         R"({"content":null,"role":"assistant","tool_calls":[{"function":{"arguments":"{\"x\":1,\"a\":2}","name":"run"},"id":"c1","type":"function"}]})"},
        {R"({"type":"function_call"})",
         R"({"content":null,"role":"assistant","tool_calls":[{"function":{"arguments":"{}","name":"function"},"id":"call","type":"function"}]})"},
        {R"({"type":"custom_tool_call","call_id":"c2","name":"apply_patch","input":"*** Begin"})",
         R"({"content":null,"role":"assistant","tool_calls":[{"function":{"arguments":"{\"input\":\"*** Begin\"}","name":"apply_patch"},"id":"c2","type":"function"}]})"},
        {R"({"type":"function_call_output","call_id":"c1","output":{"ok":true}})",
         R"({"content":"{\"ok\":true}","role":"tool","tool_call_id":"c1"})"},
        {R"({"type":"tool_search_call","call_id":"s","execution":"client","arguments":{"query":"x"}})",
         R"({"content":null,"role":"assistant","tool_calls":[{"function":{"arguments":"{\"query\":\"x\"}","name":"tool_search"},"id":"s","type":"function"}]})"},
        {R"({"type":"tool_search_output","call_id":"s","tools":[{"type":"namespace","name":"a","tools":[
             {"type":"function","name":"x"},{"type":"function","name":"y"}]}]})",
         R"({"content":"Loaded tools: a__x, a__y","role":"tool","tool_call_id":"s"})"},
        {R"({"type":"developer_message","content":[{"text":"a"},{"text":"b"}]})",
         R"({"content":"ab","role":"system"})"},
        {R"({"type":"shell_call_output","call_id":"c3","output":"done"})",
         R"({"content":"done","role":"tool","tool_call_id":"c3"})"},
        {R"({"type":"new_call","name":"n","input":"text"})",
         R"({"content":null,"role":"assistant","tool_calls":[{"function":{"arguments":"{\"input\":\"text\"}","name":"n"},"id":"call","type":"function"}]})"},
        {R"({"type":"local_shell_call","call_id":"c4","action":{"command":["ls"],"type":"exec"}})",
         R"({"content":null,"role":"assistant","tool_calls":[{"function":{"arguments":"{\"command\":[\"ls\"],\"type\":\"exec\"}","name":"local_shell"},"id":"c4","type":"function"}]})"},
        {R"({"type":"image_generation_call","id":"ig","result":"iVBORw0KGgo"})",
         R"({"content":"[image not shown to this model]","role":"assistant"})"},
        {R"({"type":"note","result":"seen"})", R"({"content":"seen","role":"user"})"},
        {R"({"type":"search_call","status":"completed","id":"s1"})",
         R"({"content":"{\"id\":\"s1\",\"status\":\"completed\",\"type\":\"search_call\"}","role":"user"})"},
    };
    for (const auto& c : cases) {
        const auto message = normalize_response_item(core::parsed(c.item));
        // Stops the test here, because the next line would read an empty optional.
        ASSERT_TRUE(message) << c.item;
        EXPECT_EQ(core::write_sorted(*message), c.message);
    }
    // These items have nothing but a type. That matters for two of them: "instructions" with a
    // text and "tool_search_output" with a call_id would give a message.
    for (const char* type :
         {"reasoning", "item_reference", "additional_tools", "tool_search_output", "instructions"})
        EXPECT_FALSE(normalize_response_item(json::object{{"type", type}})) << type;
    // The type is unknown and the only content is encrypted, so there is nothing that a model
    // could read.
    EXPECT_FALSE(normalize_response_item({{"type", "compaction"}, {"encrypted_content", "gAAA"}}));
}

// The order of the parts must survive. In the first case, "a" stands alone because a picture
// follows it, while "b" is joined with the note for the image that has only a file_id. In the last
// case all parts are text, so the content is one string and not an array, and the unknown part
// "news" is written out as JSON.
TEST(ResponsesInput, PicturesAndDocumentsGoAlong) {
    const struct {
        const char *item, *content;
    } cases[] = {
        {R"({"type":"message","content":[{"type":"input_text","text":"a"},
             {"type":"input_image","image_url":"data:1"},{"type":"input_text","text":"b"},
             {"type":"input_image","file_id":"f"},
             {"type":"input_file","filename":"n","file_data":"data:2"}]})",
         R"([{"text":"a","type":"text"},{"image_url":{"url":"data:1"},"type":"image_url"},)"
         R"({"text":"b\n[image not shown to this model]","type":"text"},)"
         R"({"file":{"file_data":"data:2","filename":"n"},"type":"file"}])"},
        {R"({"type":"function_call_output","call_id":"c","output":[
             {"type":"input_image","image_url":"data:1"},{"type":"input_text","text":"a"}]})",
         R"([{"image_url":{"url":"data:1"},"type":"image_url"},{"text":"a","type":"text"}])"},
        {R"({"type":"function_call_output","call_id":"c","output":[
             {"type":"input_text","text":"a \"b\""},{"type":"news","id":1}]})",
         R"("a \"b\"\n{\"id\":1,\"type\":\"news\"}")"},
    };
    // Only the content is compared, in its JSON form. A plain string therefore shows its quotation
    // marks and cannot be mistaken for an array of parts.
    for (const auto& c : cases)
        EXPECT_EQ(core::write_sorted(normalize_response_item(core::parsed(c.item))->at("content")),
                  c.content);
}

TEST(ResponsesInput, WhatChatCannotTakeIsNotDroppedInSilence) {
    // Must exist before the conversion runs, so that it catches the warning.
    const core::LogCapture log;
    // The audio part is the only one, so the content ends up empty, but the message itself stays.
    EXPECT_EQ(*normalize_response_item(
                  core::parsed(R"({"type":"message","content":[{"type":"input_audio"}]})")),
              core::parsed(R"({"content":"","role":"user"})"));
    // The warning has to name the type of the lost part, so that the log shows what the model
    // didn't get.
    EXPECT_TRUE(log.has("part=input_audio"));
}

}  // namespace
}  // namespace ravo::protocol
