/*
 * Picks the reader for a format and gives the readers two helpers: one turns packed DOS times into
 * seconds, the other feeds a stretch of the input to a decoder as a stream.
 */
#include "sfx/stub/archive.h"

#include <algorithm>
#include <ctime>
#include <map>

std::unique_ptr<StubArchive> OpenStubArchive(SfxFormat format, const Stretch& bytes) {
    return format == SfxFormat::Zip   ? OpenStubZip(bytes)
           : format == SfxFormat::Lzh ? OpenStubLzh(bytes)
                                      : OpenStubCab(bytes);
}

int64_t SecondsOfDosTime(uint32_t dateAndTime) {
    // Each call of mktime looks at the system's time zone again, so its answer is kept for the hour.
    static std::map<uint32_t, int64_t> hours;
    // The shift drops minutes and seconds, so 10:05 and 10:59 of one day share an entry.
    const auto [hour, isNew] = hours.try_emplace(dateAndTime >> 11);
    if (isNew) {
        std::tm local{};
        local.tm_year = 80 + static_cast<int>(dateAndTime >> 25);
        local.tm_mon = static_cast<int>(dateAndTime >> 21 & 15) - 1;
        local.tm_mday = dateAndTime >> 16 & 31;
        local.tm_hour = dateAndTime >> 11 & 31;
        // Negative lets mktime find out whether summer time held.
        local.tm_isdst = -1;
        hour->second = std::mktime(&local);
    }
    return hour->second == -1 ? NoSeconds : hour->second + (dateAndTime >> 5 & 63) * 60 + (dateAndTime & 31) * 2;
}

ptrdiff_t StretchSource::read(char* buffer, size_t room) {
    // At the end this is 0 and so is the result; -1 is kept for a failed read.
    const size_t length = std::min<uint64_t>(room, m_rest.size());
    if (!m_rest.input.readAt(m_rest.begin, buffer, length)) return -1;
    m_rest.begin += length;
    return static_cast<ptrdiff_t>(length);
}
