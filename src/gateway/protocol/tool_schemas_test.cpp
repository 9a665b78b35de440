/*
 * Checks how schemas are reduced to plain ones, alone and inside whole tools. The first two tests
 * call `plain_schema` directly, one with a table of small cases and one with a schema that would
 * grow enormously. The other two go through `with_plain_schemas`, which also treats missing
 * arguments and `strict`. All but the size test compare sorted JSON text, so the order of members
 * doesn't matter.
 */
#include "gateway/protocol/tool_schemas.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::protocol {
namespace {

using core::parsed;

TEST(ToolSchemas, EveryInputBecomesAPlainSchema) {
    // The list that contains itself shows where a circle ends. The whole schema is written, then
    // once more for `next`, and the `next` inside that is only `{"type":"object"}`. For references
    // without an end, following stops after ten steps at a part that has no type, which then
    // counts as a string. `gone` is required but isn't a member, so it disappears from `required`.
    const struct {
        const char* name;
        const char* schema;
        const char* plain;
    } cases[] = {
        {"words that few vendors know",
         R"({"$schema":"x","type":"object","additionalProperties":false,"required":["n","gone"],
             "properties":{"n":{"type":"integer","exclusiveMinimum":0,"description":"How many"}}})",
         R"({"properties":{"n":{"description":"How many","type":"integer"}},"required":["n"],)"
         R"("type":"object"})"},
        {"a value that may be missing", R"({"type":["null","string"],"enum":["a","b"]})",
         R"({"enum":["a","b"],"type":"string"})"},
        {"one of several", R"({"anyOf":[{"type":"null"},{"type":"string","enum":["a"]},
                                        {"type":"string"}],"description":"d"})",
         R"({"description":"d","type":"string"})"},
        {"one value", R"({"const":"a"})", R"({"enum":["a"],"type":"string"})"},
        {"a list of anything", R"({"type":"array"})",
         R"({"items":{"type":"string"},"type":"array"})"},
        {"a definition", R"({"items":{"$ref":"#/$defs/a"},"$defs":{"a":{"type":"number"}}})",
         R"({"items":{"type":"number"},"type":"array"})"},
        {"another member, as zod writes it",
         R"({"properties":{"start":{"type":"object","properties":{"line":{"type":"integer"}}},
             "end":{"$ref":"#/properties/start","description":"the last one"}}})",
         R"({"properties":{"end":{"description":"the last one","properties":{"line":)"
         R"({"type":"integer"}},"type":"object"},"start":{"properties":{"line":)"
         R"({"type":"integer"}},"type":"object"}},"type":"object"})"},
        {"a reference to a reference with escaped characters",
         R"({"items":{"$ref":"#/$defs/a"},
             "$defs":{"a":{"$ref":"#/$defs/b~1c%3Cd%3E"},"b/c<d>":{"type":"number"}}})",
         R"({"items":{"type":"number"},"type":"array"})"},
        {"a list that contains itself", R"({"type":"object","properties":{"next":{"$ref":"#"}}})",
         R"({"properties":{"next":{"properties":{"next":{"type":"object"}},"type":"object"}},)"
         R"("type":"object"})"},
        {"references without an end",
         R"({"$ref":"#/$defs/a","$defs":{"a":{"$ref":"#/$defs/b"},"b":{"$ref":"#/$defs/a"}}})",
         R"({"type":"string"})"},
        {"a reference to another document", R"({"$ref":"https://example.com/a"})",
         R"({"type":"string"})"},
        {"no schema", "true", R"({"type":"string"})"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(core::write_sorted(plain_schema(parsed(c.schema))), c.plain) << c.name;
}

// Each definition of this schema contains the next one ten times.
TEST(ToolSchemas, StaySmallWhenTheyReferToThemselvesOften) {
    // The long description makes each definition about 1,300 bytes, so the budget of 1,000,000
    // bytes is used up after fewer than 800 references. Written in full, the last of the eight
    // definitions would appear ten million times.
    const std::string words(1000, 'x');
    std::string schema = R"({"$ref":"#/$defs/0","$defs":{)";
    for (int i = 0; i < 8; ++i) {
        schema += (i ? ",\"" : "\"") + std::to_string(i) + R"(":{"description":")" + words +
                  R"(","properties":{)";
        // Ten members, `a` to `j`, all refer to the next definition. Those of definition 7 refer
        // to an 8 that doesn't exist and become strings.
        for (char name = 'a'; name < 'k'; ++name)
            schema += std::string(name == 'a' ? "\"" : ",\"") + name + R"(":{"$ref":"#/$defs/)" +
                      std::to_string(i + 1) + "\"}";
        schema += "}}";
    }
    const auto plain = core::write_sorted(plain_schema(parsed(schema + "}}")));
    // The budget counts the parts as they were before conversion, so the result may differ from it
    // in size. The limit leaves room for that.
    EXPECT_LT(plain.size(), 2'000'000u);
}

TEST(ToolSchemas, AToolWithoutArgumentsNeedsNone) {
    const json::value tools = parsed(R"([
        {"type":"function","function":{"name":"f","parameters":{"type":"object","properties":{}}}},
        {"name":"g","input_schema":{"properties":{}}}])");
    // Both schemas come out without `properties`. Inside `function` the whole schema is then
    // removed, but `input_schema` stays, and gets its type because `properties` marks it as an
    // object.
    EXPECT_EQ(core::write_sorted(with_plain_schemas(tools.get_array())),
              R"([{"function":{"name":"f"},"type":"function"},)"
              R"({"input_schema":{"type":"object"},"name":"g"}])");
}

TEST(ToolSchemas, AreNoLongerStrict) {
    const json::value tools = parsed(R"([{"function":{"name":"f","strict":true}},
                                         {"name":"g","strict":true}])");
    // `strict` may stand in the function or in the tool itself. It is set to false in both places,
    // not removed.
    EXPECT_EQ(core::write_sorted(with_plain_schemas(tools.get_array())),
              R"([{"function":{"name":"f","strict":false}},{"name":"g","strict":false}])");
}

}  // namespace
}  // namespace ravo::protocol
