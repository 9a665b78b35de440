// Computes digests, and checks signatures of data from the network.
#pragma once

#include <openssl/evp.h>

#include <memory>
#include <string>
#include <string_view>

namespace ravo::net {

// For data that is too large for the memory.
class Sha256 {
public:
    Sha256();
    void add(std::string_view piece);
    // Returns the digest as sha256() does. Call this once.
    std::string finish();

private:
    std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context_;
};

// Returns the digest as 64 hexadecimal digits in lower case.
std::string sha256(std::string_view text);

// Returns whether `signature` is a valid Ed25519 signature of `message` for this public key.
// Signature and key are in Base64.
bool is_signed(std::string_view message, std::string_view signature, std::string_view public_key);

// seal() returns 43 characters that only the owner of the key can make. They may stand in addresses
// and headers. is_sealed() returns whether they belong to this message and key.
std::string seal(std::string_view message, std::string_view key);
bool is_sealed(std::string_view message, std::string_view seal, std::string_view key);

}  // namespace ravo::net
