#include "common/archives/probe.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "common/archives/carried_archives.h"
#include "common/archives/probe_parts.h"
#include "common/archives/split_script.h"
#include "common/base/descriptor.h"
#include "common/files/disk_names.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace {

void take(ArcFile& file, const Finding& finding) {
    file.type = finding.type;
    file.tarKind = finding.tarKind;
    file.headerKind = finding.format;
    file.dataOffset = finding.offset;
}

void probeProgram(const ProbedFile& file, const Finding& itself, ArcFile& answer) {
    if (auto carried = archiveInProgram(file)) {
        take(answer, *carried);
        answer.container = ArcFile::SelfExtractor;
    } else if (GetProfileInt({"Option", "OpenPE"})) {
        take(answer, itself);
    }
}

// Kinds that are made by adding to an empty file.
bool mayBeginEmpty(const Finding& named) {
    switch (named.type) {
        case ArchiveTypeCode::Lzh:
        case ArchiveTypeCode::Zip:
        case ArchiveTypeCode::Cab:
        case ArchiveTypeCode::Rar:
            return true;
        case ArchiveTypeCode::SevenZip:
            return named.format == SevenZipFormatId::SevenZip;
        case ArchiveTypeCode::Tar:
            return named.tarKind == TarArchiveKind::Tar;
        default:
            return false;
    }
}

// No entries, only what every archive of the kind ends or begins with. The last volume of a split ZIP archive can be as
// short, and so can the beginning of a 7z archive, but they tell of entries elsewhere. Not only an empty tar archive
// begins with zeros: so does one of which a download or a crash has left the rest. And a program that makes a 7z
// archive writes its header last: where that has no checksum yet, the program was ended.
bool holdsNothing(const ProbedFile& file, const Finding& finding) {
    constexpr uint64_t longestEmptyTar = 10240;  // one record of the usual size
    constexpr size_t entriesInSetAt = 10, headerSumAt = 8;
    switch (finding.type) {
        case ArchiveTypeCode::Lzh:
            return file.size() == 1 && file.head().at(0) == 0;
        case ArchiveTypeCode::Tar:  // what the disk does not give may be anything
            return finding.tarKind == TarArchiveKind::Tar && file.size() >= 1024 && file.size() <= longestEmptyTar &&
                   file.read(0, file.size()) == std::string(file.size(), '\0');
        case ArchiveTypeCode::Zip:
            return file.size() == 22 && file.head().starts("PK\5\6") && file.head().u16(entriesInSetAt) == 0;
        case ArchiveTypeCode::SevenZip:
            return file.head().starts("7z\xBC\xAF\x27\x1C") && (file.size() == 32 || file.size() == 34) &&
                   file.head().u32(headerSumAt) != 0 && endOfSevenZip(file, 0) == file.size();
        default:
            return false;
    }
}

// Office applications leave room to grow in a field of the first header. It tells their documents under any name.
bool hasGrowthHint(Bytes zip) {
    constexpr size_t nameLengthAt = 26, extraLengthAt = 28, nameAt = 30;
    constexpr uint16_t growthHint = 0xA220;
    return zip.starts("PK\3\4") && zip.u16(extraLengthAt) && zip.u16(nameAt + zip.u16(nameLengthAt)) == growthHint;
}

// Where the beginning of an archive or disk is damaged, one that it holds would pass for the whole, and so would one
// that is attached to a PDF.
bool isOnlyInside(const ProbedFile& file, const Finding& found, const Finding& named) {
    // Files of disks lie behind it. Nearer to the beginning some makers of devices put a header in front of an archive,
    // often with a signature behind it, and call both ".img".
    constexpr uint64_t firstFileOfDisk = 4096;
    // A PDF may have an attachment, as the text document that it was made from. Web sites and mailers put blank lines
    // in front of it, so its readers look for the mark in the first bytes, too.
    constexpr uint64_t lastPdfMark = 1024;
    const std::string_view before = file.head().text().substr(0, std::min(found.offset, lastPdfMark));
    const bool isPdf = before.find("%PDF-") != before.npos;
    if (named.type == ArchiveTypeCode::Unknown && !isPdf) return false;
    if (named.type == ArchiveTypeCode::Iso && found.offset < firstFileOfDisk) return false;
    // What the name promises may lie behind the header of a Mac or of a web site.
    const bool isPromised = found.type == named.type && found.format == named.format;
    const bool isOwnKind = mayBeginEmpty(named) || isPromised;
    if (isOwnKind && found.type != named.type) return true;
    if (!isOwnKind && file.head().starts("MZ")) return false;  // a self-extractor, as in "setup.ex_"
    if (found.format == SevenZipFormatId::SevenZip) {
        constexpr uint64_t firstEntry = 32;  // nearer stand the blank lines that scripts of web sites put around it
        const uint64_t end = endOfSevenZip(file, found.offset);
        return found.offset >= firstEntry && end != 0 && end != file.size();
    }
    const std::optional<ZipPlace> zip = found.type == ArchiveTypeCode::Zip ? findZipFromEnd(file) : std::nullopt;
    return zip ? !zip->endsFile : !isOwnKind;
}

