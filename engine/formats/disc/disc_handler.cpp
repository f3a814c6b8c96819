/*
 * Lists, tests and extracts disc images with a reader of its own, and hands those that it does not
 * understand to sevenZipHandler. Listing and running share open(), which reads the image and,
 * where needed, reads it again with a better coding for its names; check() reads it once, as it
 * needs no names.
 */
#include "engine/formats/disc/disc_handler.h"

#include "common/text/texts.h"
#include "engine/formats/sevenzip/handler.h"
#include "engine/frontend/list_text.h"

namespace {

// Unknown sends the caller to the other handler, while Failed has been reported already and ends
// the command.
enum class Opened { Ready, Unknown, Failed };

Opened open(EngineRun& run, DiscImage& image) {
    std::error_code reason;
    if (!image.open(run.command.archive, reason, {}, run.file().dataOffset)) {
        run.failed(run.command.archive, SystemErrorText(reason));
        return Opened::Failed;
    }
    const auto stopped = [&] { return run.cancelled(); };
    if (!image.read(stopped)) return Opened::Unknown;
    if (image.unmarkedNames().empty()) return Opened::Ready;
    const NameCoding names = JudgeNames(run.command.archive, &run, [&](const auto& look) {
        for (const std::string& name : image.unmarkedNames()) look(name);
    });
    // The first read has used the old code page, so a second one is needed only when the names
    // turn out to want something else.
    if (names.prefersPage() || names.codePage() != OldCodePage()) image.read(stopped, names);
    return Opened::Ready;
}

ArcEntry factsOf(const DiscEntry& entry, uint32_t index) {
    ArcEntry facts{};
    // A file's packed size is given as its full size, and a folder has -1 for both.
    facts.size = facts.packedSize = entry.isFolder ? -1 : static_cast<int64_t>(entry.size);
    facts.writeTime = entry.writeTime;
    facts.createTime = NoTime;
    // No parent is given, as each entry is listed with its full path.
    facts.parent = UINT32_MAX;
    facts.archiveIndex = index;
    facts.mode = entry.mode;
    facts.kind = entry.isFolder ? EntryFolder | EntryOwnFolder : 0;
    facts.attributes = entry.isHidden ? AttributeHidden : 0;
    facts.timeKind = TimeUnix;
    facts.osType = 0xFF;
    return facts;
}

int list(EngineRun& run, EntryBatch& batch) {
    DiscImage image;
    switch (open(run, image)) {
        case Opened::Failed:
            return ArcFailed;
        case Opened::Unknown:
            return sevenZipHandler.list(run, batch);
        case Opened::Ready:
            break;
    }
    const DiscTree& contents = image.contents();
    for (uint32_t index = 0; index < contents.entries.size(); ++index) {
        const DiscEntry& entry = contents.entries[index];
        const char* method = entry.isFolder ? "" : image.method();
        if (!batch.add(contents.path(entry), method, entry.link, factsOf(entry, index))) return ArcCancelled;
    }
    // Comes before the question of damage, so that a cancelled command is not reported as a broken
    // archive.
    if (run.cancelled()) return ArcCancelled;
    if (!contents.damaged) return ArcDone;
    run.failed(run.command.archive, GetText(Str::ArchiveIsBroken));
    return ArcDamaged;
}

int run(EngineRun& run) {
    if (run.command.letter == 'l') return ListAsText(run, list);
    // Images can only be listed, extracted and tested here.
    if (run.command.letter != 'x' && run.command.letter != 't') return ArcImpossible;
    DiscImage image;
    const Opened opened = open(run, image);
    if (opened == Opened::Unknown) return sevenZipHandler.run(run);
    return opened == Opened::Ready ? ReadDiscEntries(run, image) : ArcFailed;
}

int check(const ArcFile& file, uint16_t& kind) {
    DiscImage image;
    std::error_code reason;
    // The result is -1 when the file cannot be opened, 0 when the contents are damaged, and 1 when
    // they are whole.
    if (!image.open(file.path, reason, {}, file.dataOffset)) return -1;
    if (!image.read([] { return false; })) return sevenZipHandler.check(file, kind);
    return !image.contents().damaged;
}

}  // namespace

const ArcHandler discHandler = {list, run, check};
