// Identifiers and keys that can't be guessed.
#pragma once

#include <string>

namespace ravo::core {

std::string random_bytes(std::size_t count);

// A random UUID (version 4): 36 lower-case characters with hyphens.
std::string new_uuid();
// The same 32 digits without the hyphens.
std::string new_uuid_digits();

}  // namespace ravo::core
