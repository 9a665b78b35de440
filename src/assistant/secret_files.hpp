// Tells by the name of a file whether it usually holds secrets. Such files are settings with
// passwords, private keys, and files in which common tools store logins.
#pragma once

#include <filesystem>

namespace ravo::assistant {

bool usually_holds_secrets(const std::filesystem::path& file);

}  // namespace ravo::assistant
