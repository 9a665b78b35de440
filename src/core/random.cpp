#include "core/random.hpp"

#include <sys/random.h>

#include <stdexcept>

namespace ravo::core {

std::string random_bytes(std::size_t count) {
    std::string bytes(count, '\0');
    if (getentropy(bytes.data(), bytes.size()) != 0)
        throw std::runtime_error("the system gives no random numbers");
    return bytes;
}

std::string new_uuid_digits() {
    std::string bytes = random_bytes(16);
    bytes[6] = (bytes[6] & 0x0F) | 0x40;  // version 4
    bytes[8] = (bytes[8] & 0x3F) | 0x80;  // the variant of RFC 4122
    std::string digits;
    for (const unsigned char byte : bytes) {
        digits += "0123456789abcdef"[byte >> 4];
        digits += "0123456789abcdef"[byte & 15];
    }
    return digits;
}

std::string new_uuid() {
    std::string text = new_uuid_digits();
    for (const std::size_t hyphen : {8, 13, 18, 23}) text.insert(hyphen, 1, '-');
    return text;
}

}  // namespace ravo::core
