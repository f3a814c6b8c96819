#include <algorithm>
#include <atomic>
#include <memory>

#include "common/process/parallel.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/formats/lzh/decoder.h"
#include "engine/formats/lzh/lzh_handler.h"
#include "engine/frontend/attributes.h"
#include "engine/frontend/entry_sink.h"
#include "engine/frontend/program_report.h"
#include "engine/frontend/selection.h"

namespace {

class Job {
public:
    Job(EngineRun& run, LzhArchive& archive) : run(run), archive(archive), sink(run, {}), testing(sink.isTesting()) {}

    int all() {
        run.log((testing ? "Processing archive : " : "Extracting from archive : ") + run.command.archive + "\n");
        if (const std::string note = LeadingDataNote(run.file()); testing && !note.empty()) run.log(note);
        choose();
        run.start(bytes, static_cast<uint32_t>(members.size()));
        if (!sink.begin() || !sink.hasRoom(bytes)) return ArcFailed;
        for (Member& member : members) {
            const LzhHeader& header = member.header;
            if (header.isFolder())
                sink.expectFolder(header.path, member.index, header.mode);
            else
                member.comesAgain = sink.expect(header.path);
        }
        const unsigned threads = WorkerCount();
        std::vector<std::unique_ptr<LzhDecoder>> decoders(threads);
        RunParallel(members.size(), threads, [&](size_t member, unsigned worker) {
            if (!decoders[worker]) decoders[worker] = std::make_unique<LzhDecoder>();
            read(*decoders[worker], members[member]);
            return !run.cancelled();
        });
        sink.finish();
        return testing ? verdict() : finish();
    }

private:
    struct Member {
        LzhHeader header;
        uint32_t index;
        bool comesAgain = false;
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
        ReportNotFound(run, selection.notFound());
    }

    void read(LzhDecoder& decoder, const Member& member) {
        const LzhHeader& header = member.header;
        OutputItem item;
        item.path = header.path;
        item.index = member.index;
        item.size = static_cast<int64_t>(std::min<uint64_t>(header.size, INT64_MAX));
        item.writeTime = header.writeTime;
        item.timeKind = header.timeKind;
        item.mode = header.mode;
        item.attributes = header.attributes & DosAttributes;
        item.comesAgain = member.comesAgain;
        run.item(item.path);
        const LzhMethod method = LzhMethodOf(header.method);
        if (method == LzhMethod::Unknown) return refuse(item, "Unkown method");
        if (method == LzhMethod::Folder) return header.link.empty() ? sink.folder(item) : sink.link(item, header.link);
        if (header.end() > archive.fileSize()) return refuse(item, GetText(Str::ArchiveIsBroken));

        FilePart packed(archive.file(), header.dataAt, header.packedSize);
        EntrySink::File file(sink, item);
        const auto take = [&](std::string_view piece) {
            run.advance(piece.size());
            return file.write(piece);
        };
        uint16_t crc = 0;
        const LzhDataState state = decoder.run(method, packed, header.size, take, crc);
        if (state == LzhDataState::Stopped) return;
        if (state == LzhDataState::Good && (crc == header.crc || !header.hasCrc)) return file.keep();
        if (const std::string trouble = packed.trouble(); !trouble.empty()) return refuse(item, trouble);
        sink.damaged(item, "CRC error!", testing ? "Tested   CRC error!  " : "Melted   CRC error!  ");
        if (crcErrors++ == 0 && !testing && !run.contentsTaker && members.size() > 1) askToGoOn(header.path);
    }

    void refuse(const OutputItem& item, const std::string& reason) {
        sink.damaged(item, reason, "Error !  ", "  " + reason);
        ++damaged;
    }

    // Once. It is marked as information so that scripts, and hosts that do not answer, go on without a word.
    void askToGoOn(const std::string& path) {
        constexpr int informationWithYesNo = 0x44, no = 7;
        const std::string question = "'" + path + "'\n\n" + GetText(Str::CrcErrorContinueQuestion);
        if (run.message(informationWithYesNo, question) == no) run.cancel();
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
    EntrySink sink;
    const bool testing;
    std::vector<Member> members;
    uint64_t bytes = 0;
    std::atomic<int> crcErrors = 0, damaged = 0;
};

}  // namespace

int ReadLzhMembers(EngineRun& run) {
    LzhArchive archive;
    if (!OpenLzh(run, archive)) return ArcFailed;
    return Job(run, archive).all();
}
