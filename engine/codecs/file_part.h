#pragma once

#include <cstdint>
#include <system_error>

#include "common/files/times.h"
#include "engine/codecs/stream.h"

constexpr size_t DiskPage = 4096;  // what the system reads or fails to read at a time
// Like pread(), but goes up to the very place that the disk cannot read.
ptrdiff_t ReadSome(int file, uint64_t at, char* buffer, size_t room);
// The same for a place in front of the file's end. No bytes are an error there (-1), unless the file has become
// shorter: a disk in a network may tell of an end where only the connection has ended.
ptrdiff_t ReadBeforeEnd(int file, uint64_t at, char* buffer, size_t room);
// Reads all of [at, at + length) of a file; false when the file ends before or cannot be read. Several threads may read
// through one descriptor.
bool ReadAt(int file, uint64_t at, char* buffer, size_t length);
// The same as far as the file goes and can be read; gives how much that was.
size_t ReadUpTo(int file, uint64_t at, char* buffer, size_t length);

// Whether the file has been written to since it was like that. Reading a large one takes a while, and what was read may
// then be a state in which it never was.
bool IsChanged(int file, uint64_t size, FileTime writeTime);
bool IsChanged(const std::string& path, uint64_t size, FileTime writeTime);  // false when it has gone
// Whether the file goes on behind that place. One that was read at once is whole when it does not.
bool GoesOnAt(int file, uint64_t at);
// For a file that was empty, so that nothing of it was read.
bool HasContents(const std::string& path);

// A stretch of a file as a source.
class FilePart : public ByteSource {
public:
    FilePart(int file, uint64_t at, uint64_t length) : m_file(file), m_at(at), m_left(length) {}
    ptrdiff_t read(char* buffer, size_t room) override;  // negative also when the file ends before the part does
    std::string trouble() const override;                // why the disk gives no more; else nothing

private:
    int m_file;
    uint64_t m_at, m_left;
    std::error_code m_reason;
};
