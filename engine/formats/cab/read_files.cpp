#include <algorithm>

#include "common/process/parallel.h"
#include "common/text/sizes.h"
#include "common/text/texts.h"
#include "engine/codecs/in_order.h"
#include "engine/formats/cab/cab_handler.h"
#include "engine/formats/cab/folder_output.h"
#include "engine/frontend/program_report.h"
#include "engine/frontend/selection.h"

namespace {

constexpr EntryWords words = {.tested = "checked "};

class Job {
public:
    Job(EngineRun& run, Cabinet& cabinet)
        : run(run),
          cabinet(cabinet),
          sink(run, words),
          testing(run.command.letter == 't'),
          onlyOpened(run.has("-k-")),
          wantsAll(run.command.names.empty() && !onlyOpened) {}

    int all() {
        run.log((testing ? "Testing archive : " : "Extracting from archive : ") + run.command.archive + "\n");
        if (const std::string note = LeadingDataNote(run.file()); testing && !note.empty()) run.log(note);
        if (testing && cabinet.isSet()) run.log(GetText(Str::IsMultiVolumeArchive));
        choose();
        if (!sink.begin() || !sink.hasRoom(start())) return ArcFailed;
        // What lies whole in the volumes that are here does not wait for the others.
        while (true) {
            takeWhatIsHere();
            testing ? test() : extract();
            if (run.cancelled() || !lacksVolume()) break;
            const auto path = run.nextVolume(cabinet.wantedNext());
            if (!path) break;
            if (!cabinet.openNext(*path)) continue;
            choose();
            start();
        }
        if (!run.cancelled()) reportMissing();
        sink.finish();
        if (run.cancelled()) {
            run.log("\naborted.");
            return run.outcome();
        }
        if (!testing) return run.outcome();
        run.log(GetText(isBroken ? Str::ArchiveIsBroken : Str::NoErrors));
        return isBroken ? ArcDamaged : run.outcome();
    }

private:
    void choose() {
        Selection selection(run.command.names);
        std::vector<std::string_view> paths;
        for (const CabFile& file : cabinet.files()) paths.push_back(file.path);
        if (!selection.everything()) selection.settle(paths);
        taken.resize(paths.size());
        comesAgain.resize(paths.size());
        wanted.clear();
        for (uint32_t index = 0; index < paths.size(); ++index) {
            if (onlyOpened && cabinet.volumes()[cabinet.files()[index].volume].path != run.command.archive) continue;
            if (selection.wants(paths[index], index) && !taken[index]) wanted.push_back(index);
        }
        missing = selection.notFound();
    }

    uint64_t start() {
        uint64_t bytes = 0;
        for (const uint32_t index : wanted) bytes += cabinet.files()[index].size;
        run.start(bytes, static_cast<uint32_t>(wanted.size()));
        return bytes;
    }

    bool isHere(const CabFile& file) const {
        if (file.folder >= cabinet.folders().size()) return false;
        const CabFolder& folder = cabinet.folders()[file.folder];
        if (folder.lacksBegin || !folder.lacksEnd) return !folder.lacksBegin;
        const uint64_t whole = uint64_t{folder.blocks() - 1} * CabBlockSize;  // the last block goes on there
        return uint64_t{file.offset} + file.size <= whole;
    }

    void takeWhatIsHere() {
        chosen.assign(cabinet.folders().size(), {});
        std::erase_if(wanted, [&](uint32_t index) {
            const CabFile& file = cabinet.files()[index];
            if (!isHere(file)) return false;
            taken[index] = true;
            comesAgain[index] = sink.expect(file.path);
            chosen[file.folder].push_back(index);
            return true;
        });
    }

    // Only what is wanted is worth a question.
    bool lacksVolume() const {
        if (wantsAll) return !cabinet.wantedNext().empty();  // it may hold files that are not known yet
        return std::ranges::any_of(wanted, [&](uint32_t index) {
            const uint32_t folder = cabinet.files()[index].folder;
            return folder < cabinet.folders().size() && cabinet.folders()[folder].lacksEnd;
        });
    }

