#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "common/base/descriptor.h"
#include "engine/codecs/read_ahead.h"

// The bytes of an unpacked tar archive, in order. What is skipped in a file is not read.
class TarStream {
public:
    virtual ~TarStream() = default;

    // At least one byte, at most so many; nothing at the end. Valid until the next call.
    std::string_view some(uint64_t most);
    // What comes next; it stays there. Nothing at the end.
    std::string_view ahead();
    // One block, cut short at the end.
    std::string_view block();
    bool skip(uint64_t length);  // false when the end comes first
    uint64_t position() const { return m_at; }
    virtual bool failed() const = 0;                    // the end came from damage, also when more was found behind it
    virtual std::string trouble() const { return {}; }  // why, when the disk is the reason
    // Some programs do not clear their buffer: what stands behind the archive's end in its last record of 10,240 bytes
    // is what stood at the same places of the record before. True when that holds from `at` to the end.
    virtual bool repeatsRecord(uint64_t at) const = 0;
    // At the end: goes on behind a place that cannot be read. False: there is nothing more.
    virtual bool passUnreadable() { return false; }

protected:
    virtual std::string_view more() = 0;           // whole blocks, except at the end
    virtual uint64_t jump(uint64_t) { return 0; }  // how much of it was left out unread

private:
    std::string_view m_rest;
    uint64_t m_at = 0;
};

// A file that holds the archive as it is.
class TarFileStream : public TarStream {
public:
    TarFileStream(std::shared_ptr<const Descriptor> file, uint64_t size);
    bool failed() const override { return m_reason.has_value(); }
    std::string trouble() const override { return m_reason.value_or(""); }
    bool repeatsRecord(uint64_t at) const override;
    bool passUnreadable() override;

protected:
    std::string_view more() override;
    uint64_t jump(uint64_t length) override;

private:
    std::shared_ptr<const Descriptor> m_file;
    std::unique_ptr<char[]> m_buffer;
    size_t m_wanted;  // less after each jump, more when everything is read
    uint64_t m_next = 0, m_size;
    uint64_t m_unreadable = 0;  // bytes that were given up since the last readable ones
    std::optional<std::string> m_reason;
};

// An archive that is decoded while it is read.
class TarDecodedStream : public TarStream {
public:
    explicit TarDecodedStream(std::unique_ptr<ByteSource> source)
        : m_source(std::move(source)), m_ahead(*this->m_source) {}
    bool failed() const override { return m_ahead.failed(); }
    bool repeatsRecord(uint64_t at) const override;

protected:
    std::string_view more() override;

private:
    std::unique_ptr<ByteSource> m_source;
    ReadAhead m_ahead;
    std::string m_before;      // the last bytes of the piece before this one
    std::string_view m_piece;  // of the decoded bytes
    uint64_t m_pieceEnd = 0;
};
