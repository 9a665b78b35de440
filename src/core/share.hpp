// A part of a sum that several threads add to. It is taken away again with this object.
//
// For what is limited for all together, such as the memory that requests may use.
#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

namespace ravo::core {

class Share {
public:
    // The sum must outlive this object.
    explicit Share(std::atomic<std::uint64_t>& sum) : sum_(sum) {}
    Share(Share&& other) noexcept : sum_(other.sum_), part_(std::exchange(other.part_, 0)) {}
    Share& operator=(Share&&) = delete;
    ~Share() { sum_ -= part_; }

    // Returns the new sum.
    std::uint64_t add(std::uint64_t more) {
        part_ += more;
        return sum_ += more;
    }

private:
    std::atomic<std::uint64_t>& sum_;
    std::uint64_t part_ = 0;
};

}  // namespace ravo::core