// The first piece of a file that comes back as what it was, whatever it looks like: a document in pieces is no archive.
// One that was cut opens in pieces only as ZIP or 7z.
bool isOfSplitFile(const std::string& path) {
    const std::string file = ReadSplitScript(path).file;
    const Finding named = byExtension(file);
    return !file.empty() && named.type != ArchiveTypeCode::Zip && named.format != SevenZipFormatId::SevenZip;
}

// All steps that look into the file; the name decides when they find nothing.
void probeContent(const ProbedFile& file, ProbeDepth depth, ArcFile& answer) {
    const bool full = depth == ProbeDepth::Full;
    if (full && isOfSplitFile(answer.path)) return take(answer, byExtension(answer.path));
    if (auto own = ownFamily(file)) {
        take(answer, *own);
        if (own->type == ArchiveTypeCode::Zip && (IsOfficeDocumentExt(answer.path) || hasGrowthHint(file.head())))
            answer.container = ArcFile::Office;
        answer.isEmpty = holdsNothing(file, *own);
        return;
    }
    if (full) {
        if (auto disc = discImage(file)) return take(answer, *disc);
    }
    if (auto program = programItself(file.head())) {
        if (full) return probeProgram(file, *program, answer);
        answer.container = ArcFile::SelfExtractor;
        return take(answer, *program);
    }
    if (auto other = sevenZipFamily(file)) return take(answer, *other);
    const Finding named = byExtension(answer.path);
    if (full && !holdsArchivesUnseen(file) && !isUnreadDisk(file)) {
        const std::optional<Finding> behind = archiveBehindSomething(file);
        if (behind && !isOnlyInside(file, *behind, named)) {
            // The oldest programs of DOS have no mark but their name.
            if (file.head().starts("MZ") || EqualNoCase(extensionOf(answer.path), ".com"))
                answer.container = ArcFile::SelfExtractor;
            return take(answer, *behind);
        }
    }
    take(answer, named);
    answer.isEmpty = holdsNothing(file, named);
}

}  // namespace

bool isWritable(const ArcFile& file) {
    const bool isOnlyRead = file.type == ArchiveTypeCode::SevenZip && file.headerKind != SevenZipFormatId::None &&
                            (file.headerKind != SevenZipFormatId::SevenZip || file.dataOffset != 0);
    return isWritable(file.type) && !isOnlyRead;
}

bool IsDocumentOrProgram(const ArcFile& file) {
    using enum SevenZipFormatId;
    const bool isOld =
        file.headerKind == Compound && file.container == ArcFile::Plain && !EqualNoCase(extensionOf(file.path), ".msi");
    const bool isNew = file.container == ArcFile::Office && GetProfileInt({"Zip32", "ChkOffice2007"}) != 0;
    return isOld || isNew || file.headerKind == Pe || file.headerKind == Elf;
}

ArcFile probeArchive(const std::string& path, ProbeDepth depth, std::error_code& trouble) {
    trouble.clear();
    ArcFile answer;
    answer.path = path;
    if (path.empty()) return answer;
    if (IsFtpUrl(path)) {
        answer.type = ArchiveTypeCode::Ftp;
        return answer;
    }
    struct stat status {};
    if (::stat(path.c_str(), &status) != 0) {
        trouble.assign(errno, std::generic_category());
        return answer;
    }
    const bool isDevice = S_ISBLK(status.st_mode);
    if (!S_ISREG(status.st_mode) && !isDevice) return answer;
    answer.stamp = StampOf(status);
    answer.size = answer.stamp.size;

    const Finding named = byExtension(path);
    if (answer.size == 0 && !isDevice) {
        take(answer, named);
        // A packed tar takes nothing more, but a power cut soon after it was made leaves this, and it is made again.
        answer.isEmpty = mayBeginEmpty(named) || named.type == ArchiveTypeCode::Tar;
        return answer;
    }
    if (depth == ProbeDepth::Quick) {
        if (EqualNoCase(extensionOf(path), ".exe")) {
            answer.container = ArcFile::SelfExtractor;
            take(answer, {ArchiveTypeCode::SevenZip, TarArchiveKind::Unknown, SevenZipFormatId::Pe});
            return answer;
        }
        if (named.type != ArchiveTypeCode::Unknown) {
            take(answer, named);
            return answer;
        }
    }
    // Another program may have put a pipe there since; never wait for one.
    Descriptor descriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
    if (!descriptor) {
        trouble.assign(errno, std::generic_category());
        return answer;
    }
    const ProbedFile file(descriptor.get(), path, depth);
    if (file.trouble()) {
        trouble = file.trouble();
        return answer;
    }
    answer.size = file.size();
    probeContent(file, depth, answer);
    return answer;
}
