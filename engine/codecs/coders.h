#pragma once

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
