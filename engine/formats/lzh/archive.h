#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>

#include "common/base/descriptor.h"
#include "engine/formats/lzh/header.h"

inline constexpr const char* DataBehindLzhText = "書庫の後ろに別のデータがあります。";

// An open LZH archive, walked from header to header.
//
// It ends with a zero byte, or where its file does. Old programs and transfers fill up the last block behind that.
// Something else may follow the zero byte, too, as long as no header is found in it. Whatever else stands where a
// header is due is damage, and the walk goes on with the next sound header.
class LzhArchive {
public:
    // How the walk ended: soundly, or the first damage that it met. Unmarked: without the zero byte. All known programs
    // write it, so members may be missing, but nothing says that there were any.
    enum class End { Marked, Followed, Unmarked, Damaged, Unsupported, Suspicious, Cut };

    bool open(const std::string& path, std::error_code& reason);
    void close() { m_archive.reset(); }  // what was read of it stays
    // The first header stands at `begin`. False when there is none.
    bool start(uint64_t begin);
    // Names without a mark are read as JudgeNames says, from the first of them on. Otherwise each is judged by itself.
    void judgeNames(EngineRun& run);
    // False at the end: see end().
    bool next(LzhHeader& header);

    End end() const { return m_ending; }
    std::string endText() const;  // what is damaged, in the user's words; empty when nothing is
    int file() const { return m_archive.get(); }
    uint64_t fileSize() const { return m_length; }
    FileTime writeTime() const { return m_written; }
    uint64_t begin() const { return m_first; }
    bool hasJapaneseNames() const { return m_names.coding.codePage() == 932; }  // as far as they have no mark

private:
    std::string_view bytesAt(uint64_t place, size_t wanted);  // fewer at the end of the file
    size_t headerLength(uint64_t place);                      // 0: not all of it is there
    std::optional<End> endAt(uint64_t place);                 // nothing when a header is due there
    bool beginsWithinSector(uint64_t zeros);
    std::optional<End> read(uint64_t place, LzhHeader& header);  // nothing when it is sound
    bool findNext(LzhHeader& header);
    void leaveInnerArchive(LzhHeader& header);  // from one that was found by a search
    NameCoding judgedNames(EngineRun& run) const;

    Descriptor m_archive;
    std::string m_path;
    LzhNames m_names;
    uint64_t m_length = 0, m_first = 0, m_at = 0;
    uint64_t m_searchFrom = 0;  // the next header may stand so early when the last one was wrong, or bytes are missing
    bool m_mayHoldHeaders = false;  // the last member is stored as it is, and may be an archive itself
    FileTime m_written = NoTime;
    std::optional<End> m_damage;
    End m_ending = End::Marked;
    std::string m_block;  // a stretch of the file that headers are taken from
    uint64_t m_blockAt = 0;
};
