// JSON: what is read and written comes back the same.
#include "core/json.hpp"

#include "core/text.hpp"
#include "fuzz.hpp"

using namespace ravo;

void ravo::fuzz(std::string_view input) {
    using Write = std::string (*)(const json::value&);
    if (const auto value = core::parse_json(input))
        for (Write write : {Write(core::write_sorted), core::write_compact, core::write_pretty}) {
            const std::string text = write(*value);
            const auto again = core::parse_json(text);
            require(again && write(*again) == text, "JSON changes when it is read back", text);
            require(core::is_utf8(text), "JSON is no UTF-8", text);
        }

    if (const auto foreign = core::parse_foreign_json(input)) {
        const std::string text = core::write_foreign_json(*foreign);
        const auto again = core::parse_foreign_json(text);
        require(again && core::write_foreign_json(*again) == text,
                "foreign JSON changes when it is read back", text);
    }
}
