// An open file of the operating system. It is closed when its owner is destroyed.
#pragma once

#include <unistd.h>

#include <utility>

namespace ravo::core {

class Descriptor {
public:
    Descriptor() = default;
    explicit Descriptor(int number) : number_(number) {}
    Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        std::swap(number_, other.number_);
        return *this;
    }
    ~Descriptor() { close(); }

    // Returns false when the file could not be opened.
    explicit operator bool() const { return number_ >= 0; }
    int operator*() const { return number_; }

    void close() {
        if (number_ >= 0) ::close(number_);
        number_ = -1;
    }

private:
    int number_ = -1;
};

}  // namespace ravo::core
