// Memory for the values of one JSON text. A coding agent's conversation has thousands of values. A
// few large pieces of memory for all of them are faster than one small piece for each.
//
// Only reading the text uses these pieces. Values that are changed or copied later get ordinary
// memory, so any thread may change them.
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
    // `reading` must become false as soon as the text has been read.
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
        // Searches backwards, because the last pieces are the largest and hold most values.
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
