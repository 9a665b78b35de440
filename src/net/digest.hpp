// Digests and signatures of what came over the network.
#pragma once

#include <memory>
#include <string>
#include <string_view>

struct evp_md_ctx_st;

namespace ravo::net {

// 64 hexadecimal digits in lower case.
std::string sha256(std::string_view text);

// The same for what comes in pieces.
class Sha256 {
public:
    Sha256();
    void add(std::string_view piece);
    std::string finish();

private:
    std::unique_ptr<evp_md_ctx_st, void (*)(evp_md_ctx_st*)> state_;
};

// Whether an Ed25519 signature in Base64 is that of `message` by the holder of this public key,
// also in Base64.
bool is_signed(std::string_view message, std::string_view signature, std::string_view public_key);

// 43 characters, fit for addresses and headers, that can't be made without the key. The other
// tells whether they belong to this message and key.
std::string seal(std::string_view message, std::string_view key);
bool is_sealed(std::string_view message, std::string_view seal, std::string_view key);

}  // namespace ravo::net
