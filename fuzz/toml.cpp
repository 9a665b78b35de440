// TOML: a value must stay the same when it is written and read again. An edit of another program's
// file must only change the lines that it needs.
#include "core/toml.hpp"
#include "core/text.hpp"
#include "core/toml_edit.hpp"
#include "fuzz.hpp"
#include "settings/config_store.hpp"

using namespace ravo;

namespace {

// Returns the path of a value in the file, or a new path beside one.
core::TomlPath pick_path(const json::value& tree, std::minstd_rand& random) {
    core::TomlPath path;
    const json::value* at = &tree;
    while (const auto* table = core::as_object(at)) {
        if (table->empty() || random() % 4 == 0) break;
        const auto& member = *(table->begin() + random() % table->size());
        path.emplace_back(member.key());
        at = &member.value();
    }
    if (path.empty() || (at->is_object() && random() % 2))
        path.push_back(random() % 2 ? "new" : "a new.one");
    return path;
}

void check_edit(const std::string& text, std::minstd_rand& random) {
    auto edit = core::TomlEdit::open(text).value();
    const auto before = edit;
    static const json::value kValues[] = {1, "a\nb\"", true, json::array{1, "x"},
                                          json::object{{"k", "v"}}};
    const auto path = pick_path(*core::parse_toml(text), random);
    const bool is_new = !before.find(path);
    const json::value& value = kValues[random() % std::size(kValues)];
    if (!edit.set(path, value)) {
        require(edit.text() == text, "a failed edit leaves traces", edit.text());
        return;
    }
    require(edit.find(path), "a value that was set is missing", edit.text());
    const std::string with_value = edit.text();
    if (!edit.copy(path, before)) return;
    // Two differences are allowed: the header of a table that was created for a single key, and
    // missing white space in "{ }".
    const auto words = [](const std::string& text) {
        return core::replace_all(core::replace_all(text, " ", ""), "\t", "");
    };
    if (is_new && (path.size() == 1 || value.is_object()))
        require(words(edit.text()) == words(text), "what was removed leaves traces", with_value);
}

}  // namespace

void ravo::fuzz(std::string_view input) {
    const auto tree = core::parse_toml(input);
    if (!tree) return;
    const std::string text = core::write_toml_tree(tree->get_object());
    const auto again = core::parse_toml(text);
    require(again && core::write_toml_tree(again->get_object()) == text,
            "TOML changes when it is read back", text);

    auto random = dice(input);
    check_edit(std::string(input), random);

    if (auto config = core::read_toml<settings::AppConfig>(input)) {
        settings::normalize_config(*config);
        const std::string saved = core::write_toml(*config);
        auto loaded = core::read_toml<settings::AppConfig>(saved);
        require(bool(loaded), "settings that can't be read again", saved);
        settings::normalize_config(*loaded);
        require(core::write_toml(*loaded) == saved, "settings change when they are saved", saved);
    }
}
