#include <algorithm>
#include <optional>

#include "common/process/parallel.h"
#include "common/text/sizes.h"
#include "common/text/texts.h"
#include "engine/codecs/in_order.h"
#include "engine/formats/cab/cab_handler.h"
#include "engine/formats/cab/folder_output.h"
#include "engine/frontend/program_report.h"
#include "engine/frontend/selection.h"

namespace {

class Job {
public:
    Job(EngineRun& run, Cabinet& cabinet) : run(run), cabinet(cabinet), testing(run.command.letter == 't') {}

    int all() {
        run.log((testing ? "Testing archive : " : "Extracting from archive : ") + run.command.archive + "\n");
        if (const std::string note = LeadingDataNote(run.file()); testing && !note.empty()) run.log(note);
        if (testing && cabinet.isSet()) run.log(GetText(Str::IsMultiVolumeArchive));
        choose();
        while (lacksVolume()) {
            const auto path = run.nextVolume(cabinet.wantedNext());
            if (!path) return aborted();
            if (cabinet.openNext(*path)) choose();
        }
        run.start(bytes, count);
        return testing ? test() : extract();
    }

private:
    int aborted() {
        run.log("\naborted.");
        return run.outcome();
    }

    void choose() {
        Selection selection(run.command.names);
        std::vector<std::string_view> paths;
        for (const CabFile& file : cabinet.files()) paths.push_back(file.path);
        if (!selection.everything()) selection.settle(paths);
        chosen.assign(cabinet.folders().size(), {});
        lost.clear();
        bytes = count = 0;
        for (uint32_t index = 0; index < paths.size(); ++index) {
            if (!selection.wants(paths[index], index)) continue;
            const CabFile& file = cabinet.files()[index];
            bytes += file.size;
            ++count;
            (file.folder < chosen.size() ? chosen[file.folder] : lost).push_back(index);
        }
        missing = selection.notFound();
    }

    // Only what is wanted is worth a question.
    bool lacksVolume() const {
        if (run.command.names.empty())
            return !cabinet.wantedNext().empty();  // it may hold files that are not known yet
        for (size_t i = 0; i < chosen.size(); ++i) {
            const CabFolder& folder = cabinet.folders()[i];
            if (!folder.lacksEnd) continue;
            const uint64_t whole = uint64_t{folder.blocks() - 1} * CabBlockSize;  // the last block goes on there
            for (const uint32_t index : chosen[i]) {
                if (uint64_t{cabinet.files()[index].offset} + cabinet.files()[index].size > whole) return true;
            }
        }
        return false;
    }

    void reportMissing() {
        for (const std::string& name : missing) run.failed(name, FormatText(Str::NamedItemNotFound, name));
        for (const uint32_t index : lost) run.failed(cabinet.files()[index].path, GetText(Str::ArchiveIsBroken));
        for (size_t i = 0; i < chosen.size(); ++i) {
            if (!cabinet.folders()[i].lacksBegin) continue;
            const std::string reason = FormatText(Str::NamedItemNotFound, cabinet.volumes().front().previous);
            for (const uint32_t index : chosen[i]) run.failed(cabinet.files()[index].path, reason);
            chosen[i].clear();
        }
        if (!cabinet.isDamaged() && !cabinet.isCut()) return;
        run.failed(run.command.archive, FormatText(Str::CabinetBrokenSizeMismatch, run.command.archive));
        isBroken = true;
    }

    int extract() {
        reportMissing();
        Extraction output(run);
        if (!output.ready() || !output.hasRoom(bytes)) return ArcFailed;
        RunParallel(chosen.size(), WorkerCount(), [&](size_t folder, unsigned) {
            if (!chosen[folder].empty()) ExtractCabFolder(run, output, cabinet, folder, std::move(chosen[folder]));
            return !run.cancelled();
        });
        output.finish();
        return run.cancelled() ? aborted() : run.outcome();
    }

    struct Verdict {
        std::string text;
        bool isSound = true;
    };

    int test() {
        reportMissing();
        std::vector<Verdict> verdicts(chosen.size());
        RunInOrder(
            chosen.size(), WorkerCount(), chosen.size(),
            [&](size_t folder, unsigned) {
                if (!run.cancelled() && !chosen[folder].empty()) verdicts[folder] = testFolder(folder);
            },
            [&](size_t folder) {
                if (!verdicts[folder].text.empty()) run.log(verdicts[folder].text);
                isBroken |= !verdicts[folder].isSound;
                return !run.cancelled();
            });
        if (run.cancelled()) return aborted();
        run.log(GetText(isBroken || !lost.empty() ? Str::ArchiveIsBroken : Str::NoErrors));
        return isBroken || !lost.empty() ? ArcDamaged : run.outcome();
    }

    Verdict testFolder(size_t number) {
        Verdict verdict{"checking data area #" + std::to_string(number) + "...\n"};
        uint64_t length = 0;
        for (const uint32_t index : chosen[number]) {
            const CabFile& file = cabinet.files()[index];
            run.item(file.path);
            verdict.text += "checked " + file.path + "\n";
            length = std::max(length, uint64_t{file.offset} + file.size);
        }
        const CabFolder& folder = cabinet.folders()[number];
        CabBlockReader blocks(cabinet, folder);
        const CabData data = UnpackCabFolder(blocks, folder, length, [&](std::string_view piece) {
            run.advance(piece.size());
            return !run.cancelled();
        });
        verdict.isSound = data == CabData::Good;
        const auto tellBadBlock = [&] {
            verdict.isSound = false;
            verdict.text += FormatText(Str::CabinetBlockChecksumError, blocks.number(), FormatThousands(blocks.begin()),
                                       FormatThousands(blocks.end()));
        };
        if (data == CabData::BadChecksum) tellBadBlock();
        // Behind the last file, or behind the damage, there are still checksums.
        auto state = data == CabData::Good || data == CabData::BadChecksum ? blocks.next() : CabBlockReader::End;
        for (; state == CabBlockReader::Good || state == CabBlockReader::BadChecksum; state = blocks.next()) {
            if (run.cancelled()) return verdict;
            if (state == CabBlockReader::BadChecksum) tellBadBlock();
        }
        verdict.isSound &= state == CabBlockReader::End;
        for (const uint32_t index : chosen[number]) {
            const CabFile& file = cabinet.files()[index];
            if (verdict.isSound)
                run.count(false, file.size);
            else
                run.failed(file.path, CabTroubleText(data));
        }
        verdict.text += verdict.isSound ? "> Check sum ok!\n" : "";
        return verdict;
    }

    EngineRun& run;
    Cabinet& cabinet;
    const bool testing;
    std::vector<std::vector<uint32_t>> chosen;  // files of each folder
    std::vector<uint32_t> lost;                 // whose folder does not exist
    std::vector<std::string> missing;
    uint64_t bytes = 0;
    uint32_t count = 0;
    bool isBroken = false;
};

}  // namespace

int ReadCabFiles(EngineRun& run) {
    Cabinet cabinet;
    if (!OpenCabinet(run, cabinet)) return ArcFailed;
    return Job(run, cabinet).all();
}
