#include <algorithm>
#include <atomic>
#include <memory>
#include <optional>

#include "common/process/parallel.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/formats/lzh/decoder.h"
#include "engine/formats/lzh/lzh_handler.h"
#include "engine/frontend/attributes.h"
#include "engine/frontend/extraction.h"
#include "engine/frontend/program_report.h"
#include "engine/frontend/selection.h"

namespace {

constexpr uint64_t small = 4 * 1024 * 1024;  // up to here contents are unpacked in memory before anything is on disk

class Job {
public:
    Job(EngineRun& run, LzhArchive& archive) : run(run), archive(archive), testing(run.command.letter == 't') {}

    int all() {
        run.log((testing ? "Processing archive : " : "Extracting from archive : ") + run.command.archive + "\n");
        if (const std::string note = LeadingDataNote(run.file()); testing && !note.empty()) run.log(note);
        choose();
        run.start(bytes, static_cast<uint32_t>(members.size()));
        if (!testing) {
            output.emplace(run);
            if (!output->ready() || !output->hasRoom(bytes)) return ArcFailed;
        }
        const unsigned threads = WorkerCount();
        std::vector<std::unique_ptr<Worker>> workers(threads);
        RunParallel(members.size(), threads, [&](size_t member, unsigned worker) {
            if (!workers[worker]) workers[worker] = std::make_unique<Worker>();
            read(*workers[worker], members[member]);
            return !run.cancelled();
        });
        if (output) output->finish();
        return testing ? verdict() : finish();
    }

private:
    struct Member {
        LzhHeader header;
        uint32_t index;
    };
    struct Worker {
        LzhDecoder decoder;
        std::string contents;
    };

    void choose() {
        LzhHeader header;
        for (uint32_t index = 0; archive.next(header) && !run.cancelled(); ++index) {
            members.push_back({std::move(header), index});
        }
        Selection selection(run.command.names);
        if (!selection.everything()) {
            std::vector<std::string_view> paths;
            for (const Member& member : members) paths.push_back(member.header.path);
            selection.settle(paths);
        }
        std::erase_if(members,
                      [&](const Member& member) { return !selection.wants(member.header.path, member.index); });
        for (const Member& member : members) bytes += std::min(member.header.size, UINT64_MAX - bytes);
        for (const std::string& name : selection.notFound()) run.failed(name, FormatText(Str::NamedItemNotFound, name));
    }

    void read(Worker& worker, const Member& member) {
        const LzhHeader& header = member.header;
        OutputItem item;
        item.path = header.path;
        item.index = member.index;
        item.size = static_cast<int64_t>(std::min<uint64_t>(header.size, INT64_MAX));
        item.writeTime = header.writeTime;
        item.timeKind = header.timeKind;
        item.mode = header.mode;
        item.attributes = header.attributes & DosAttributes;
        run.item(item.path);
        const LzhMethod method = LzhMethodOf(header.method);
        if (method == LzhMethod::Unknown) return refuse(item.path, "Unkown method");
        if (method == LzhMethod::Folder) {
            if (testing)
                run.count(true, 0);
            else if (header.link.empty())
                output->folder(item);
            else
                output->link(item, header.link);
            return passed(item.path);
        }
        if (header.end() > archive.fileSize()) return refuse(item.path, GetText(Str::ArchiveIsBroken));
        if (header.size <= small)
            readSmall(worker, header, method, item);
        else
            readLarge(worker, header, method, item);
    }

    void passed(const std::string& path) { run.log((testing ? "Tested   " : "Extracted   ") + path); }

    void refuse(const std::string& path, const std::string& reason) {
        run.failed(path, reason);
        run.log("Error !  " + path + "  " + reason);
        ++damaged;
    }

    // True when the data is sound.
    bool unpack(Worker& worker, const LzhHeader& header, LzhMethod method, const LzhDecoder::Sink& sink) {
        FilePart packed(archive.file(), header.dataAt, header.packedSize);
        uint16_t crc = 0;
        const LzhDataState state = worker.decoder.run(method, packed, header.size, sink, crc);
        if (state == LzhDataState::Stopped) return false;
        if (state == LzhDataState::Good && (crc == header.crc || !header.hasCrc)) return true;
        const std::string reason = "CRC error!";
        run.failed(header.path, reason);
        run.log((testing ? "Tested   " : "Melted   ") + reason + "  " + header.path);
        if (crcErrors++ == 0 && !testing && !run.contentsTaker && members.size() > 1) askToGoOn(header.path);
        return false;
    }

