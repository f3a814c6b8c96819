/*
 * Lists, runs and checks tar archives for the frontend through the table tarHandler. A listing
 * opens a TarArchive, takes entries from a TarReader, turns their names into paths with TarNames
 * and hands them to the batch; finish() then decides between done and damaged. Archives shown as a
 * single file take a way of their own, without being opened here.
 */
#include "engine/formats/tar/tar_handler.h"

#include <sys/stat.h>

#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "common/text/texts.h"
#include "engine/formats/tar/tar_names.h"
#include "engine/formats/tar/tar_reader.h"
#include "engine/frontend/list_text.h"

namespace {

ArcEntry emptyFacts() {
    ArcEntry facts{};
    facts.packedSize = facts.size = -1;
    facts.writeTime = facts.createTime = NoTime;
    facts.parent = UINT32_MAX;
    facts.attributes = AttributeArchive;
    facts.timeKind = TimeUnix;
    facts.osType = 0xFF;
    return facts;
}

ArcEntry factsOf(const TarEntry& entry) {
    ArcEntry facts = emptyFacts();
    facts.size = entry.size;
    // Contents are counted in whole blocks without the header: 1 stored byte gives 512, 513 give
    // 1024, and an empty file 0.
    facts.packedSize = TarPadded(entry.stored);
    facts.writeTime = entry.writeTime;
    facts.createTime = entry.createTime;
    facts.archiveIndex = entry.index;
    facts.mode = entry.mode;
    if (!(entry.mode & S_IWUSR)) facts.attributes |= AttributeReadOnly;
    if (entry.type == TarEntry::Folder) facts.kind |= EntryFolder | EntryOwnFolder;
    if (entry.type == TarEntry::HardLink) facts.kind |= EntryHardLink;
    if (!IsAscii(entry.name) && IsValidUtf8(entry.name)) facts.nameCode = static_cast<uint8_t>(TextCoding::Utf8);
    return facts;
}

std::string_view methodOf(const TarEntry& entry) {
    return entry.form == TarForm::Gnu ? "tar GNU" : entry.form == TarForm::Pax ? "tar PAX" : "tar POSIX";
}

int listPackedFile(EngineRun& run, const TarArchive& archive, EntryBatch& batch) {
    const PackedFile file = DescribePackedFile(run.command.archive, archive.kind());
    // The name promises a packed file but the contents are none, so it is refused as no archive
    // instead of being listed.
    if (file.isOnlyNamedSo) {
        run.failed(run.command.archive, GetText(Str::NotRecognisedAsArchive));
        return ArcFailed;
    }
    ArcEntry facts = emptyFacts();
    facts.size = file.size;
    facts.packedSize = file.packedSize;
    facts.writeTime = file.writeTime;
    facts.crc = file.crc;
    return batch.add(file.name, file.method, {}, facts) ? ArcDone : ArcCancelled;
}

// What a listing gives as the packed size: the room in the tar, or that only where the tar is not packed as a whole.
enum class TarSizes { Stored, Packed };

int listWith(EngineRun& run, EntryBatch& batch, TarSizes sizes) {
    TarArchive archive(run);
    if (archive.isSingle()) return listPackedFile(run, archive, batch);
    if (!archive.open(true)) return ArcFailed;
    run.start(archive.size(), 0);
    TarNames names(run);
    TarReader reader(archive.stream());
    TarEntry entry;
    // Set before names are filtered, so an archive whose entries were all left out still counts as
    // damaged and not as failed when its end is bad.
    bool any = false;
    while (!run.cancelled() && reader.next(entry)) {
        any = true;
        archive.tellProgress();
        const std::string path = names.path(entry.name);
        if (path.empty() || names.isLeftOut(entry, path)) continue;
        const bool isLink = entry.type == TarEntry::Link || entry.type == TarEntry::HardLink;
        const std::string target = isLink ? names.text(entry.target) : "";
        ArcEntry facts = factsOf(entry);
        // Entries packed together have no packed size of their own. In a TarGz a file of 1 byte
        // gives -1 here, but 512 for TarSizes::Stored.
        if (sizes == TarSizes::Packed && archive.kind() != TarArchiveKind::Tar) facts.packedSize = -1;
        if (!batch.add(path, methodOf(entry), target, facts)) return ArcCancelled;
    }
    const bool sound = archive.finish(reader);
    // Asked before the result of finish() is used, since a cancelled run makes that false, too,
    // and would be reported as damage.
    if (run.cancelled()) return ArcCancelled;
    if (sound) return ArcDone;
    run.failed(run.command.archive, archive.trouble(&reader));
    return any ? ArcDamaged : ArcFailed;
}

int list(EngineRun& run, EntryBatch& batch) {
    return listWith(run, batch, TarSizes::Packed);
}

int listStored(EngineRun& run, EntryBatch& batch) {
    return listWith(run, batch, TarSizes::Stored);
}

int run(EngineRun& run) {
    switch (run.command.letter) {
        case 'l':
            // Both headings are 11 characters wide, so the column keeps its place whichever is
            // chosen.
            return ListAsText(run, listStored,
                              GetProfileInt({"Tar32", "ExtractTarInOneStep"}) ? "Stored size" : "  Comp size");
        case 't':
        case 'x':
            return ReadTarEntries(run);
        case 'a':
            return CreateTar(run);
        default:
            return ArcImpossible;
    }
}

// Every header has its checksum; of a packed archive only the first one is looked at.
int check(const ArcFile& file, uint16_t& kind) {
    ArcCommand command;
    command.archive = file.path;
    ArcResult ignored;
    // The run writes to a result that is thrown away, so a failed check leaves no message. Handing
    // over the file lets the archive take the kind already noted with it.
    EngineRun quiet(command, nullptr, ignored, file);
    TarArchive archive(quiet);
    if (isSingleStream(archive.kind()) || archive.isSingle()) return ArcHandler::CannotBeChecked;
    if (!archive.open(false)) return -1;
    TarReader reader(archive.stream());
    TarEntry entry;
    bool any = false;
    while (reader.next(entry)) {
        any = true;
        if (archive.kind() != TarArchiveKind::Tar) break;
    }
    kind = reader.damaged() ? ArcHandler::BrokenHeader : 0;
    // 1 means no damage was met, also when there was no entry; 0 means damage after at least one
    // good entry; -1 means damage before any.
    return !reader.damaged() ? 1 : any ? 0 : -1;
}

}  // namespace

const ArcHandler tarHandler = {list, run, check};

int TarDamaged(EngineRun& run, const std::string& reason) {
    // A cancelled read looks like a failed one, so the wish to stop is asked for first and no
    // reason is added then.
    if (run.cancelled()) return run.outcome();
    run.failed(run.command.archive, reason);
    return ArcDamaged;
}
