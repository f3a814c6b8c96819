#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

#include "common/archives/placed_bytes.h"
#include "common/archives/probe.h"
#include "common/archives/program_file.h"

// What the parts of the probe share; nobody else includes this.

// The file under examination: its first 4 KiB are there, the rest is read where a test needs it.
class ProbedFile {
public:
    explicit ProbedFile(int descriptor, std::string_view path = {}, ProbeDepth depth = ProbeDepth::Full);

    uint64_t size() const { return m_length; }
    std::string_view path() const { return m_name; }
    ProbeDepth depth() const { return m_reach; }
    Bytes head() const { return Bytes(m_first); }
    std::error_code trouble() const { return m_reason; }

    // At most `count` bytes; fewer at the end of the file and nothing beyond it.
    std::string read(uint64_t offset, size_t count) const;

private:
    int m_descriptor;
    uint64_t m_length = 0;
    std::string_view m_name;
    ProbeDepth m_reach;
    std::string m_first;
    std::error_code m_reason;
};

// probe_families.cpp
std::optional<Finding> ownFamily(const ProbedFile& file);
std::optional<Finding> discImage(const ProbedFile& file);
bool isTarHeader(Bytes block);  // "ustar" or a right checksum

// probe_streams.cpp: a compressed stream, and whether a tar archive is in it.
std::optional<Finding> compressedStream(const ProbedFile& file);
// Whether it begins like an archive, a packed file or a disc of a kind that has no reader here. An archive that lies in
// it as it was, because nothing could make it smaller, would pass for the whole.
bool holdsArchivesUnseen(const ProbedFile& file);

// probe_formats.cpp: what the 7-Zip engine opens.
std::optional<Finding> sevenZipFamily(const ProbedFile& file);
bool endsLikeMacImage(const ProbedFile& file);
// Whether it begins like the image of a disk that has no reader here, as those of old home computers. An archive that
// lies on the disk would pass for all of it.
bool isUnreadDisk(const ProbedFile& file);

// probe_programs.cpp
std::optional<Finding> programItself(Bytes head);
std::optional<Finding> archiveInProgram(const ProbedFile& file);
std::optional<Finding> archiveBehindSomething(const ProbedFile& file);

// program_file.cpp
std::optional<PeInfo> peInfo(Bytes head);
std::optional<SfxBlock> sfxBlock(Bytes block);

// probe_names.cpp
std::string_view extensionOf(std::string_view path);  // with the dot; empty when there is none
