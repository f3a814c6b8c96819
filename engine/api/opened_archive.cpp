/*
 * Loads the whole entry list of an archive into memory and then hands it out one entry at a time
 * as ArcItemInfo records. A host calls read first, then findFirst with a pattern, then findNext
 * until it returns -1; both searches move the shared index m_at, and fill converts the entry it
 * points to. Some pointers in a filled record lead into this object, so the record must not
 * outlive it.
 */
#include "engine/api/opened_archive.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstring>
#include <tuple>

#include "common/archives/probe.h"
#include "common/text/coding.h"
#include "common/text/names.h"
#include "engine/api/commands.h"
#include "engine/formats/tar/known_tars.h"
#include "engine/frontend/attributes.h"

namespace {

// Cuts the text to Size - 1 bytes and ends it with a zero. With a Size of 4, "abé" has 4 bytes;
// the cut at 3 would split é, so the length goes back to 2 and "ab" remains.
template <size_t Size>
void copyText(char (&target)[Size], std::string_view text) {
    size_t length = std::min(text.size(), Size - 1);
    while (length < text.size() && length > 0 && (text[length] & 0xC0) == 0x80) --length;  // no half character
    memcpy(target, text.data(), length);
    target[length] = 0;
}

// In thousandths: what ZIP has saved, and what is left in the other formats.
uint16_t ratio(const ArcEntry& entry, bool isZip) {
    // No division by a size of zero. Otherwise 250 bytes left of 1000 give 750 for ZIP and 250 for
    // the others, and the cap at 65535 keeps the result within 16 bits.
    if (entry.size <= 0) return isZip ? 1000 : 0;
    const double part =
        1000.0 * static_cast<double>(std::max<int64_t>(entry.packedSize, 0)) / static_cast<double>(entry.size);
    return static_cast<uint16_t>(std::min(isZip && part <= 1000 ? 1000 - part : part, 65535.0));
}

// A negative size would turn into a huge number in the cast, so it becomes 0.
uint64_t known(int64_t size) {
    return size < 0 ? 0 : static_cast<uint64_t>(size);
}

}  // namespace

// Sets kind just when the probe recognises the file; otherwise the caller's value stays, and so
// does the type that was asked for.
ArchiveTypeCode actualType(const std::string& archive, int type, TarArchiveKind& kind) {
    const auto asked = static_cast<ArchiveTypeCode>(type);
    if (asked != ArchiveTypeCode::Tar && asked != ArchiveTypeCode::SevenZip) return asked;
    std::error_code trouble;
    const ArcFile file = probeArchive(archive, ProbeDepth::Full, trouble);
    if (trouble || file.type == ArchiveTypeCode::Unknown) return asked;
    kind = file.tarKind;
    return file.type;
}

OpenedArchive::~OpenedArchive() {
    ForgetTar(m_path);
}

int OpenedArchive::read(const std::string& archive, int asked, const ZelborHost* host, const std::string& password) {
    // The number asked for is kept, not the type found. The searches and fill go by it, so a tar
    // opened as 7z is reported in the manner of 7z.
    m_type = asked;
    m_path = archive;
    ArcCommand command;
    command.archive = archive;
    command.type = actualType(archive, asked, command.tarKind);
    if (!password.empty()) command.password = password;
    const auto keep = [](void* owner, const ArcListItem* items, uint32_t count) {
        auto& entries = static_cast<OpenedArchive*>(owner)->m_entries;
        for (uint32_t i = 0; i < count; ++i) {
            const ArcListItem& item = items[i];
            entries.push_back(
                {item.facts, std::string(item.path), std::string(item.method), std::string(item.linkTarget)});
        }
        return 0;
    };
    ArcResult result;
    const int code = listEntries(command, host, this, keep, result);
    // A damaged archive that gave no entry keeps its error code.
    const bool isPart = code == ArcDamaged || code == ArcSomeFailed;
    return isPart && !m_entries.empty() ? ArcDone : code;
}

const OpenedArchive::Item* OpenedArchive::cheapestEncrypted() const {
    // Tuples compare from the left and false comes before true: encrypted entries first, then
    // those with contents, then the smallest. Of encrypted ones with 0, 500 and 20 bytes and a
    // plain one with 5, the one with 20 wins.
    const auto cost = [](const Item& item) {
        return std::tuple(item.facts.encryption == EncryptState::None, item.facts.size <= 0, item.facts.size);
    };
    const auto best = std::ranges::min_element(m_entries, {}, cost);
    return best == m_entries.end() || best->facts.encryption == EncryptState::None ? nullptr : &*best;
}

