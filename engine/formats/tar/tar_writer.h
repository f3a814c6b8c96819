#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "common/files/times.h"
#include "engine/codecs/stream.h"

// What a header says of one entry.
struct TarItem {
    std::string name;  // with "/" at its end for a folder
    std::string target;
    char type = '0';  // '1' hard link, '2' symbolic link, '5' folder
    uint32_t mode = 0644, user = 0, group = 0;
    std::string userName, groupName;  // by which other machines find the owner among their own numbers
    int64_t size = 0;
    FileTime readTime = NoTime, writeTime = NoTime, createTime = NoTime;
};

// Writes a tar archive in GNU or POSIX form, as the settings want it.
class TarWriter {
public:
    explicit TarWriter(ByteSink& out);
    bool header(TarItem item);
    bool write(std::string_view bytes);  // contents of the entry
    bool fillBlock();                    // after the contents
    bool finish();

private:
    void encode(std::string& name) const;
    bool longText(char type, const std::string& text);
    bool records(const TarItem& item);
    bool put(const TarItem& item, bool splitName);
    bool flush();

    ByteSink& m_out;
    const bool m_isPosix, m_extendsAll, m_storesCreation;
    const int m_codePage;
    std::string m_buffer;
    uint64_t m_position = 0;
};
