/*
 * Lists an LZH archive, runs a command chosen by its letter and checks whether a file is such an
 * archive. Opening for a listing and for a check goes through start(), so that both settle on the
 * same first byte. Then next() is called until it gives no more headers, and after that loop
 * endText() tells how the archive ended: empty means well, other text is shown as the reason for
 * the damage.
 */
#include "engine/formats/lzh/lzh_handler.h"

#include <algorithm>

#include "common/text/path_words.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/frontend/attributes.h"

namespace {

// Limits the text gathered in list(). A comment that would bring it to this size is left out, but
// a shorter one behind it may still fit. The line with the name is not counted beforehand, so the
// text can end up longer.
constexpr size_t longestComments = 32768;

uint8_t systemNumber(uint8_t id) {
    switch (id) {
        case 0:
            return 10;
        case '2':
            return 5;
        case '3':
            return 13;
        case '9':
            return 11;
        case 'C':
            return 15;
        case 'F':
            return 16;
        case 'H':
            return 14;
        case 'K':
            return 12;
        case 'M':
            return 0;
        case 'R':
            return 17;
        case 'U':
            return 2;
        case 'm':
            return 4;
        default:
            return 0xFF;
    }
}

}  // namespace

ArcEntry LzhFacts(const LzhHeader& header, uint32_t index) {
    ArcEntry facts{};
    // A size above INT64_MAX would turn negative in the signed field, so it stops there.
    facts.size = static_cast<int64_t>(std::min<uint64_t>(header.size, INT64_MAX));
    facts.packedSize = static_cast<int64_t>(header.packedSize);
    facts.writeTime = header.writeTime;
    facts.createTime = header.createTime;
    facts.parent = UINT32_MAX;
    facts.archiveIndex = index;
    facts.crc = header.crc;
    facts.mode = header.mode;
    facts.kind = header.isFolder() ? EntryFolder | EntryOwnFolder : 0;
    facts.attributes = header.attributes & DosAttributes;
    facts.timeKind = header.timeKind;
    facts.osType = systemNumber(header.system);
    facts.madeBy = header.level;
    return facts;
}

namespace {

int list(EngineRun& run, EntryBatch& batch) {
    LzhArchive archive;
    if (!OpenLzh(run, archive)) return ArcFailed;
    std::string comments;
    LzhHeader header;
    for (uint32_t index = 0; archive.next(header); ++index) {
        if (!header.comment.empty() && comments.size() + header.comment.size() < longestComments)
            comments += "'" + header.path + "' comment:\r\n" + header.comment + "\r\n\r\n";
        const std::string_view path = WithoutSlash(std::string_view(header.path));
        // The index counts on for a skipped entry, so archiveIndex stays the header's place in the
        // archive.
        if (path.empty()) continue;
        if (!batch.add(path, header.method, header.link, LzhFacts(header, index))) return ArcCancelled;
    }
    if (!comments.empty()) run.comment(comments);
    if (archive.endText().empty()) return ArcDone;
    run.failed(run.command.archive, archive.endText());
    return ArcDamaged;
}

int run(EngineRun& run) {
    switch (run.command.letter) {
        case 'l':
            return ListLzhText(run);
        case 't':
        case 'x':
            return ReadLzhMembers(run);
        case 'a':
        case 'f':
        case 'd':
        case 'n':
        case 'c':
        case 'A':
            return ChangeLzh(run);
        case 'j':
            return BareLzh(run);
        case 'J':
            return AdaptLzhForStub(run);
        default:
            return ArcImpossible;
    }
}

// A program may stand in front of an archive, and the block that old Macintosh programs put there. Other bytes before
// the first sound header of a file that is named as an archive are members whose headers are damaged.
bool start(LzhArchive& archive, const ArcFile& file) {
    constexpr uint64_t macBlock = 128;
    char head[2] = {};
    const bool isNamed = byExtension(file.path).type == ArchiveTypeCode::Lzh,
               isRead = ReadAt(archive.file(), 0, head, 2);
    const bool isScript = isRead && head[0] == '#' && head[1] == '!';
    // In a plain file a.lzh with dataOffset 300, reading starts at 0 and the 300 bytes count as
    // damage. With 128, or with "#!" in front, it starts at dataOffset.
    const bool isMember =
        isNamed && file.container == ArcFile::Plain && file.dataOffset != macBlock && isRead && !isScript;
    return archive.start(isMember ? 0 : file.dataOffset);
}

// Gives -1 when the file cannot be opened or started, 1 when the headers end well, and 0 with
// BrokenHeader in `kind` when they do not.
int check(const ArcFile& file, uint16_t& kind) {
    LzhArchive archive;
    std::error_code reason;
    if (!archive.open(file.path, reason) || !start(archive, file)) return -1;
    LzhHeader header;
    while (archive.next(header)) continue;
    kind = archive.endText().empty() ? 0 : ArcHandler::BrokenHeader;
    return kind ? 0 : 1;
}

}  // namespace

const ArcHandler lzhHandler = {list, run, check};

bool OpenLzh(EngineRun& run, LzhArchive& archive) {
    std::error_code reason;
    const std::string& path = run.command.archive;
    if (!archive.open(path, reason)) {
        run.failed(path, SystemErrorText(reason));
        return false;
    }
    if (start(archive, run.file())) {
        archive.judgeNames(run);
        return true;
    }
    run.failed(path, GetText(Str::NotRecognisedAsArchive));
    return false;
}
