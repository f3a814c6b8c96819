/*
 * Connects the zip code with the engine: a table of three functions lists an archive's entries,
 * leads a command letter to its worker and judges the headers. Listing goes through OpenZip, which
 * opens the file and reads the directory; then the headers are taken one by one, turned into facts
 * and handed to a batch. Checking opens the archive by itself, as it has no run to report to. Both
 * read the directory before they open volumes or look at headers.
 */
#include "engine/zip/zip_handler.h"

#include <algorithm>
#include <unordered_map>

#include "common/text/coding.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"
#include "engine/frontend/name_code_page.h"
#include "engine/zip/change_entries.h"
#include "engine/zip/header_check.h"
#include "engine/zip/move_program.h"
#include "engine/zip/reader.h"
#include "engine/zip/write_entries.h"

namespace {

// A link whose contents have this size or more is listed without a target, as they are not read
// then.
constexpr uint64_t longestTarget = 65535;

// Few different ones occur in an archive, so each is made once.
class MethodTexts {
public:
    // The view stays valid while this object lives: an unordered_map doesn't move its strings when
    // it grows, and a text that isn't empty is not changed again.
    std::string_view of(const ZipEntry& entry) {
        // Packs what tells the texts apart into one number: method 8 with flags 2 gives 8 << 32 |
        // 2 << 8 if both version tests fail.
        const uint64_t key = uint64_t{entry.method} << 32 | uint64_t{entry.algorithm} << 16 | (entry.flags & 7) << 8 |
                             (entry.neededBy == Zip64Version) << 1 | ((entry.madeBy & 0xFF) == 40);
        // Key 0 is possible and is also what m_lastKey starts with, so the empty view tells that
        // nothing was made yet.
        if (key != m_lastKey || m_last.empty()) {
            std::string& text = m_texts[key];
            if (text.empty()) text = ZipMethodText(entry);
            m_last = text;
            m_lastKey = key;
        }
        return m_last;
    }

private:
    std::unordered_map<uint64_t, std::string> m_texts;
    uint64_t m_lastKey = 0;
    std::string_view m_last;
};

int list(EngineRun& run, EntryBatch& batch) {
    ZipDirectory directory;
    if (!OpenZip(run, directory)) return run.cancelled() ? ArcCancelled : ArcFailed;
    // The result is not looked at, so an archive that lacks a volume is still listed.
    directory.openVolumes(nullptr, [&] { return run.cancelled(); });  // links have their targets there
    if (!directory.comment().empty()) run.comment(directory.names().comment(directory.comment()));

    ZipNames names;
    const bool showsAll = run.has("--all");
    ZipTimes times;
    MethodTexts methods;
    ZipReader reader(directory);
    std::string_view rest = directory.headers();
    ZipEntry entry;
    uint32_t index = 0;
    // The index counts entries that are left out too. So archiveIndex is the place in the
    // directory, and complete() gets the number of headers that were read.
    for (; directory.next(rest, entry); ++index) {
        std::string_view path = names.path(entry);
        if (!showsAll && names.isLeftOut(path)) continue;
        ArcEntry facts = ZipFacts(entry, times);
        facts.archiveIndex = index;
        std::string target;
        std::string_view contents;
        if (entry.isLink() && entry.size < longestTarget &&
            reader.contents(entry, directory.dataEnd(), contents) == ZipState::Good) {
            target = names.linkTarget(entry, contents).value_or("");
            // Contents that give no target make this an ordinary entry: mode 0 no longer says that
            // it is a link.
            if (target.empty()) facts.mode = 0;
        }
        path = WithoutSlash(path);
        if (path.empty()) continue;
        if (!batch.add(path, methods.of(entry), target, facts)) return ArcCancelled;
    }
    return directory.complete(index) ? ArcDone : ArcDamaged;
}

int run(EngineRun& run) {
    switch (run.command.letter) {
        case 'l':
            return ListZipText(run);
        case 't':
        case 'x':
            return ReadZipEntries(run);
        case 'a':
        case 'f':
            return AddZipEntries(run);
        case 'd':
            return DeleteZipEntries(run);
        case 'E':
            return EncryptZip(run);
        case 'D':
            return DecryptZip(run);
        case 'n':
            return RenameZipEntries(run);
        case 'A':
            return ChangeZipEntries(run);
        case 'U':
            return ConvertZipNames(run);
        case 'F':
            return RepairZip(run);
        case 'J':
            return AdjustZipOffsets(run);
        case 'j':
            return CutZipProgramOff(run);
        case 'c':
            return EditZipComment(run);
        default:
            return ArcImpossible;
    }
}

// Returns 1 for sound headers, 0 for an error that kind names, -1 for a file that can't be read as
// an archive and 0x8000 where it cannot say.
int check(const ArcFile& file, uint16_t& kind) {
    constexpr int cannotSay = 0x8000;
    ZipDirectory directory;
    std::error_code reason;
    const auto goOn = [] { return false; };
    if (!directory.open(file.path, reason) || !directory.read(goOn)) return -1;
    if (!directory.openVolumes(nullptr, goOn)) return cannotSay;
    kind = CheckZipHeaders(directory);
    if (kind != ZipHeaderError::Sound || !HasMisplacedSignature(directory)) return kind == ZipHeaderError::Sound;
    kind = ZipHeaderError::Program;
    return cannotSay;
}

}  // namespace

const ArcHandler zipHandler = {list, run, check};

ArcEntry ZipFacts(const ZipEntry& entry, ZipTimes& times) {
    ArcEntry facts{};
    // A size above INT64_MAX would turn negative in the signed field, so it stops at that value.
    facts.size = static_cast<int64_t>(std::min<uint64_t>(entry.size, INT64_MAX));
    facts.packedSize = static_cast<int64_t>(std::min<uint64_t>(entry.packedSize, INT64_MAX));
    // Sets timeKind, which the next statement needs: with a DOS time there is no creation time.
    facts.writeTime = times.written(entry, facts.timeKind);
    facts.createTime = facts.timeKind == TimeDos ? NoTime : entry.created;
    facts.parent = UINT32_MAX;
    facts.crc = entry.crc;
    facts.mode = entry.mode();
    facts.kind = entry.isFolder() ? EntryFolder | EntryOwnFolder : 0;
    facts.attributes = entry.external & ZipDosBits;
    facts.encryption = !entry.encrypted() ? EncryptState::None
                       : entry.algorithm  ? EncryptState::Strong
                                          : EncryptState::Encrypted;
    facts.osType = ZipSystemNumber(entry.host());
    // The cast keeps the low byte: 3 << 8 | 20 becomes 20.
    facts.madeBy = static_cast<uint8_t>(entry.madeBy);
    facts.neededBy = static_cast<uint8_t>(entry.neededBy);
    if (entry.flags & ZipFlagUtf8) facts.nameCode = static_cast<uint8_t>(TextCoding::Utf8);
    return facts;
}

bool OpenZip(EngineRun& run, ZipDirectory& directory) {
    std::error_code reason;
    const std::string& path = run.command.archive;
    if (!directory.open(path, reason)) {
        run.failed(path, SystemErrorText(reason));
        return false;
    }
    if (directory.read([&] { return run.cancelled(); })) {
        directory.judgeNames(path, &run);
        return true;
    }
    // Cancelling is not reported as a failure; list() asks run.cancelled() again to tell the two
    // apart.
    if (!run.cancelled()) run.failed(path, GetText(Str::NotRecognisedAsArchive));
    return false;
}