    void reportMissing() {
        ReportNotFound(run, missing);
        for (const uint32_t index : wanted) {
            const CabFile& file = cabinet.files()[index];
            const bool isLost = file.folder >= cabinet.folders().size();
            const std::string volume = isLost ? "" : nameOfMissingVolume(cabinet.folders()[file.folder]);
            run.failed(file.path, isLost ? GetText(Str::ArchiveIsBroken) : FormatText(Str::NamedItemNotFound, volume));
            isBroken |= isLost;
        }
        const std::string& archive = run.command.archive;
        if (wantsAll && wanted.empty() && !cabinet.wantedNext().empty())
            run.failed(archive, FormatText(Str::NamedItemNotFound, cabinet.wantedNext()));
        if (!cabinet.isDamaged() && !cabinet.isCut()) return;
        run.failed(archive, FormatText(Str::CabinetBrokenSizeMismatch, archive));
        isBroken = true;
    }

    std::string nameOfMissingVolume(const CabFolder& folder) const {
        return folder.lacksBegin ? cabinet.volumes().front().previous : cabinet.volumes().back().next;
    }

    void extract() {
        RunParallel(chosen.size(), WorkerCount(), [&](size_t folder, unsigned) {
            if (!chosen[folder].empty())
                ExtractCabFolder(run, sink, cabinet, folder, std::move(chosen[folder]), comesAgain);
            return !run.cancelled();
        });
    }

    struct Verdict {
        CabData data = CabData::Good;
        std::string text;
        bool isSound = true;
    };

    void test() {
        std::vector<Verdict> verdicts(chosen.size());
        RunInOrder(
            chosen.size(), WorkerCount(), chosen.size(),
            [&](size_t folder, unsigned) {
                if (!run.cancelled() && !chosen[folder].empty()) verdicts[folder] = testFolder(folder);
            },
            [&](size_t folder) {
                if (!run.cancelled() && !chosen[folder].empty()) tell(folder, verdicts[folder]);
                return !run.cancelled();
            });
    }

    void tell(size_t number, const Verdict& verdict) {
        run.log("checking data area #" + std::to_string(number) + "...");
        for (const uint32_t index : chosen[number]) {
            const CabFile& file = cabinet.files()[index];
            if (verdict.isSound)
                run.done({words.tested, file.path}, EngineRun::Kind::File, file.size);
            else
                run.refused({words.tested, file.path}, CabTroubleText(verdict.data));
        }
        run.log(verdict.isSound ? "> Check sum ok!\n" : verdict.text);
        isBroken |= !verdict.isSound;
    }

    Verdict testFolder(size_t number) {
        Verdict verdict;
        uint64_t length = 0;
        for (const uint32_t index : chosen[number]) {
            const CabFile& file = cabinet.files()[index];
            run.item(file.path);
            length = std::max(length, uint64_t{file.offset} + file.size);
        }
        const CabFolder& folder = cabinet.folders()[number];
        CabBlockReader blocks(cabinet, folder);
        const CabData data = UnpackCabFolder(blocks, folder, length, [&](std::string_view piece) {
            run.advance(piece.size());
            return !run.cancelled();
        });
        verdict.data = data;
        verdict.isSound = data == CabData::Good;
        const auto tellBadBlock = [&] {
            verdict.isSound = false;
            verdict.text += FormatText(Str::CabinetBlockChecksumError, blocks.number(), FormatThousands(blocks.begin()),
                                       FormatThousands(blocks.end()));
        };
        if (data == CabData::BadChecksum) tellBadBlock();
        if (verdict.isSound && folder.lacksEnd) return verdict;
        // Behind the last file, or behind the damage, there are still checksums.
        auto state = data == CabData::Good || data == CabData::BadChecksum ? blocks.next() : CabBlockReader::End;
        for (; state == CabBlockReader::Good || state == CabBlockReader::BadChecksum; state = blocks.next()) {
            if (run.cancelled()) return verdict;
            if (state == CabBlockReader::BadChecksum) tellBadBlock();
        }
        verdict.isSound &= state == CabBlockReader::End;
        return verdict;
    }

    EngineRun& run;
    Cabinet& cabinet;
    EntrySink sink;
    const bool testing, onlyOpened, wantsAll;
    std::vector<uint32_t> wanted;               // files that are still to be read
    std::vector<bool> taken, comesAgain;        // of every file
    std::vector<std::vector<uint32_t>> chosen;  // files of each folder that are read now
    std::vector<std::string> missing;
    bool isBroken = false;
};

}  // namespace

int ReadCabFiles(EngineRun& run) {
    Cabinet cabinet;
    if (!OpenCabinet(run, cabinet)) return ArcFailed;
    return Job(run, cabinet).all();
}
