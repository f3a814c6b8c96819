#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

// Bytes that are read in order: a part of a file, or what a decoder makes of another source.
class ByteSource {
public:
    virtual ~ByteSource() = default;
    // Up to `room` bytes; 0 at the end, negative when the data is damaged or cannot be read: see trouble().
    virtual ptrdiff_t read(char* buffer, size_t room) = 0;
    virtual std::string trouble() const { return {}; }
    // After a failure: what was read is whole and has passed its checks. Only what follows makes no sense.
    virtual bool isWholeSoFar() const { return false; }
};

// Bytes in memory as a source.
class MemorySource : public ByteSource {
public:
    explicit MemorySource(std::string_view bytes) : m_bytes(bytes) {}
    ptrdiff_t read(char* buffer, size_t room) override {
        const size_t length = m_bytes.copy(buffer, room);
        m_bytes.remove_prefix(length);
        return static_cast<ptrdiff_t>(length);
    }

private:
    std::string_view m_bytes;
};

// Bytes that were taken from a source already, then what it still has.
class PrefixedSource : public ByteSource {
public:
    PrefixedSource(std::string taken, ByteSource& rest) : m_taken(std::move(taken)), m_rest(rest) {}
    ptrdiff_t read(char* buffer, size_t room) override {
        if (m_at == m_taken.size()) return m_rest.read(buffer, room);
        const size_t length = m_taken.copy(buffer, room, m_at);
        m_at += length;
        return static_cast<ptrdiff_t>(length);
    }
    std::string trouble() const override { return m_rest.trouble(); }
    std::string_view unread() const { return std::string_view(m_taken).substr(m_at); }  // of what was taken

private:
    std::string m_taken;
    size_t m_at = 0;
    ByteSource& m_rest;
};

// Bytes that are written in order: a file, or an encoder in front of another sink.
class ByteSink {
public:
    virtual ~ByteSink() = default;
    virtual bool write(std::string_view bytes) = 0;
    virtual bool finish() { return true; }  // nothing comes any more
    virtual std::string trouble() const { return {}; }
};

// Keeps what is written in memory.
class TextSink : public ByteSink {
public:
    bool write(std::string_view bytes) override {
        text += bytes;
        return true;
    }
    std::string text;
};
