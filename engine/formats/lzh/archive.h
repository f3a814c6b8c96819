#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <system_error>

#include "common/base/descriptor.h"
#include "engine/formats/lzh/header.h"

// An open LZH archive, walked from header to header.
class LzhArchive {
public:
    // What ended the walk. Marked: the zero byte is there, or the file ends right behind the last member.
    enum class End { Marked, Unmarked, Damaged, Unsupported, Suspicious, Cut };

    bool open(const std::string& path, std::error_code& reason);
    // The first header stands at `begin`. False when there is none.
    bool start(uint64_t begin);
    // Names without a mark are read as JudgeNames says, from the first of them on. Otherwise each is judged by itself.
    void judgeNames(EngineRun& run);
    // False at the end: see end().
    bool next(LzhHeader& header);

    End end() const { return ending; }
    std::string endText() const;  // why the walk ended early, in the user's words; empty when it did not
    int file() const { return archive.get(); }
    uint64_t fileSize() const { return length; }
    FileTime writeTime() const { return written; }
    uint64_t begin() const { return first; }
    uint64_t position() const { return at; }  // where the next header stands; at the end: the end mark

private:
    std::string_view bytesAt(uint64_t place, size_t wanted);  // fewer at the end of the file
    size_t headerLength();                                    // 0: not all of it is there
    bool finish(End how);
    NameCoding judgedNames(EngineRun& run) const;

    Descriptor archive;
    LzhNames names;
    uint64_t length = 0, first = 0, at = 0;
    FileTime written = NoTime;
    End ending = End::Marked;
    std::string block;  // a stretch of the file that headers are taken from
    uint64_t blockAt = 0;
};
