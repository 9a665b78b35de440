// Shared by all fuzz targets.
//
// A target is one function, `fuzz`. It gets any bytes and must always return. It reports wrong
// results with `require`. fuzz/run starts the targets with libFuzzer, which makes up the bytes.
#pragma once

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>
#include <string_view>
#include <vector>

namespace ravo {

void fuzz(std::string_view input);

inline void require(bool holds, std::string_view what, std::string_view seen = {}) {
    if (holds) return;
    std::fprintf(stderr, "WRONG: %.*s\n%.*s\n", int(what.size()), what.data(), int(seen.size()),
                 seen.data());
    std::abort();
}

// Returns random numbers that are always the same for the same input, so that a failure can be
// repeated.
inline std::minstd_rand dice(std::string_view input) {
    return std::minstd_rand(std::hash<std::string_view>()(input));
}

// Cuts `input` into pieces, as a network might do.
inline std::vector<std::string_view> cut(std::string_view input) {
    auto random = dice(input);
    std::vector<std::string_view> pieces;
    while (!input.empty()) {
        const auto longest = random() % 2 ? 3 : input.size();
        pieces.push_back(input.substr(0, 1 + random() % longest));
        input.remove_prefix(pieces.back().size());
    }
    return pieces;
}

}  // namespace ravo

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    ravo::fuzz({reinterpret_cast<const char*>(data), size});
    return 0;
}
