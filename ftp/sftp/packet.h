#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// Packets of SFTP version 3: the length of what follows in 4 bytes, the type in 1, the number of the request that it
// belongs to in 4, and then fields. Numbers have the high byte first, texts their length in 4 bytes in front.

enum class SftpType : uint8_t {
    Init = 1,
    Version = 2,
    Open = 3,
    Close = 4,
    Read = 5,
    Write = 6,
    LinkStat = 7,
    SetStat = 9,
    OpenDir = 11,
    ReadDir = 12,
    Remove = 13,
    MakeDir = 14,
    RemoveDir = 15,
    RealPath = 16,
    Stat = 17,
    Rename = 18,
    ReadLink = 19,
    Status = 101,
    Handle = 102,
    Data = 103,
    Name = 104,
    Attributes = 105,
    Extended = 200,
};

class PacketWriter {
public:
    PacketWriter& u32(uint32_t number) {
        for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(number >> shift);
        return *this;
    }
    PacketWriter& u64(uint64_t number) {
        return u32(static_cast<uint32_t>(number >> 32)).u32(static_cast<uint32_t>(number));
    }
    PacketWriter& text(std::string_view text) {
        u32(static_cast<uint32_t>(text.size())).bytes += text;
        return *this;
    }

    std::string bytes;
};

// What is read beyond the end is zero or empty, and makes the packet broken.
class PacketReader {
public:
    explicit PacketReader(std::string_view bytes) : m_rest(bytes) {}

    uint32_t u32() {
        uint32_t number = 0;
        for (const unsigned char byte : take(sizeof number)) number = number << 8 | byte;
        return number;
    }
    uint64_t u64() {
        const uint64_t high = u32();
        return high << 32 | u32();
    }
    std::string_view text() { return take(u32()); }
    bool isBroken() const { return m_broken; }
    bool atEnd() const { return m_rest.empty(); }

private:
    std::string_view take(size_t count) {
        if (count > m_rest.size()) {
            m_broken = true;
            return m_rest = {};
        }
        const std::string_view taken = m_rest.substr(0, count);
        m_rest.remove_prefix(count);
        return taken;
    }

    std::string_view m_rest;
    bool m_broken = false;
};
