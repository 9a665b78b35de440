// Files that usually hold secrets, by their names: settings with passwords, private keys, and what
// the usual tools keep of a login.
#pragma once

#include <filesystem>

namespace ravo::assistant {

bool usually_holds_secrets(const std::filesystem::path& file);

}  // namespace ravo::assistant
