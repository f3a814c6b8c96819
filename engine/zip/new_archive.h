#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/frontend/change_plan.h"
#include "engine/frontend/new_archive_file.h"
#include "engine/zip/directory.h"
#include "engine/zip/records.h"

// What an entry's headers shall say from now on; what is not set stays.
struct ZipHeaderChange {
    std::optional<std::string> name;  // UTF-8; a folder's ends in "/"
    std::optional<uint32_t> external;
    std::optional<FileTime> written, created;
};

// The archive that takes the old one's place: it is written beside it, entry by entry, and put there by one rename.
// Until then the old one stays as it is, whatever happens. What is kept is copied, never packed again.
class NewZip {
public:
    explicit NewZip(EngineRun& run);

    // Reads the old archive, when there is one. False: the result says why.
    bool open();
    // The same for whoever moves a program: anything may stand in front, and the old archive may be another file.
    bool openWithAnyPrefix(const std::string& path);
    void judgeNames(const std::string& archive) { m_directory.judgeNames(archive, &m_run); }  // open() does
    bool begin();  // the new one, before anything is kept or added
    bool hasOld() const { return m_exists; }
    const ZipDirectory& old() const { return m_directory; }

    // The old entries, numbered as in the directory.
    uint32_t oldCount() const { return static_cast<uint32_t>(m_places.size()); }
    ZipEntry oldEntry(uint32_t index) const;  // texts lie in the old directory's memory
    std::string_view oldRecord(uint32_t index) const { return m_directory.headers().substr(m_places[index].recordAt); }
    std::string oldComment(uint32_t index) const { return m_directory.commentOn(oldEntry(index), oldRecord(index)); }
    // The local header's own words; they may differ from the directory's.
    struct LocalHeader {
        std::string fixed, name, extra;
        uint64_t dataAt = 0;
    };
    bool readLocal(uint32_t index, LocalHeader& header) const;  // from any thread
    uint64_t oldLength(uint32_t index) const {
        return m_places[index].end - m_places[index].headerAt;
    }  // header and data

    // The next entry of the new archive is this old one, byte for byte or with changed headers.
    bool keep(uint32_t index);
    bool keep(uint32_t index, const ZipHeaderChange& change);

    void rename(uint32_t index, const std::string& path);  // for whoever keeps this one later
    // A new one takes the place of this old one and begins at record.headerAt: its data stay as well aligned.
    void alignLike(uint32_t index, ZipRecord& record) const;

    // The next entry is a new one: write its local header and data, then add what the directory shall say of it.
    NewArchiveFile& out() { return m_file; }
    void add(const ZipRecord& record);

    void setComment(std::string text) { m_comment = std::move(text); }  // else the old one stays

    // Directory, end records, times, and the rename. The answer is the run's code. An archive that has lost its last
    // entry stays as an empty one, or goes with the switch for the newest time.
    int commit();

private:
    struct Place {
        uint64_t headerAt, end, recordAt;  // in the file; where the next entry begins; in the directory
    };
    bool readOld();
    bool placeEntries();
    bool measureEntries();
    void takeNewest(const ZipEntry& entry);
    ZipPackage package() const;

    EngineRun& m_run;
    NewArchiveFile m_file;
    const bool m_isPackage, m_isAligned;  // by its name
    bool m_exists = false;
    ZipDirectory m_directory;
    std::vector<Place> m_places;
    std::unordered_map<uint32_t, uint64_t> m_sizes;     // of old entries whose headers tell only the lower half
    std::unordered_map<uint32_t, std::string> m_names;  // new ones of old entries
    std::string m_records;                              // the new directory
    uint64_t m_entries = 0;
    std::optional<std::string> m_comment;
    ZipTimes m_times;
    FileTime m_newest = NoTime;
};

// The old entries as plans are made from them; the archive must stay as long.
OldEntries ZipOldEntries(const NewZip& zip);
