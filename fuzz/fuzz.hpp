// What the fuzz targets share.
//
// A target is one function, `fuzz`, that gets any bytes and must come back. What it finds wrong
// beyond crashes it says with `require`. libFuzzer makes up the bytes: fuzz/run.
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

// Choices that are random but the same for the same input, so that a finding can be repeated.
inline std::minstd_rand dice(std::string_view input) {
    return std::minstd_rand(std::hash<std::string_view>()(input));
}

// `input` as a network might deliver it.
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
