#pragma once

#include <sys/stat.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

#include "common/base/descriptor.h"

// Numbers in a file may say anything: every access is checked, and what lies outside reads as nothing or 0.
class CheckedBytes {
public:
    explicit CheckedBytes(std::string_view bytes) : bytes(bytes) {}
    size_t size() const { return bytes.size(); }
    std::string_view part(size_t offset, size_t length) const {
        return offset < bytes.size() ? bytes.substr(offset, length) : std::string_view();
    }
    template <typename Record>
    Record at(size_t offset) const {
        Record record{};
        if (offset <= bytes.size() && bytes.size() - offset >= sizeof record) {
            std::memcpy(&record, bytes.data() + offset, sizeof record);
        }
        return record;
    }
    uint16_t u16(size_t offset) const { return at<uint16_t>(offset); }
    uint32_t u32(size_t offset) const { return at<uint32_t>(offset); }

private:
    std::string_view bytes;
};

// What the file has of the wanted bytes, and never more than a table or a picture of a program can need.
inline std::string ReadProgramBytes(const Descriptor& file, uint64_t offset, uint64_t length) {
    constexpr uint64_t mostBytes = 1 << 20;
    struct stat info {};
    if (fstat(file.get(), &info) != 0 || offset >= static_cast<uint64_t>(info.st_size)) return {};
    std::string bytes(std::min({length, info.st_size - offset, mostBytes}), '\0');
    const ssize_t count = pread(file.get(), bytes.data(), bytes.size(), static_cast<off_t>(offset));
    bytes.resize(count > 0 ? static_cast<size_t>(count) : 0);
    return bytes;
}
