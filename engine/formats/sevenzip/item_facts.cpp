#include <sys/stat.h>

#include <algorithm>
#include <string>

#include "common/archives/bytes.h"
#include "common/archives/volumes.h"
#include "common/files/file_stamp.h"
#include "common/text/coding.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"
#include "engine/formats/sevenzip/archive.h"
#include "engine/formats/sevenzip/outcome.h"
#include "engine/frontend/attributes.h"
#include "engine/frontend/tidy_path.h"

// What an archive tells of itself and of each of its items.

namespace sz {

namespace {

constexpr uint32_t folderBit = 0x10, windowsLinkBit = 0x400, encryptedBit = 0x4000, hasUnixMode = 0x8000;
constexpr const char* topFolder = ".";

// Parts joined by "/", without empty ones and ".".
std::string tidied(std::string path) {
    if (IsTidyPath(path) && !path.ends_with('/')) return path;
    return TidyPath(path);
}

// Where a link of Windows leads. One to a place on a drive leads to the same place below the root, as programs on Linux
// mean it that write such links. Those that every copy of Windows has itself, as "All Users", lead to nothing here.
std::string windowsLinkTarget(std::string_view data, bool isOfWindows) {
    constexpr uint32_t symbolicLink = 0xA000000C, isRelative = 1;
    ByteReader bytes(data);
    if (bytes.u32() != symbolicLink) return {};
    bytes.skip(4);
    const uint16_t begin = bytes.u16(), length = bytes.u16();
    bytes.skip(4);
    const bool leadsHere = bytes.u32() & isRelative;
    bytes.skip(begin);
    std::u16string target;
    for (int i = 0; i < length / 2; ++i) target += static_cast<char16_t>(bytes.u16());
    if (!bytes.ok()) return {};
    std::string path = Utf16ToUtf8(target);
    std::ranges::replace(path, '\\', '/');
    if (leadsHere) return path;
    constexpr std::string_view lead = "/?\?/";  // then "C:/"
    const size_t colon = lead.size() + 1;
    return !isOfWindows && path.starts_with(lead) && path.find(":/") == colon ? path.substr(colon + 1) : "";
}

// On a FAT disk long names are Unicode. One that fits into the eight letters and three of DOS, as many Japanese ones
// do, often has nothing but its bytes there.
std::string withShortNames(std::string_view path) {
    const int codePage = OldCodePage();
    std::string decoded;
    while (!path.empty()) {
        const std::string_view part = path.substr(0, path.find('/'));
        bool lossy = false;
        const std::string text = IsValidUtf8(part) ? std::string(part) : DecodeText(part, codePage, &lossy);
        decoded += lossy ? part : std::string_view(text);
        path.remove_prefix(part.size());
        if (path.starts_with('/')) {
            decoded += '/';
            path.remove_prefix(1);
        }
    }
    return decoded;
}

}  // namespace

std::string Archive::comment() const {
    OwnValue text;
    m_archive->GetArchiveProperty(Comment, &text);
    return decoded(text.asText(), Comment);
}

OwnValue Archive::value(uint32_t index, Property property) const {
    OwnValue value;
    m_archive->GetProperty(index, property, &value);
    return value;
}

std::string_view Archive::raw(uint32_t index, Property property) const {
    const void* data = nullptr;
    uint32_t size = 0, type = 0;
    const auto properties = as<RawProperties>();
    if (!properties || properties->GetRawProp(index, property, &data, &size, &type) != Ok || !data) return {};
    return {static_cast<const char*>(data), size};
}

bool Archive::isBesideItsFile(std::string_view companion) const {
    if (m_allPaths.empty()) {
        for (uint32_t index = 0; index < m_items; ++index) m_allPaths.insert(path(index));
    }
    const size_t name = companion.rfind('/') + 1;
    return m_allPaths.contains(std::string(companion.substr(0, name)) + std::string(companion.substr(name + 2)));
}

bool Archive::isListed(uint32_t index, std::string_view path) const {
    using Format = SevenZipFormatId;
    constexpr Format withOthers[] = {Format::Ntfs, Format::Wim, Format::Arj};
    if (std::ranges::count(withOthers, m_kind) && value(index, IsBesideFile).asTruth()) return false;
    const bool isIndex = m_kind == Format::Ar && !value(index, UnixMode).asNumber();  // the engine makes a text of it
    if (path == topFolder || isIndex || isDeletion(index)) return false;
    return !m_withoutMac || !(IsMacCompanion(path) || (MayBeMacCompanion(path) && isBesideItsFile(path)));
}

// Some formats say nothing of how the bytes of their names stand for text. The engine passes those on.
std::string Archive::decoded(std::string stored, Property property) const {
    using Format = SevenZipFormatId;
    constexpr Format withBytes[] = {Format::Arj, Format::Cpio,     Format::Ar,
                                    Format::Ext, Format::SquashFs, Format::CramFs};
    if (m_kind == Format::Fat && !IsValidUtf8(stored)) return withShortNames(stored);
    if (IsAscii(stored) || !std::ranges::count(withBytes, m_kind)) return stored;
    if (!m_names) {
        m_names = JudgeNames(m_file.path, m_asker, [&](const auto& look) {
            for (uint32_t each = 0; each < m_items; ++each) look(text(each, Path));
        });
    }
    return property == Comment ? m_names->comment(stored) : m_names->text(stored);
}

std::string Archive::path(uint32_t index) const {
    if (!m_split.file.empty()) return m_split.file;
    const std::string stored = name(index, Path), path = tidied(stored);
    if (!path.empty()) return path;
    if (!stored.empty()) return topFolder;
    // A format without names: the archive's own, without or with another extension.
    std::string name = LastPart(m_file.path);
    const size_t dot = name.rfind('.');
    if (dot != name.npos && dot > 0) name.resize(dot);
    const std::string extension = text(index, Extension);
    if (m_items > 1) name += "_" + std::to_string(index + 1);
    return extension.empty() ? name : name + "." + extension;
}

bool Archive::needsPassword(uint32_t index) const {
    return m_kind != SevenZipFormatId::Arj && value(index, Encrypted).asTruth();
}

std::string Archive::whyUnreadable(uint32_t index) const {
    const bool isOfWindows = m_kind == SevenZipFormatId::Ntfs;
    if ((!isOfWindows && m_kind != SevenZipFormatId::Ext) || value(index, Size).asNumber().value_or(0) == 0) return {};
    const bool isEncrypted = isOfWindows ? value(index, Attributes).asNumber().value_or(0) & encryptedBit
                                         : text(index, Features).find("ENCRYPT") != std::string::npos;
    if (isEncrypted) return OutcomeReason(UnsupportedMethod, true);
    // What a cloud service keeps, or what Windows has packed in its newer way, has a note and no room on the disk.
    const bool isElsewhere =
        isOfWindows && value(index, PackedSize).asNumber() == 0 && !raw(index, WindowsLink).empty();
    return isElsewhere ? "Windows でしか読めないため、解凍できません (OneDrive のファイルなど)。" : "";
}

std::string Archive::linkTarget(uint32_t index) const {
    std::string target = name(index, LinkTarget);
    const uint64_t attributes = value(index, Attributes).asNumber().value_or(0);
    if (!target.empty() || !(attributes & windowsLinkBit)) return target;
    return windowsLinkTarget(raw(index, WindowsLink), attributes & folderBit && attributes & AttributeSystem);
}

std::string Archive::hardLinkTarget(uint32_t index) const {
    if (const auto link = m_cpioLinks.find(index); link != m_cpioLinks.end()) return path(link->second);
    return m_kind == SevenZipFormatId::SevenZip ? "" : name(index, HardLinkTarget);
}

std::string Archive::method(uint32_t index) const {
    std::string method = text(index, Method);
    if (!method.empty() || value(index, IsFolder).asTruth()) return method;
    const std::string tag = archiveTag(m_file.type, m_file.tarKind, m_kind, m_file.path);
    return tag.size() > 2 ? tag.substr(1, tag.size() - 2) : tag;
}

// Some formats have local times. The engine takes them to UTC by the zone's distance of today.
FileTime Archive::time(uint32_t index, Property property, uint8_t& kind) const {
    using Format = SevenZipFormatId;
    const FileTime time = value(index, property).asTime(kind);
    const bool isLocal = m_kind == Format::Fat || m_kind == Format::Rar || (m_kind == Format::Arj && kind == TimeDos);
    return isLocal ? ByRulesOfItsDay(time) : time;
}

ArcEntry Archive::facts(uint32_t index) const {
    const auto number = [&](Property property) { return value(index, property).asNumber(); };
    const auto size = [](std::optional<uint64_t> bytes) {
        return bytes && *bytes <= INT64_MAX ? static_cast<int64_t>(*bytes) : -1;
    };
    ArcEntry facts{};
    facts.parent = UINT32_MAX;
    facts.archiveIndex = index;
    const auto attributes = static_cast<uint32_t>(number(Attributes).value_or(0));
    facts.attributes = attributes & DosAttributes;
    facts.mode = attributes & hasUnixMode ? attributes >> 16 : static_cast<uint32_t>(number(UnixMode).value_or(0));
    if (!(attributes & hasUnixMode) && attributes & windowsLinkBit && !linkTarget(index).empty())
        facts.mode = S_IFLNK | 0777;
    // A link to a folder counts as one in some formats.
    const bool isFolder = !S_ISLNK(facts.mode) && (value(index, IsFolder).asTruth() || attributes & folderBit);
    facts.size = isFolder ? -1 : size(number(Size));
    facts.packedSize = isFolder ? -1 : size(number(PackedSize));
    // Only the first entry of a solid block tells its size.
    if (m_kind == SevenZipFormatId::SevenZip && facts.packedSize == 0 && facts.size > 0) facts.packedSize = -1;
    // What 7-Zip read from its input has the mode of the pipe, socket or terminal, which tells nothing about a file.
    const bool isOwnFormat = m_kind == SevenZipFormatId::SevenZip || m_kind == SevenZipFormatId::Wim;
    if (isOwnFormat && IsDeviceOrPipe(facts.mode) && facts.size > 0) facts.mode = 0;
    facts.createTime = time(index, CreateTime, facts.timeKind);
    facts.writeTime = time(index, WriteTime, facts.timeKind);
    // Installation disks packed each file alone and gave it the date of what is in it, as the format holds none.
    if (m_kind == SevenZipFormatId::MsLz) facts.writeTime = m_file.stamp.writeTime;
    // A file that was joined without its last piece is older than one with it.
    if (m_kind == SevenZipFormatId::Split) {
        for (const std::string& piece : FilesOfSet(m_file))
            facts.writeTime = std::max(facts.writeTime, fileStamp(piece).writeTime);
    }
    facts.crc = static_cast<uint32_t>(number(Crc).value_or(0));
    if (isFolder) facts.kind = EntryFolder | EntryOwnFolder;
    if (!hardLinkTarget(index).empty()) facts.kind |= EntryHardLink;
    if (value(index, Encrypted).asTruth())
        facts.encryption = m_password ? EncryptState::Strong : EncryptState::Encrypted;
    facts.osType = UINT8_MAX;
    return facts;
}

}  // namespace sz
