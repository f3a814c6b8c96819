#pragma once

#include <cstdint>
#include <string>

#include "sfx/stub/system.h"

// A stretch of a file.
struct Stretch {
    const Input& input;
    uint64_t begin = 0, end = 0;

    uint64_t size() const { return end - begin; }
    // What the stretch has of the bytes from this place in it on; nothing when they cannot be read.
    std::string read(uint64_t at, size_t length) const;
    Stretch part(uint64_t at, uint64_t length = UINT64_MAX) const;  // as far as it lies within
};

// What was appended to a program, without the signature that may follow it.
struct Payload {
    Stretch bytes;
    bool isSigned = false;  // then up to seven zero bytes at the end are only filling
};
Payload PayloadOf(const Input& program);
