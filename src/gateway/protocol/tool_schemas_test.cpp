#include "gateway/protocol/tool_schemas.hpp"

#include <gtest/gtest.h>

#include "core/testing.hpp"

namespace ravo::protocol {
namespace {

using core::parsed;

TEST(ToolSchemas, ArePlainWhateverTheyWere) {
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
        {"no schema", "true", R"({"type":"string"})"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(core::write_sorted(plain_schema(parsed(c.schema))), c.plain) << c.name;
    const json::value endless = parsed(R"({"$ref":"#/$defs/a","$defs":{"a":{"properties":{
        "left":{"$ref":"#/$defs/a"},"right":{"$ref":"#/$defs/a"}}}}})");
    EXPECT_EQ(plain_schema(endless)["type"], "object");
}

TEST(ToolSchemas, AToolWithoutArgumentsNeedsNone) {
    const json::value tools = parsed(R"([
        {"type":"function","function":{"name":"f","parameters":{"type":"object","properties":{}}}},
        {"name":"g","input_schema":{"properties":{}}}])");
    EXPECT_EQ(core::write_sorted(with_plain_schemas(tools.get_array())),
              R"([{"function":{"name":"f"},"type":"function"},)"
              R"({"input_schema":{"type":"object"},"name":"g"}])");
}

TEST(ToolSchemas, AreNoLongerStrict) {
    const json::value tools = parsed(R"([{"function":{"name":"f","strict":true}},
                                         {"name":"g","strict":true}])");
    EXPECT_EQ(core::write_sorted(with_plain_schemas(tools.get_array())),
              R"([{"function":{"name":"f","strict":false}},{"name":"g","strict":false}])");
}

}  // namespace
}  // namespace ravo::protocol
