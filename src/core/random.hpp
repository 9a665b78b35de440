// Creates ids and keys that can't be guessed.
#pragma once

#include <string>

namespace ravo::core {

std::string random_bytes(std::size_t count);

// Returns a random UUID (version 4): 36 characters in lower case, with hyphens.
std::string new_uuid();
// Returns a random UUID without hyphens: 32 digits.
std::string new_uuid_digits();

}  // namespace ravo::core
