/*
 * Turns each command letter into work on a `sz::Archive` and hands the results to the host through
 * `sevenZipHandler`. Listing opens the archive, passes over what `isListed` rejects and gives the
 * rest to a batch; the text list and the one for showing share that path, but only the latter adds
 * a note on what follows. Unpacking, testing and changing go to `readItems` and `changeArchive`.
 */
#include "engine/formats/sevenzip/handler.h"

#include "engine/formats/sevenzip/archive.h"
#include "engine/frontend/list_text.h"
#include "engine/frontend/utf8_names.h"

namespace {

int list(sz::Archive& archive, EngineRun& run, EntryBatch& batch) {
    const Utf8Names utf8;
    const int code = archive.open(run);
    if (code != ArcDone) return code;
    for (uint32_t index = 0; index < archive.count(); ++index) {
        const std::string path = archive.path(index);
        if (!archive.isListed(index, path)) continue;
        std::string target = archive.linkTarget(index);
        // A symbolic link wins; the target of a hard link counts only where there is none.
        if (target.empty()) target = archive.hardLinkTarget(index);
        if (!batch.add(path, archive.method(index), target, archive.facts(index))) return ArcCancelled;
    }
    if (const std::string comment = archive.comment(); !comment.empty() && run.command.type == ArchiveTypeCode::Arj)
        run.comment(comment);
    return archive.isDamaged() ? ArcDamaged : ArcDone;
}

int listAsText(EngineRun& run, EntryBatch& batch) {
    sz::Archive archive;
    return list(archive, run, batch);
}

// Whoever shows the entries as the contents of the file has to say what they are not.
int listToShow(EngineRun& run, EntryBatch& batch) {
    sz::Archive archive;
    const int code = list(archive, run, batch);
    if (code == ArcDone) archive.tellWhatFollows(run);
    return code;
}

int run(EngineRun& run) {
    const Utf8Names utf8;
    switch (run.command.letter) {
        case 'l':
            return ListAsText(run, listAsText);
        case 't':
        case 'x':
            return sz::readItems(run);
        case 'a':
        case 'f':
        case 'd':
        case 'n':
            return sz::changeArchive(run);
        default:
            return ArcImpossible;
    }
}

// Answers -1 for a file that the probe does not take, 0 for a damaged archive and 1 for a sound
// one.
int check(const ArcFile& file, uint16_t&) {
    sz::Archive archive;
    return archive.probe(file) < 0 ? -1 : !archive.isDamaged();
}

}  // namespace

const ArcHandler sevenZipHandler = {listToShow, run, check};
