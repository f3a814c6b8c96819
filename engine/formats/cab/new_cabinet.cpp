#include "engine/formats/cab/new_cabinet.h"

#include <algorithm>

#include "common/archives/bytes.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/formats/cab/blocks.h"
#include "engine/formats/cab/pack_folders.h"
#include "engine/formats/cab/tables.h"
#include "engine/formats/cab/volumes.h"
#include "engine/frontend/new_archive_file.h"

namespace {

constexpr uint64_t longestCabinet = INT32_MAX;  // older readers know no more
constexpr size_t mostFolders = 0xFFFC, mostFiles = 0xFFFF;

class Writer {
public:
    Writer(EngineRun& run, const Cabinet* old, CabPlan& plan)
        : run(run), old(old ? &old->volumes().front() : nullptr), cabinet(old), plan(plan), file(run) {}

    int all() {
        if (!fits()) return ArcFailed;
        if (!file.open() || !begin()) return run.outcome() == ArcDone ? ArcFailed : run.outcome();
        startProgress();
        for (uint32_t i = 0; i < plan.folders.size(); ++i) {
            if (plan.folders[i].old && !copyFolder(i)) return stopped();
        }
        PackCabFolders(run, plan, old ? old->dataReserve : 0, [&](CabPiece&& piece) { return take(std::move(piece)); });
        if (run.cancelled()) return stopped();
        if (std::ranges::any_of(plan.files, &CabPlan::File::losesBoth)) return ArcFailed;
        finishFiles();
        if (kept == 0) return run.outcome();  // nothing could be read
        if (!writeTables()) return stopped();
        if (const uint64_t volumeSize = WantedVolumeSize(run); volumeSize > 0 && !old)
            return SplitCabinet(run, file.path(), volumeSize);
        if (old && old->begin && !file.clearSignature()) return stopped();
        return file.commit(newest);
    }

private:
    int stopped() {
        run.log("\naborted.");
        return run.outcome() == ArcDone ? ArcFailed : run.outcome();
    }

    bool fits() {
        uint64_t size = 0;
        for (const CabPlan::File& each : plan.files) size += each.entry.size;
        if (size < longestCabinet && plan.files.size() <= mostFiles && plan.folders.size() <= mostFolders) return true;
        run.failed(run.command.archive, size < longestCabinet ? "キャビネットに格納できるファイルは 65,535 個までです。"
                                                              : GetText(Str::FilesOver2GbNotSupported));
        return false;
    }

    // What stands before the tables, and room for these.
    bool begin() {
        if (!old) {
            header = NewCabHeader(0, 0, {});
        } else {
            source = old->open();
            header.resize(static_cast<size_t>(old->foldersAt - old->begin));
            if (!source || !ReadAt(source.get(), old->begin, header.data(), header.size())) return false;
            if (old->begin && !file.copy(source.get(), 0, old->begin)) return false;
            ForgetCabSignature(header);
        }
        cabinetAt = file.position();
        blockCounts.resize(plan.folders.size());
        starts.resize(plan.folders.size());
        return file.write(std::string(tables().size(), '\0'));
    }

    std::string tables() const {
        CabTables made;
        const uint8_t reserve = old ? old->folderReserve : 0;
        for (size_t i = 0; i < plan.folders.size(); ++i) {
            const CabPlan::Folder& folder = plan.folders[i];
            const std::string reserved =
                folder.old ? cabinet->folders()[*folder.old].reserved : std::string(reserve, '\0');
            made.addFolder(starts[i], blockCounts[i], folder.type, reserved);
        }
        for (const CabPlan::File& each : plan.files) {
            if (!each.isLost) made.addFile(each.entry, static_cast<uint16_t>(each.entry.folder));
        }
        return made.finish(header, file.position() - cabinetAt);
    }

    void startProgress() {
        uint64_t bytes = 0;
        uint32_t files = 0;
        for (const CabPlan::Folder& folder : plan.folders) {
            bytes += folder.length;
            files += static_cast<uint32_t>(folder.files.size());
        }
        run.start(bytes, files);
    }

    bool copyFolder(uint32_t number) {
        const CabFolder& folder = cabinet->folders()[*plan.folders[number].old];
        const CabFolder::Part& part = folder.parts.front();
        CabBlockReader blocks(*cabinet, folder);
        CabBlockReader::State state;
        while ((state = blocks.next()) == CabBlockReader::Good && !run.cancelled()) continue;
        if (run.cancelled()) return false;
        if (state != CabBlockReader::End) {  // a change must not make damaged data look sound
            run.abort(run.command.archive, GetText(Str::ArchiveIsBroken));
            return false;
        }
        starts[number] = file.position() - cabinetAt;
        blockCounts[number] = part.blocks;
        return part.blocks == 0 || file.copy(source.get(), part.at, blocks.end());
    }

    bool take(CabPiece&& piece) {
        if (piece.isFirst) starts[piece.folder] = file.position() - cabinetAt;
        for (const CabPiece::Trouble& trouble : piece.troubles) {
            CabPlan::File& lost = plan.files[trouble.file];
            if (!lost.isLost) run.failed(lost.source, SystemErrorText(trouble.reason));
            lost.isLost = true;
        }
        blockCounts[piece.folder] = static_cast<uint16_t>(blockCounts[piece.folder] + piece.blocks);
        return file.write(piece.bytes);
    }

    void finishFiles() {
        const bool adding = run.command.letter == 'a';
        for (const CabPlan::File& each : plan.files) {
            if (each.isLost) continue;
            const bool isNew = !plan.folders[each.entry.folder].old;
            kept += isNew || !adding;
            newest = std::max(newest, FromDosTime(each.entry.dosTime));
            if (!adding || !isNew) continue;
            run.done({" Adding: ", each.entry.path}, EngineRun::Kind::File, each.entry.size);
        }
    }

    bool writeTables() {
        const uint64_t size = file.position() - cabinetAt;
        if (size > longestCabinet) {
            run.abort(run.command.archive, GetText(Str::FilesOver2GbNotSupported));
            return false;
        }
        return file.writeAt(cabinetAt, tables());
    }

    EngineRun& run;
    const CabVolume* const old;
    const Cabinet* const cabinet;
    CabPlan& plan;
    NewArchiveFile file;
    Descriptor source;       // the old one
    std::string header;      // up to the folder table
    uint64_t cabinetAt = 0;  // behind the program in front
    std::vector<uint64_t> starts;
    std::vector<uint16_t> blockCounts;
    size_t kept = 0;
    FileTime newest = NoTime;
};

}  // namespace

int WriteCabinet(EngineRun& run, const Cabinet* old, CabPlan& plan) {
    return Writer(run, old, plan).all();
}
