#pragma once

#include <unistd.h>

#include <utility>

// Owns an open file descriptor.
class Descriptor {
public:
    Descriptor() = default;
    explicit Descriptor(int number) : number(number) {}
    Descriptor(Descriptor&& other) noexcept : number(other.release()) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        if (this != &other) reset(other.release());
        return *this;
    }
    ~Descriptor() { reset(); }

    int get() const { return number; }
    explicit operator bool() const { return number >= 0; }
    int release() { return std::exchange(number, -1); }
    void reset(int other = -1) {
        if (number >= 0) ::close(number);
        number = other;
    }

private:
    int number = -1;
};
