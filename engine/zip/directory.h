#pragma once

// A ZIP archive: the entries with their local headers, then the directory of central headers (both in entry.h), then
// the end record, which leads to it. Numbers are little-endian.
//
//   end record  that of ZIP64  bytes
//            0              0      4  "PK\5\6", "PK\6\6"
//                           4     12  length and versions, which nobody needs
//            4             16   2, 4  number of this volume
//            6             20   2, 4  number of the one in which the directory begins
//            8             24   2, 8  entries in this volume
//           10             32   2, 8  all entries
//           12             40   4, 8  size of the directory
//           16             48   4, 8  its place
//           20                     2  length of the comment, which follows
//
// A number that is too large is all ones in the end record and stands in that of ZIP64. A locator of 20 bytes right in
// front of the end record leads to that one: "PK\6\7", at 8 its place. Places count from the beginning of their volume.
//
// What real archives do otherwise:
// - A program or anything else stands in front, and the places count from the file's beginning or from the archive's.
// - macOS writes long archives without the ZIP64 records, so that only the lower halves of their numbers are known.
// - Windows packages and what Info-ZIP packs from a pipe have those records without need.
// - Firefox has the directory in front of the entries, where it is read first, and the end record behind both.
// - The mark in front of a first volume, "PK\7\10", stays there when the volumes become one file.

#include <algorithm>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <system_error>

#include "engine/zip/entry.h"
#include "engine/zip/volumes.h"

// An open ZIP archive and its table of entries. The central directory is read in one piece and stays as it is in
// memory; entries are parsed from it when they are needed. Where it is lost or damaged, one is made from the local
// headers, so nobody else has to care.
class ZipDirectory {
public:
    using Cancelled = std::function<bool()>;

    bool open(const std::string& path, std::error_code& reason);
    void close() { m_archive.close(); }  // the file: what was read of it stays
    // False when nothing of a ZIP archive was found, or the search was cancelled.
    bool read(const Cancelled& cancelled);
    // The entries of a split archive can be read only after this. False: a volume is missing.
    bool openVolumes(const ZipVolumes::Ask& ask, const Cancelled& cancelled);

    const ZipVolumes& bytes() const { return m_archive; }
    int file() const { return m_archive.file(); }
    uint64_t fileSize() const { return m_archive.size(); }
    bool readAt(uint64_t at, char* buffer, size_t size) const { return m_archive.readAt(at, buffer, size); }
    std::string_view headers() const { return m_memory; }
    // The next entry of `rest`, which begins as headers(). False at the end.
    bool next(std::string_view& rest, ZipEntry& entry) const;
    void judgeNames(const std::string& path, EngineRun* run);                     // see JudgeNames
    const NameCoding& names() const { return m_coding; }                          // also for comments
    std::string commentOn(const ZipEntry& entry, std::string_view record) const;  // in UTF-8

    uint64_t dataEnd() const { return m_end; }        // no entry's data goes beyond this
    uint64_t end() const { return m_fileEnd; }        // of all that belongs to the archive
    bool hasDirectory() const { return m_isStored; }  // else it was made from the local headers
    uint32_t volumes() const { return std::max(m_lastDisk + 1, static_cast<uint32_t>(m_archive.count())); }
    // macOS writes long archives without long numbers. Where an entry stands is found again, but of its size only the
    // lower half is known.
    bool sizesAreCut() const { return m_cutNumbers; }
    // Whether the entries follow the directory. No change keeps that order.
    bool isInFront() const { return m_isInFront; }
    // Whether another ZIP archive stands in front, as when both were only joined. Nobody sees its entries.
    bool followsAnother() const { return m_shift > 0 && hasMark(0, ZipLocalMark) && isArchiveEnd(m_shift); }
    // Whether another one begins behind this one, whose end is lost or does not count. Nobody sees its entries either.
    bool precedesAnother() const;
    const std::string& comment() const { return m_remark; }
    // Whether so many entries are all there are and no damage was seen. Some writers keep only 16 bits of the number.
    bool complete(uint64_t found) const { return m_whole && areAll(found); }

private:
    struct EndRecord;
    bool areAll(uint64_t found) const { return found == m_entries || found % 65536 == m_entries; }
    bool isArchiveEnd(uint64_t place) const;  // whether an end record with its comment goes up to there
    bool findEnd(const Cancelled& cancelled);
    void replaceDamaged(const Cancelled& cancelled);
    bool readEnd(uint64_t at, std::string_view record);
    bool findWithoutEnd(const Cancelled& cancelled);
    bool endsAt(const ZipEntry& entry, uint64_t place) const;
    bool hasOwnHeader(const ZipEntry& entry) const;  // whether one of that name stands at its place
    bool countsFromFile() const;
    bool readZip64(uint64_t at, EndRecord& record) const;
    bool hasMark(uint64_t at, uint32_t mark) const;
    bool load(uint64_t at, uint64_t size);
    bool placeEntries();
    bool beginsAnew() const;  // whether a download that broke off was appended again from its beginning
    bool restoreNumbers();

    ZipVolumes m_archive;
    uint64_t m_entries = 0, m_end = 0, m_fileEnd = 0, m_shift = 0;
    uint64_t m_unloaded = 0;  // bytes that may still be taken for a directory
    uint32_t m_lastDisk = 0;
    bool m_isStored = false, m_whole = true, m_joined = false, m_cutNumbers = false, m_isInFront = false;
    NameCoding m_coding;
    std::string m_remark, m_memory;
    std::string m_ownName;  // the archive's, without its extension
};
