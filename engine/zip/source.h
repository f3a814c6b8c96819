#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <system_error>
#include <vector>

#include "common/archives/command.h"
#include "common/base/descriptor.h"
#include "common/files/times.h"
#include "engine/frontend/run.h"

// One thing that goes into the archive.
struct ZipSource {
    std::string path;                     // on disk
    size_t followed = std::string::npos;  // so much of it may lead through links (OpenFoundFile)
    std::string name;                     // in the archive, without "/" at its end
    ArcName::Kind kind = ArcName::Entry;
    uint64_t size = 0;          // when it was counted; 0 for folders and links
    FileTime written = NoTime;  // then, too
    bool folder = false, isLink = false;
    bool isStored = false;                 // whoever reads it wants it unpacked
    bool isAligned = false;                // and beginning at such a place as the old entry
    uint32_t external = 0;                 // attributes to keep instead of its own; 0: none
    uint32_t replaces = UINT32_MAX;        // the old entry whose place it takes
    std::vector<uint32_t> namesakes = {};  // more old entries that go with it
    std::string comment;                   // the user's on that entry, in UTF-8
    std::string storedName = {};           // the bytes for `name` where they are no UTF-8
    uint16_t madeBy = 0;                   // then by what system, which tells others how to read them
};

// What the disk says of a source, and its contents.
class ZipSourceFile {
public:
    explicit ZipSourceFile(EngineRun& run) : m_run(run) {}

    enum Kind { File, Folder, Link };

    // With `links`, links are stored as links; otherwise only those that lead nowhere.
    bool open(const ZipSource& source, bool links, std::error_code& reason);
    // Fills the buffer from there on; fewer bytes at the end of the file.
    bool read(uint64_t at, char* buffer, size_t room, size_t& got, std::error_code& reason) const;
    bool isChanged(uint64_t stored) const;  // since it was opened, or longer than what went in
    void close() { m_file.reset(); }

    Kind kind = File;
    uint32_t mode = 0;  // with type bits
    uint64_t size = 0;
    FileTime written = NoTime, lastRead = NoTime, created = NoTime;
    std::string target;  // of a link

private:
    bool takeFacts(int descriptor, const char* path, int flags, std::error_code& reason);
    bool takeLink(const ZipSource& source, std::error_code& reason);

    EngineRun& m_run;
    Descriptor m_file;
};

// DOS times by the dozen: asking the system for the zone each time costs more than reading a small file.
class DosTimes {
public:
    uint32_t of(FileTime time);

private:
    struct Quarter {
        int64_t number = -1;
        uint32_t start = 0;
    };
    std::array<Quarter, 256> m_quarters;
};
