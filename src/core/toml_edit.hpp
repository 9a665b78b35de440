// Changes single keys and tables in a TOML file that belongs to another program.
//
// Comments, order, line ends and layout of everything else stay byte for byte, and what was set
// and removed again leaves no trace. After each change the new text is read again: unless it says
// exactly what the old one said, but for the change, the change fails and the text stays as it was.
#pragma once

#include <string>
#include <vector>

#include "core/json.hpp"

namespace ravo::core {

// From the outermost table inwards.
using TomlPath = std::vector<std::string>;

class TomlEdit {
public:
    static Result<TomlEdit> open(std::string text);

    const std::string& text() const { return text_; }

    // What the text says; null where it says nothing.
    const json::value* find(const TomlPath& path) const;

    // Replaces the old value. Other values on the way to it become tables.
    Result<void> set(const TomlPath& path, const json::value& value);
    Result<void> remove(const TomlPath& path);
    // Gives a key what it has in `other`, in the same words; removes it when it has nothing there.
    Result<void> copy(const TomlPath& path, const TomlEdit& other);

private:
    TomlEdit(std::string text, json::value tree) : text_(std::move(text)), tree_(std::move(tree)) {}

    Result<void> put(const TomlPath& path, const json::value& value, std::string_view words);
    Result<void> accept(std::string text, json::value expected, const TomlPath& path);

    std::string text_;
    json::value tree_;
};

}  // namespace ravo::core
