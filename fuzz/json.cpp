// JSON that is read and written must stay the same, and everything that we accept must be valid for
// other readers.
#include "core/json.hpp"

#include <boost/json/parse.hpp>

#include "core/text.hpp"
#include "fuzz.hpp"

using namespace ravo;

void ravo::fuzz(std::string_view input) {
    const auto value = core::parse_json(input);
    boost::system::error_code error;
    json::parse_options options;
    options.max_depth = 128;
    const auto theirs = json::parse(input, error, {}, options);
    // The other reader treats some numbers differently: those that no double can hold, and those
    // with a very long exponent.
    const bool odd_number = error == json::error::exponent_overflow ||
                            (!value && core::contains(value.error().message, "out of range"));
    // Only our reader accepts half of a surrogate pair, and not in files of other programs.
    const auto foreign = core::parse_foreign_json(input);
    const bool half_character =
        !foreign && core::contains(foreign.error().message, "half a character");
    require(value.has_value() == !error || odd_number || half_character,
            "only one reader takes this");

    using Write = std::string (*)(const json::value&);
    if (value)
        for (Write write : {Write(core::write_sorted), core::write_compact, core::write_pretty}) {
            const std::string text = write(*value);
            const auto again = core::parse_json(text);
            require(again && write(*again) == text, "JSON changes when it is read back", text);
            require(core::is_utf8(text), "JSON is no UTF-8", text);
        }

    if (foreign) {
        const std::string text = core::write_foreign_json(*foreign);
        const auto again = core::parse_foreign_json(text);
        require(again && core::write_foreign_json(*again) == text,
                "foreign JSON changes when it is read back", text);
    }
}
