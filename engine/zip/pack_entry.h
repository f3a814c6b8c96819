#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <system_error>

#include "engine/codecs/coders.h"
#include "engine/codecs/deflate.h"
#include "engine/frontend/run.h"
#include "engine/zip/encrypt.h"
#include "engine/zip/records.h"
#include "engine/zip/source.h"

// How new entries are packed.
struct ZipPacking {
    uint16_t method = ZipMethodDeflate;
    int level = 6;  // 0 stores; up to 22 for Zstandard
    bool zopfli = false;
    bool office = false;  // as office programs want it: no exact times, every entry of 1980
    bool exactTimes = true;
    bool attributes = true;   // else everything gets a user's normal mode
    bool links = false;       // stored as links, not as what they lead to
    std::string storedNames;  // "*.jpg;*.png;": packed already
    ZipEncryption encryption;
    unsigned threads = 1;
};

// The method that a source gets, as far as its name and kind decide.
uint16_t ZipMethodFor(const ZipPacking& packing, const ZipSource& source, const ZipSourceFile& file);

// Headers for a source; CRC, sizes and place come later.
ZipRecord ZipRecordFor(const ZipPacking& packing, const ZipSource& source, const ZipSourceFile& file, uint16_t method,
                       DosTimes& times);

// An encoder for a method other than stored and Deflate.
std::unique_ptr<ByteSink> ZipEncoder(const ZipPacking& packing, uint16_t method, ByteSink& packed, unsigned threads,
                                     uint64_t size);

// Makes whole entries in memory: for all but large files. One for each thread.
class ZipEntryPacker {
public:
    ZipEntryPacker(EngineRun& run, const ZipPacking& packing)
        : m_run(run),
          m_packing(packing),
          m_deflater(packing.level, packing.zopfli, [&run] { return run.cancelledLately(); }),
          m_file(run) {}

    struct Packed {
        ZipRecord record;      // headerAt counts from the beginning of `bytes`
        uint64_t size = 0;     // of the contents
        bool changed = false;  // the file became longer or shorter while it was read
    };
    // Appends local header, data and what follows it. False: the source cannot be read or the run was cancelled, and
    // nothing is appended.
    bool pack(const ZipSource& source, std::string& bytes, Packed& packed, std::error_code& reason);

    Deflater& deflate() { return m_deflater; }
    char* room(size_t size) {
        if (m_space.size() < size) m_space.resize(size);
        return m_space.data();
    }

private:
    bool readContents(const ZipSource& source, std::string_view& contents, bool& changed, std::error_code& reason);
    std::string_view packContents(std::string_view contents, uint16_t& method);

    EngineRun& m_run;
    const ZipPacking& m_packing;
    Deflater m_deflater;
    DosTimes m_times;
    ZipSourceFile m_file;
    TextSink m_encoded;
    std::string m_space;  // for contents; it only grows
};
