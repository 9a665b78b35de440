// Memory for the values of one text. A coding agent's conversation has thousands of them: it is
// faster to ask for a few large pieces, and to give them back, than for each value by itself.
//
// Once the text is read, the pieces are left alone. Values that are changed or copied later get
// memory of their own, on any thread.
#pragma once

#include <algorithm>
#include <boost/json/memory_resource.hpp>
#include <functional>
#include <memory>
#include <new>
#include <utility>
#include <vector>

namespace ravo::core {

class ValueMemory : public boost::json::memory_resource {
public:
    // `reading` becomes false when the text is read.
    explicit ValueMemory(std::shared_ptr<const bool> reading) : reading_(std::move(reading)) {}

private:
    struct Piece {
        std::unique_ptr<char[]> begin;
        std::size_t size;
    };

    void* do_allocate(std::size_t size, std::size_t alignment) override {
        if (!*reading_) return ::operator new(size);
        if (!std::align(alignment, size, free_, free_size_)) add_piece(size);
        free_size_ -= size;
        return std::exchange(free_, static_cast<char*>(free_) + size);
    }

    void do_deallocate(void* memory, std::size_t, std::size_t) override {
        const auto holds = [at = static_cast<char*>(memory)](const Piece& piece) {
            return std::greater_equal<>()(at, piece.begin.get()) &&
                   std::less<>()(at, piece.begin.get() + piece.size);
        };
        // Most values are in the last pieces, which are the largest.
        if (std::none_of(pieces_.rbegin(), pieces_.rend(), holds)) ::operator delete(memory);
    }

    bool do_is_equal(const memory_resource& other) const noexcept override {
        return this == &other;
    }

    void add_piece(std::size_t needed) {
        constexpr std::size_t kFirst = 4096;
        const std::size_t size =
            std::max(needed, pieces_.empty() ? kFirst : 2 * pieces_.back().size);
        pieces_.push_back({std::make_unique_for_overwrite<char[]>(size), size});
        free_ = pieces_.back().begin.get();
        free_size_ = size;
    }

    const std::shared_ptr<const bool> reading_;
    std::vector<Piece> pieces_;
    void* free_ = nullptr;
    std::size_t free_size_ = 0;
};

}  // namespace ravo::core
