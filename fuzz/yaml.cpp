// YAML files of other programs: reading any text must end, and a text that we write must read back
// the same.
#include "takeover/yaml.hpp"

#include "fuzz.hpp"

void ravo::fuzz(std::string_view input) {
    const auto tree = takeover::parse_foreign_yaml(input);
    if (!tree || !(tree->is_array() || tree->is_object())) return;
    const auto text = takeover::write_foreign_yaml(*tree);
    if (!text) return;
    const auto again = takeover::parse_foreign_yaml(*text);
    require(again && *again == *tree, "YAML changes when it is read back", *text);
}
