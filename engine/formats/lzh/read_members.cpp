/*
 * Tests or extracts the members of an archive. A first pass reads the headers to the archive's
 * end, and only then drops the members that were not asked for; the rest are announced to the sink
 * in archive order, unpacked on several threads, and summed up in a return code. The threads share
 * the run, the sink and a few atomic counters, while each has a decoder of its own. The closing
 * report depends on those counters and on how the header pass ended, so it must come after both.
 */
#include <algorithm>
#include <atomic>
#include <memory>

#include "common/process/parallel.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/formats/lzh/decoder.h"
#include "engine/formats/lzh/lzh_handler.h"
#include "engine/formats/lzh/mac_frame.h"
#include "engine/frontend/attributes.h"
#include "engine/frontend/entry_sink.h"
#include "engine/frontend/program_report.h"
#include "engine/frontend/selection.h"
#include "engine/frontend/tidy_path.h"

namespace {

class Job {
public:
    Job(EngineRun& run, LzhArchive& archive)
        : m_run(run), m_archive(archive), m_sink(run, {}), m_testing(m_sink.isTesting()) {}

    int all() {
        m_run.log((m_testing ? "Processing archive : " : "Extracting from archive : ") + m_run.command.archive + "\n");
        if (const std::string note = LeadingDataNote(m_run.file()); m_testing && !note.empty()) m_run.log(note);
        choose();
        m_run.start(m_bytes, static_cast<uint32_t>(m_members.size()));
        if (!m_sink.begin() || !m_sink.hasRoom(m_bytes)) return ArcFailed;
        // Settled before the threads start, so that read() can use `comesAgain` without a lock.
        for (Member& member : m_members) {
            const LzhHeader& header = member.header;
            if (header.isFolder())
                m_sink.expectFolder(header.path, member.index, header.mode);
            else
                member.comesAgain = m_sink.expect(header.path);
        }
        const unsigned threads = m_sink.readers(WorkerCount());
        std::vector<std::unique_ptr<LzhDecoder>> decoders(threads);
        RunParallel(m_members.size(), threads, [&](size_t member, unsigned worker) {
            if (!decoders[worker]) decoders[worker] = std::make_unique<LzhDecoder>();
            read(*decoders[worker], m_members[member]);
            return !m_run.cancelled();
        });
        m_sink.finish();
        return m_testing ? verdict() : finish();
    }

private:
    struct Member {
        LzhHeader header;
        uint32_t index;
        bool comesAgain = false;
    };

    void choose() {
        LzhHeader header;
        for (uint32_t index = 0; m_archive.next(header) && !m_run.cancelled(); ++index) {
            m_members.push_back({std::move(header), index});
            // Noted before the selection thins the list, since mayLackMembers() asks about the
            // archive's last member. `header` has been moved from, hence back().
            m_lastEnd = m_members.back().header.end();
        }
        bool isFile = false;
        // The callback ignores its index and answers from `isFile`, which the filter below must
        // set right before each wants().
        Selection selection(m_run.command.names, [&](uint32_t) { return isFile; });
        if (!selection.everything()) {
            std::vector<std::string_view> paths;
            for (const Member& member : m_members) paths.push_back(member.header.path);
            selection.settle(paths);
        }
        std::erase_if(m_members, [&](const Member& member) {
            isFile = !member.header.isFolder();
            return !selection.wants(member.header.path, member.index);
        });
        // Adds without wrapping round: at 10 below UINT64_MAX, a member of 50 bytes adds only 10.
        for (const Member& member : m_members) m_bytes += std::min(member.header.size, UINT64_MAX - m_bytes);
        ReportNotFound(m_run, selection.notFound());
    }

    // Runs on several threads at once, so what it counts is atomic. The closing report tells two
    // kinds of failure apart: refuse() counts in m_damaged, while contents that come out wrong
    // count in m_crcErrors.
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
        if (m_passesOn) item.comment = header.comment;
        m_run.item(item.path);
        const LzhMethod method = LzhMethodOf(header.method);
        if (method == LzhMethod::Unknown) return refuse(item, "Unkown method");
        if (method == LzhMethod::Folder)
            return header.link.empty() ? m_sink.folder(item) : m_sink.link(item, header.link);
        if (header.end() > m_archive.fileSize()) return refuse(item, GetText(Str::ArchiveIsBroken));

        FilePart packed(m_archive.file(), header.dataAt, header.packedSize);
        EntrySink::File file(m_sink, item);
        MacFrame frame(header);
        const auto take = [&](std::string_view piece) {
            // Counted ahead of the frame, because the total in m_bytes is made of the header
            // sizes.
            m_run.advance(piece.size());
            return file.write(frame.data(piece));
        };
        uint16_t crc = 0;
        const LzhDataState state = decoder.run(method, packed, header.size, take, crc);
        if (state == LzhDataState::Stopped) return;
        if (state == LzhDataState::Good && (crc == header.crc || !header.hasCrc)) {
            // Only sound contents get here; on the other ways out `file` is destroyed without
            // keep().
            file.keep();
            if (m_takesAll) keepBeside(item, frame.besideData());
            return;
        }
        // A failure to read the archive also spoils the sum, so it is looked for first and given
        // as the reason instead of a CRC error.
        if (const std::string trouble = packed.trouble(); !trouble.empty()) return refuse(item, trouble);
        if (header.end() == m_lastEnd) m_isLastDamaged = true;
        m_sink.damaged(item, "CRC error!", m_testing ? "Tested   CRC error!  " : "Melted   CRC error!  ");
        // What passes on to another archive does so as a whole or not at all.
        const bool hasUseForRest = !m_testing && !m_run.contentsTaker && !m_passesOn && m_members.size() > 1;
        // The increment comes first in the condition, so it counts each error even if no question
        // follows, and being atomic it lets just one thread see 0 and ask.
        if (m_crcErrors++ == 0 && hasUseForRest) askToGoOn(header.path);
    }

