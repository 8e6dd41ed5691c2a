#pragma once

#include <unistd.h>

#include <utility>

namespace korvel {

// Owns an open file, pipe or socket. The destructor closes it.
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

    void close() {
        if (number_ >= 0) ::close(std::exchange(number_, -1));
    }

    // Returns the descriptor's number without closing it. The caller then has to close it.
    int release() { return std::exchange(number_, -1); }

    explicit operator bool() const { return number_ >= 0; }
    int number() const { return number_; }

 private:
    int number_ = -1;
};

}  // namespace korvel
