#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <system_error>

class QWidget;

// The long steps of a build, each on a worker with a progress window. A cancelled one answers operation_canceled.

struct ArchivePart {
    std::string path;
    uint64_t begin = 0, end = 0;
};

// A new executable file: `front`, then that part of an archive.
std::error_code WriteProgramFile(QWidget* owner, const std::filesystem::path& file, std::string_view front,
                                 const ArchivePart& archive);

// The CRC-32 of the file from that place on.
std::error_code CrcOfRest(QWidget* owner, const std::filesystem::path& file, uint64_t begin, uint32_t& crc);
