#pragma once

#include <memory>
#include <string>
#include <vector>

#include "common/base/descriptor.h"
#include "engine/zip/new_archive.h"
#include "engine/zip/pack_entry.h"

// The entries of a new archive, in order: an old one that stays, or a source.
struct ZipStep {
    static constexpr uint32_t None = UINT32_MAX;
    uint32_t keep = None, source = None;
};

// Packs on all processors and writes in order, with bounded memory: small files in batches, large ones in blocks. What
// cannot be read is in the run's failures, and an old entry that it would have replaced stays.
class ZipPacker {
public:
    ZipPacker(EngineRun& run, NewZip& zip, const ZipPacking& packing, const std::vector<ZipSource>& sources);
    ~ZipPacker();

    bool write(const std::vector<ZipStep>& steps);  // false: cancelled or broken off
    uint32_t written() const { return m_count; }    // sources that are in the archive now

private:
    // A large file on its way; its blocks are packed side by side.
    struct Large;
    struct Unit {
        enum Kind : uint8_t { Keep, Batch, Block, Stream } kind;
        uint32_t from, to;  // steps
        uint32_t block = 0;
        std::shared_ptr<Large> large = {};
    };
    struct Piece {
        std::string bytes;
        std::vector<ZipEntryPacker::Packed> entries;
        std::vector<std::error_code> reasons;  // one for each step; set: nothing was packed
        uint32_t crc = 0;
        uint64_t size = 0;
    };

    void plan(const std::vector<ZipStep>& steps);
    void make(const Unit& unit, ZipEntryPacker& packer, Piece& piece);
    void makeBatch(const Unit& unit, ZipEntryPacker& packer, Piece& piece);
    void makeBlock(const Unit& unit, ZipEntryPacker& packer, Piece& piece);
    bool take(const Unit& unit, Piece& piece);
    bool takeBatch(const Unit& unit, Piece& piece);
    bool takeBlock(const Unit& unit, Piece& piece);
    bool takeStream(const Unit& unit);
    bool begin(Large& large);
    bool append(Large& large, std::string_view bytes);
    bool finish(Large& large);
    bool refuse(const ZipSource& source, const std::error_code& reason);
    void tell(const ZipSource& source, bool folder, uint64_t size, bool changed);

    EngineRun& m_run;
    NewZip& m_zip;
    const ZipPacking& m_packing;
    const std::vector<ZipSource>& m_sources;
    const std::vector<ZipStep>* m_steps = nullptr;
    std::vector<Unit> m_units;
    uint32_t m_count = 0;
};
