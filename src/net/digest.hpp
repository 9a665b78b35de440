// Digests and signatures of what came over the network.
#pragma once

#include <string>
#include <string_view>

namespace ravo::net {

// 64 hexadecimal digits in lower case.
std::string sha256(std::string_view text);

// Whether an Ed25519 signature in Base64 is that of `message` by the holder of this public key,
// also in Base64.
bool is_signed(std::string_view message, std::string_view signature, std::string_view public_key);

}  // namespace ravo::net