int OpenedArchive::findFirst(const std::string& pattern, ArcItemInfo& info) {
    m_wanted = pattern;
    // The first increment in findNext wraps this value round to 0.
    m_at = SIZE_MAX;
    m_found = 0;
    if (m_type == static_cast<int>(ArchiveTypeCode::Zip) && m_places.empty()) m_places = ZipPlacesOf(m_path);
    return findNext(info);
}

int OpenedArchive::findNext(ArcItemInfo& info) {
    // At the end the index stays put, so further calls return -1 again. Another increment would
    // pass the check below and read beyond the entries.
    if (m_at == m_entries.size()) return -1;
    do ++m_at;
    while (m_at < m_entries.size() && !m_wanted.empty() && !WildcardMatch(m_entries[m_at].path, m_wanted));
    if (m_at == m_entries.size()) return -1;
    fill(info);
    return 0;
}

void OpenedArchive::fill(ArcItemInfo& info) {
    const Item& item = m_entries[m_at];
    const ArcEntry& facts = item.facts;
    const bool isZip = m_type == static_cast<int>(ArchiveTypeCode::Zip);
    info.originalSize64 = known(facts.size);
    info.packedSize64 = known(facts.packedSize);
    // Keeps the low 32 bits: 5 GiB shows as 1 GiB here, and the 64-bit field has the true size.
    info.originalSize = static_cast<uint32_t>(info.originalSize64);
    info.packedSize = static_cast<uint32_t>(info.packedSize64);
    info.crc = facts.crc;
    // The first record tells how many entries there are; the others of a 7z archive count on.
    const bool isSevenZip = m_type == static_cast<int>(ArchiveTypeCode::SevenZip);
    // The number covers all entries, not just the matching ones. With three entries that all
    // match, 7z gives 3, 1, 2 and ZIP gives 3, 0, 0.
    if (isZip || isSevenZip) info.flags = m_found == 0 ? static_cast<uint32_t>(m_entries.size()) : isZip ? 0 : m_found;
    ++m_found;
    // Other formats have no places, so they get the default one.
    const ZipPlace place = facts.archiveIndex < m_places.size() ? m_places[facts.archiveIndex] : ZipPlace{};
    info.headerOffset = place.place.headerOffset;
    info.centralOffset = place.place.centralOffset;
    info.osType = facts.osType == 0xFF ? UINT32_MAX : facts.osType;
    info.ratio = ratio(facts, isZip);
    const uint32_t dosTime = ToDosTime(facts.writeTime);
    info.date = static_cast<uint16_t>(dosTime >> 16);
    info.time = static_cast<uint16_t>(dosTime);
    if (!isZip) copyText(info.name, item.path);
    info.timeKind = isZip && facts.timeKind == TimeUnix ? 0xFF : 0;
    info.versionNeeded = facts.neededBy;
    const bool isLzh = m_type == static_cast<int>(ArchiveTypeCode::Lzh);  // the header's level as a digit
    // Level 2 becomes the character '2'.
    info.versionMadeBy = static_cast<uint8_t>(facts.madeBy + (isLzh ? '0' : 0));
    std::string letters = attributeText(facts);
    if (facts.encryption != EncryptState::None) letters += 'G';
    if (facts.encryption == EncryptState::Strong && (isZip || isSevenZip)) letters += isZip ? '*' : '+';
    if (place.hasStrongAes) letters += 'p';
    copyText(info.attributes, letters);
    // This pointer leads into m_entries and stays good while they do; the other formats get a copy
    // cut to the field's size.
    if (isZip || isSevenZip)
        info.methodText = item.method.c_str();
    else
        copyText(info.method, item.method);
    // The next fill replaces this string, so a host has to copy the wide name before it moves on.
    m_wideName = Utf8ToUtf16(item.path);
    info.wideName = m_wideName.c_str();
    // A missing time leaves the field as the host passed it.
    if (facts.writeTime != NoTime) info.writeTime = ToWindowsTime(facts.writeTime);
    if (facts.createTime != NoTime) info.createTime = ToWindowsTime(facts.createTime);
}
