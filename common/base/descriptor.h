/*
 * Closes a file descriptor when its owner goes; a move leaves -1 behind in the source, so that
 * just one object closes the number.
 */
#pragma once

#include <unistd.h>

#include <utility>

// Owns an open file descriptor.
class Descriptor {
public:
    Descriptor() = default;
    explicit Descriptor(int number) : m_number(number) {}
    Descriptor(Descriptor&& other) noexcept : m_number(other.release()) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        if (this != &other) reset(other.release());
        return *this;
    }
    ~Descriptor() { reset(); }

    int get() const { return m_number; }
    explicit operator bool() const { return m_number >= 0; }
    int release() { return std::exchange(m_number, -1); }
    // The old number is closed first, so the new one must not be the same.
    void reset(int other = -1) {
        if (m_number >= 0) ::close(m_number);
        m_number = other;
    }

private:
    int m_number = -1;
};
