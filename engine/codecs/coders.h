#pragma once

// What the compressors write around their data. Numbers are little-endian.
//
//   Gzip      1F 8B (1F 9E in the earliest versions), 8, flags, time in 4 bytes, effort, system; as the flags say,
//             further fields, a name, a comment and a sum; Deflate data; CRC-32 and size of the contents, 4 bytes each
//   Bzip2     "BZh" and a digit, then blocks that begin at any bit: see bzip2_block.h
//   Xz        FD "7zXZ" 0, then blocks, whose sizes stand in an index at the end
//   Zstd      28 B5 2F FD, then a descriptor, blocks and perhaps a sum
//   Lzma      properties, size of the window in 4 bytes and of the contents in 8, then LZMA data. There is neither a
//             mark nor a sum. A size of all ones: the data tell their end.
//   Compress  1F 9D, then the width of the longest codes in the lower bits of a byte, and LZW codes
//   Pack      1F 1E, the size of the contents in 4 bytes, highest first, a Huffman code, then the data

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "common/files/times.h"
#include "engine/codecs/stream.h"

// The compressors of single streams, shared by all families: packed tarballs, single compressed files, ZIP methods.
enum class StreamCoding { Gzip, Bzip2, Xz, Lzma, Zstd, Compress, Pack };

// Reads what the coder packed; several members or frames behind one another are one stream. Where the format allows it,
// up to `threads` work on it.
std::unique_ptr<ByteSource> MakeDecoder(StreamCoding coding, ByteSource& packed, unsigned threads = 1);

struct EncoderOptions {
    int level = 6;
    unsigned threads = 1;             // formats that allow it are packed on so many
    int64_t size = -1;                // of what is to come, when it is known: then exactly so much must come
    int64_t expected = -1;            // about so much: helps to share the work
    bool zopfli = false;              // gzip only: much slower and a little smaller
    std::function<bool()> isStopped;  // asked by zopfli now and then: true ends its work
    std::string name;                 // gzip only: stored in its header
    FileTime writeTime = NoTime;      // the same
};
// Null for codings that nobody writes any more (compress, pack).
std::unique_ptr<ByteSink> MakeEncoder(StreamCoding coding, ByteSink& packed, const EncoderOptions& options);