    // Once. It is marked as information so that scripts, and hosts that do not answer, go on without a word.
    void askToGoOn(const std::string& path) {
        constexpr int informationWithYesNo = 0x44, no = 7;
        const std::string question = "'" + path + "'\n\n" + GetText(Str::CrcErrorContinueQuestion);
        if (run.message(informationWithYesNo, question) == no) run.cancel();
    }

    void readSmall(Worker& worker, const LzhHeader& header, LzhMethod method, const OutputItem& item) {
        worker.contents.clear();
        const bool isSound = unpack(worker, header, method, [&](std::string_view piece) {
            worker.contents += piece;
            return !run.cancelled();
        });
        run.advance(header.size);
        if (!isSound) return;
        if (testing) run.count(false, worker.contents.size());
        if (testing || output->store(item, worker.contents))
            passed(item.path);
        else
            run.log("Skipped  " + item.path);
    }

    void readLarge(Worker& worker, const LzhHeader& header, LzhMethod method, const OutputItem& item) {
        std::optional<OutputFile> file;
        std::error_code reason;
        bool skipped = false;
        // Nobody is asked before the data shows itself readable.
        const auto hasFile = [&] {
            if (!file && !skipped) {
                if (auto made = output->create(item))
                    file.emplace(std::move(*made));
                else
                    skipped = true;
            }
            return file.has_value();
        };
        const bool isSound = unpack(worker, header, method, [&](std::string_view piece) {
            run.advance(piece.size());
            return !run.cancelled() && (testing || (hasFile() && file->write(piece, reason)));
        });
        if (skipped) run.log("Skipped  " + item.path);
        if (isSound && testing) run.count(false, header.size);
        if (isSound && (testing || file->keep(reason))) passed(item.path);
        if (reason && !run.cancelled()) run.failed(item.path, SystemErrorText(reason));
    }

    // An archive that ends early is damaged, even when every member that is there was good.
    bool isWhole() {
        const std::string reason = archive.endText();
        if (!reason.empty()) run.failed(run.command.archive, reason);
        return reason.empty() && damaged == 0;
    }

    int finish() {
        const bool whole = isWhole();
        const int outcome = run.outcome();
        if (outcome == ArcCancelled) run.log("\naborted.");
        if (!whole) run.log("\n" + (archive.endText().empty() ? GetText(Str::ArchiveIsBroken) : archive.endText()));
        return outcome;
    }

    int verdict() {
        const bool whole = isWhole();
        const int outcome = run.outcome();
        if (outcome == ArcCancelled || outcome == ArcFailed) {
            run.log("\naborted.");
            return outcome;
        }
        if (crcErrors) {
            const std::string text = FormatText(Str::CrcErrorsFoundCount, "", crcErrors.load());
            run.log("\n" + text.substr(text.find_first_not_of("\r\n")));
            return ArcHeaderError;
        }
        if (!whole) {
            run.log("\n" + (archive.endText().empty() ? GetText(Str::ArchiveIsBroken) : archive.endText()));
            return ArcDamaged;
        }
        if (outcome != ArcDone) return outcome;
        if (archive.end() == LzhArchive::End::Unmarked) {
            run.log("\n" + GetText(Str::EndMarkMissing));
            return ArcEndMarkMissing;
        }
        run.log("\nCRC " + GetText(Str::NoErrors));
        return ArcDone;
    }

    EngineRun& run;
    LzhArchive& archive;
    const bool testing;
    std::vector<Member> members;
    uint64_t bytes = 0;
    std::atomic<int> crcErrors = 0, damaged = 0;
    std::optional<Extraction> output;
};

}  // namespace

int ReadLzhMembers(EngineRun& run) {
    LzhArchive archive;
    if (!OpenLzh(run, archive)) return ArcFailed;
    return Job(run, archive).all();
}