    // Takes a copy of the item, so times and attributes stay those of the main file while path and
    // size change. all() has not announced this path, so it is done here.
    void keepBeside(OutputItem item, const std::string& contents) {
        if (contents.empty()) return;
        item.path = PathBesideMacFile(item.path);
        item.comesAgain = m_sink.expect(item.path);
        item.size = static_cast<int64_t>(contents.size());
        m_sink.whole(item, contents);
    }

    void refuse(const OutputItem& item, const std::string& reason) {
        m_sink.damaged(item, reason, "Error !  ", "  " + reason);
        ++m_damaged;
    }

    // Once. It is marked as information so that scripts, and hosts that do not answer, go on without a word.
    void askToGoOn(const std::string& path) {
        constexpr int informationWithYesNo = 0x44, no = 7;
        const std::string question = "'" + path + "'\n\n" + GetText(Str::CrcErrorContinueQuestion);
        if (m_run.message(informationWithYesNo, question) == no) m_run.cancel();
    }

    // An archive that ends early is damaged, even when every member that is there was good.
    bool isWhole() {
        const std::string reason = m_archive.endText();
        const std::string loss = mayLackMembers() ? NamelessLossText : "";
        const char* between = reason.empty() || loss.empty() ? "" : "\n";
        if (!reason.empty() || !loss.empty()) m_run.failed(m_run.command.archive, reason + between + loss);
        return reason.empty() && m_damaged == 0;
    }

    // Zeros behind a damaged member may be more than the end: a download or a copy that broke off can have its full
    // size.
    bool mayLackMembers() const {
        const LzhArchive::End end = m_archive.end();
        // The end mark is one zero byte. With the last member ending at 1000, a file of 1001 bytes
        // simply ends, but one of 1500 raises the doubt if that member was damaged.
        const bool endsInZeros =
            end == LzhArchive::End::Marked && m_isLastDamaged && m_archive.fileSize() > m_lastEnd + 1;
        return endsInZeros || end == LzhArchive::End::Damaged || end == LzhArchive::End::Cut;
    }

    int finish() {
        const bool whole = isWhole();
        const int outcome = m_run.outcome();
        if (outcome == ArcCancelled) m_run.log("\naborted.");
        if (!whole)
            m_run.log("\n" + (m_archive.endText().empty() ? GetText(Str::ArchiveIsBroken) : m_archive.endText()));
        else if (m_archive.end() == LzhArchive::End::Unmarked)
            m_run.log("\n" + GetText(Str::EndMarkMissing));
        return outcome;
    }

    // The first finding in this order gives the code: a cancelled or failed run, CRC errors, other
    // damage, whatever else the run reports, a missing end mark. isWhole() is called before
    // outcome() because it reports failures to the run.
    int verdict() {
        const bool whole = isWhole();
        const int outcome = m_run.outcome();
        if (outcome == ArcCancelled || outcome == ArcFailed) {
            m_run.log("\naborted.");
            return outcome;
        }
        if (m_crcErrors) {
            const std::string text = FormatText(Str::CrcErrorsFoundCount, "", m_crcErrors.load());
            // The text may begin with line breaks of its own; they are cut so that just one stands
            // before it.
            m_run.log("\n" + text.substr(text.find_first_not_of("\r\n")));
            return ArcHeaderError;
        }
        if (!whole) {
            m_run.log("\n" + (m_archive.endText().empty() ? GetText(Str::ArchiveIsBroken) : m_archive.endText()));
            return ArcDamaged;
        }
        if (outcome != ArcDone) return outcome;
        if (m_archive.end() == LzhArchive::End::Unmarked) {
            m_run.log("\n" + GetText(Str::EndMarkMissing));
            return ArcEndMarkMissing;
        }
        // Data behind the end mark is mentioned but does not change the result.
        if (m_archive.end() == LzhArchive::End::Followed) m_run.log("\n" + std::string(DataBehindLzhText));
        m_run.log("\nCRC " + GetText(Str::NoErrors));
        return ArcDone;
    }

    EngineRun& m_run;
    LzhArchive& m_archive;
    EntrySink m_sink;
    // Members are set in the order of declaration, so m_sink must stay above m_testing, which asks
    // it.
    const bool m_testing, m_passesOn = m_run.has("-ol"), m_takesAll = m_run.has("--all");
    std::vector<Member> m_members;
    uint64_t m_bytes = 0, m_lastEnd = 0;  // of the archive's last member, also when it is not wanted
    std::atomic<int> m_crcErrors = 0, m_damaged = 0;
    std::atomic<bool> m_isLastDamaged = false;
};

}  // namespace

int ReadLzhMembers(EngineRun& run) {
    LzhArchive archive;
    if (!OpenLzh(run, archive)) return ArcFailed;
    return Job(run, archive).all();
}
