/*
 * Ties cabinets to the engine. The table cabHandler offers listing, the commands by letter and a
 * quick check of a file; listing goes through OpenCabinet, which also settles how names are read,
 * and turns each file into an entry with CabFacts.
 */
#include "engine/formats/cab/cab_handler.h"

#include <sys/stat.h>

#include "common/text/coding.h"
#include "common/text/texts.h"
#include "engine/frontend/attributes.h"
#include "engine/frontend/new_archive_file.h"

namespace {

int list(EngineRun& run, EntryBatch& batch) {
    Cabinet cabinet;
    if (!OpenCabinet(run, cabinet)) return ArcFailed;
    for (uint32_t index = 0; index < cabinet.files().size(); ++index) {
        const CabFile& file = cabinet.files()[index];
        if (!batch.add(file.path, cabinet.method(file), {}, CabFacts(file, index))) return ArcCancelled;
    }
    // Damage is told only after the batch has got each file that could be read.
    if (!cabinet.isDamaged() && !cabinet.isCut()) return ArcDone;
    run.failed(run.command.archive, FormatText(Str::CabinetBrokenSizeMismatch, run.command.archive));
    return ArcDamaged;
}

int run(EngineRun& run) {
    switch (run.command.letter) {
        case 'l':
            return ListCabText(run);
        case 't':
        case 'x':
            return ReadCabFiles(run);
        case 'a':
        case 'd':
        case 'n':
        case 'A':
        case 'U':
        case 'F':
            return ChangeCab(run);
        case 'j':
            return CutProgramOff(run, [](const std::string& path, uint64_t begin) {
                Cabinet cabinet;
                std::error_code reason;
                return cabinet.open(path, begin, reason);
            });
        default:
            return ArcImpossible;
    }
}

// Gives -1 for no cabinet, 0 with BrokenHeader in `kind` for a damaged or cut one, and 1 for a
// whole one.
int check(const ArcFile& file, uint16_t& kind) {
    Cabinet cabinet;
    std::error_code reason;
    if (!cabinet.open(file.path, file.dataOffset, reason)) return -1;
    kind = cabinet.isDamaged() || cabinet.isCut() ? ArcHandler::BrokenHeader : 0;
    return kind ? 0 : 1;
}

}  // namespace

const ArcHandler cabHandler = {list, run, check};

bool OpenCabinet(EngineRun& run, Cabinet& cabinet) {
    std::error_code reason;
    const std::string& path = run.command.archive;
    if (cabinet.open(path, run.file().dataOffset, reason)) {
        // The code page is judged by the names that need one. A name marked as UTF-8 takes part
        // only if its bytes are not valid UTF-8, so a wrong mark does no harm to the choice.
        cabinet.readNames(JudgeNames(path, &run, [&](const auto& look) {
            for (const CabFile& file : cabinet.files()) {
                if (!(file.attributes & CabFile::Utf8Name && IsValidUtf8(file.stored))) look(file.stored);
            }
        }));
        return true;
    }
    // Without a system error the file could be read but is no cabinet.
    run.failed(path, reason ? SystemErrorText(reason) : GetText(Str::NotRecognisedAsArchive));
    return false;
}

ArcEntry CabFacts(const CabFile& file, uint32_t index) {
    ArcEntry facts{};
    facts.size = file.size;
    // Files are packed together in folders, so a single one has no packed size.
    facts.packedSize = -1;
    facts.writeTime = FromDosTime(file.dosTime);
    facts.createTime = NoTime;
    facts.parent = UINT32_MAX;
    facts.archiveIndex = index;
    facts.attributes = file.attributes & DosAttributes;
    // Without this mark the mode stays 0, which leaves the rights open.
    if (file.attributes & CabFile::Executable)
        facts.mode = S_IFREG | (file.attributes & AttributeReadOnly ? 0555 : 0755);
    facts.timeKind = TimeDos;
    facts.osType = 0xFF;
    facts.nameCode = static_cast<uint8_t>(file.attributes & CabFile::Utf8Name ? TextCoding::Utf8 : TextCoding::Old);
    return facts;
}
