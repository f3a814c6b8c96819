/*
 * Extracts or tests the entries of a ZIP archive on several threads. ReadZipEntries opens the
 * directory and the volumes, then a Job goes through the directory once to plan, puts the wanted
 * entries in the order of their data and cuts them into stretches. Each thread takes stretches
 * with a Worker of its own, while the run, the sink and the plan are shared; the plan is complete
 * before the threads start and does not change after that. When they are done, finish() turns what
 * happened into the result code.
 */
#include <algorithm>
#include <atomic>
#include <memory>
#include <optional>

#include "common/archives/volumes.h"
#include "common/process/parallel.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"
#include "engine/frontend/entry_sink.h"
#include "engine/frontend/selection.h"
#include "engine/zip/header_check.h"
#include "engine/zip/passwords.h"
#include "engine/zip/test_notes.h"
#include "engine/zip/zip_handler.h"

namespace {

constexpr uint64_t mostGrowth = 1032;  // of Deflate data
constexpr int warningBox = 0x30, informationBox = 0x40;
constexpr const char* repairHelp = "REPAIR.htm";
constexpr EntryWords words;

// Where one entry stands: enough to parse it again when its turn comes.
struct Place {
    uint64_t headerAt, end;  // end: where the next entry's header stands
    uint64_t recordAt;       // in the directory
    uint32_t index;
    // An entry is small when both its sizes are within ZipReader::Small and its place in the file
    // is at most twice that; it is read into memory as a whole, others are streamed.
    bool wanted, small, comesAgain;
};

struct Plan {
    std::vector<Place> places;  // the wanted ones, in order of the data
    uint64_t bytes = 0;
    uint64_t credible = 0;          // bytes, without what an entry claims beyond all that its data can hold
    std::vector<size_t> stretches;  // where each piece of work begins in `places`; closed by places.size()
};

// Entries that are read together need one read; more pieces than threads keep all of them busy to the end.
void cutIntoStretches(Plan& plan, unsigned workers) {
    // Only small entries count here, because a large one gets a stretch of its own whatever its
    // size.
    uint64_t small = 0;
    for (const Place& place : plan.places) small += place.small ? place.end - place.headerAt : 0;
    // With 4 workers, 16 MiB of small entries make stretches of up to 512 KiB, as 16 MiB / 32 is
    // within the bounds; 320 entries in the plan would allow 10 in each.
    const uint64_t most = std::clamp<uint64_t>(small / (workers * 8), 64 * 1024, 1024 * 1024);
    const size_t mostEntries = std::clamp<size_t>(plan.places.size() / (workers * 8), 1, 256);
    for (size_t i = 0; i < plan.places.size(); ++i) {
        const Place& place = plan.places[i];
        const size_t begin = plan.stretches.empty() ? 0 : plan.stretches.back();
        // Neither a large entry nor the one after it joins, so a stretch is either one large entry
        // or small ones only; readStretch relies on that. The first entry never joins and thus
        // opens the first stretch.
        const bool joins = i && place.small && plan.places[i - 1].small && i - begin < mostEntries &&
                           place.end - plan.places[begin].headerAt <= most;
        if (!joins) plan.stretches.push_back(i);
    }
    // The closing mark makes the number of stretches one less than the number of marks. An empty
    // plan has this mark alone, and so no stretch.
    plan.stretches.push_back(plan.places.size());
}

// The paths of all entries one after another.
class Paths {
public:
    // Notes where each path ends rather than a view of it, since the text may move in memory as it
    // grows.
    void add(std::string_view path) {
        m_text += path;
        m_ends.push_back(m_text.size());
    }
    // The views point into this object and hold only until it is changed or destroyed.
    std::vector<std::string_view> all() const {
        std::vector<std::string_view> paths;
        size_t from = 0;
        for (const size_t end : m_ends) {
            paths.push_back(std::string_view(m_text).substr(from, end - from));
            from = end;
        }
        return paths;
    }

private:
    std::string m_text;
    std::vector<size_t> m_ends;
};

class Job {
public:
    Job(EngineRun& run, const ZipDirectory& directory)
        : m_run(run), m_directory(directory), m_sink(run, words), m_testing(m_sink.isTesting()) {}

    int all() {
        m_run.log((m_testing ? "Processing archive : " : "Extracting from archive : ") + m_run.command.archive + "\n");
        // The switch goes before the profile's setting.
        m_threads = WorkerCount(m_run.number("--threads=", GetProfileInt({"Zip32", "DecCpuThread"})));
        if (!m_sink.begin()) return ArcFailed;
        // Must come before the cutting and before start(), which need the places and the totals.
        makePlan();
        cutIntoStretches(m_plan, m_threads);
        if (m_testing) {
            m_headerError = CheckZipHeaders(m_directory);
            const std::string notes = ZipTestNotes(m_run.file(), m_directory, m_headerError);
            if (!notes.empty()) m_run.log(std::string_view(notes).substr(0, notes.size() - 1));
        } else if (!m_directory.hasDirectory() && m_run.command.names.empty()) {
            m_run.message(informationBox, GetText(Str::UsingLocalHeaders), repairHelp);
        }
        m_run.start(m_plan.bytes, static_cast<uint32_t>(m_plan.places.size()), EngineRun::ItemWork);
        // Asks for the credible size, so that an entry with an absurd claim does not make the disk
        // seem too small.
        if (!m_sink.hasRoom(m_plan.credible)) return ArcFailed;
        // Made here rather than in the threads, because they are asked once more when the threads
        // have ended.
        std::vector<std::unique_ptr<Worker>> workers;
        const size_t stretches = m_plan.stretches.size() - 1;
        for (unsigned i = 0; i < m_threads; ++i) workers.push_back(std::make_unique<Worker>(m_run, m_directory));
        // A stretch is the unit of work: its number gives two neighbouring marks, and the number
        // of the thread picks the worker, whose reader and passwords are not made for sharing.
        RunParallel(stretches, m_sink.readers(m_threads), [&](size_t stretch, unsigned worker) {
            readStretch(*workers[worker], m_plan.stretches[stretch], m_plan.stretches[stretch + 1]);
            return !m_run.cancelled();
        });
        m_sink.finish();
        m_plainSecret =
            std::ranges::any_of(workers, [](const auto& worker) { return worker->reader.sawPlainSecret(); });
        return finish();
    }

private:
    struct Worker {
        // The passwords keep a reference to the reader, so the reader is declared first and a
        // worker stays where it was made, behind a pointer.
        Worker(EngineRun& run, const ZipDirectory& directory)
            : reader(directory, [&run] { return run.cancelledLately(); }), passwords(run, reader) {}
        ZipReader reader;
        ZipPasswords passwords;
        ZipNames names;
        ZipTimes times;
    };

    void makePlan() {
        ZipNames names;
        ZipEntry entry;
        // The selection asks about the entry at hand, whatever index it passes: `entry` has to
        // hold the one that wants() is called for.
        Selection selection(m_run.command.names, [&](uint32_t) { return !entry.isFolder(); });
        // Costs another pass over the directory, which is spared when everything is wanted.
        if (!selection.everything()) settle(selection, names);
        const bool takesAll = m_testing || m_run.has("--all");
        std::string_view rest = m_directory.headers();
        for (uint32_t index = 0;; ++index) {
            // Taken before next() shortens the rest: of 500 bytes of headers with 380 left, the
            // record begins at 120.
            const uint64_t recordAt = m_directory.headers().size() - rest.size();
            if (m_run.cancelled() || !m_directory.next(rest, entry)) break;
            const std::string_view path = names.path(entry);
            // A test, or --all, also takes the entries whose names would be left out otherwise.
            const bool wanted = (takesAll || !names.isLeftOut(path)) && selection.wants(path, index);
            const bool small = entry.size <= ZipReader::Small && entry.packedSize <= ZipReader::Small;
            const bool isFolder = entry.isFolder();
            if (wanted && isFolder) m_sink.expectFolder(path, index, entry.mode());
            const bool comesAgain = wanted && !isFolder && m_sink.expect(path);
            // Unwanted entries are kept for now, as they mark where the data of the one before
            // them ends. The end is 0 until all are sorted.
            m_plan.places.push_back({entry.headerAt, 0, recordAt, index, wanted, small, comesAgain});
            if (wanted) m_plan.bytes += entry.size;
            // An entry of 1,000 packed bytes that claims 4 GB counts as 1,032,000 bytes. The
            // packed size is a claim as well, so it is held to the size of the file before it is
            // multiplied.
            if (wanted)
                m_plan.credible +=
                    std::min(entry.size, std::min(entry.packedSize, m_directory.fileSize()) * mostGrowth);
            ++m_found;
        }
        ReportNotFound(m_run, selection.notFound());

        const auto byPlace = [](const Place& a, const Place& b) { return a.headerAt < b.headerAt; };
        // Most work is spared when the directory has the order of the data already; a stable sort
        // leaves entries with the same position in the order of the directory.
        if (!std::ranges::is_sorted(m_plan.places, byPlace)) std::ranges::stable_sort(m_plan.places, byPlace);
        // Goes backwards, each header being the end of the entry before it: headers at 0, 400 and
        // 900 with data up to 1500 give the ends 400, 900 and 1500. A header beyond the end of the
        // data gets an empty place, never a negative one.
        uint64_t end = m_directory.dataEnd();
        for (size_t i = m_plan.places.size(); i-- > 0;) {
            Place& place = m_plan.places[i];
            place.end = std::max(end, place.headerAt);
            end = place.headerAt;
            place.small &= place.end - place.headerAt <= 2 * ZipReader::Small;  // a gap is no reason to read it all
        }
        // Only now, when every end is known, can the unwanted ones go.
        std::erase_if(m_plan.places, [](const Place& place) { return !place.wanted; });
    }

    void settle(Selection& selection, ZipNames& names) const {
        Paths paths;
        std::string_view rest = m_directory.headers();
        ZipEntry entry;
        while (m_directory.next(rest, entry)) paths.add(names.path(entry));
        selection.settle(paths.all());
    }

    void readStretch(Worker& worker, size_t from, size_t to) {
        // Looking at the first is enough, since small entries are never together with a large one.
        // One read then covers everything from the first header to the end of the last entry.
        if (m_plan.places[from].small) worker.reader.prepare(m_plan.places[from].headerAt, m_plan.places[to - 1].end);
        for (size_t i = from; i < to && !m_run.cancelled(); ++i) readEntry(worker, m_plan.places[i]);
    }

    void readEntry(Worker& worker, const Place& place) {
        // The answer of next() needs no look, because makePlan has parsed the same record at the
        // same position.
        std::string_view record = m_directory.headers().substr(place.recordAt);
        ZipEntry entry;
        m_directory.next(record, entry);
        OutputItem item;
        item.path = worker.names.path(entry);
        item.index = place.index;
        item.size = static_cast<int64_t>(entry.size);
        item.writeTime = worker.times.written(entry, item.timeKind);
        item.mode = entry.isLink() ? 0 : entry.mode();
        item.attributes = static_cast<uint16_t>(entry.external & ZipDosBits);
        item.comesAgain = place.comesAgain;
        if (m_keepsComments) item.comment = m_directory.commentOn(entry, m_directory.headers().substr(place.recordAt));
        // Whether the local header has another name is known only after reading, so this remark is
        // without it and testRemark() chooses again.
        item.remark = remark(worker.names.keepsDecomposed(item.path), false);
        m_run.item(item.path);
        if (entry.isFolder()) return m_sink.folder(item);
        const ZipState state =
            place.small ? readSmall(worker, place, entry, item) : readLarge(worker, place, entry, item);
        // A large entry advances while its bytes come, a small one here in one step, even when it
        // could not be read.
        if (place.small) m_run.advance(entry.size);
        // Stopped is not refused: whoever stopped has told the reason, or the run is cancelled.
        if (state != ZipState::Good && state != ZipState::Stopped) refuse(state, entry, item);
    }

    static const char* remark(bool isDecomposed, bool hasOtherName) {
        constexpr const char* remarks[] = {"", "\t[NFD]", "   *Local header or Central header is corrupted.",
                                           "\t[NFD]   *Local header or Central header is corrupted."};
        // The first bit is the decomposed name, the second the other name: both together give 1 +
        // 2, the last text.
        return remarks[isDecomposed + 2 * hasOtherName];
    }

    const char* testRemark(Worker& worker, const OutputItem& item) const {
        // The first character of the remark tells whether the name is decomposed, as only the
        // empty remark begins with a zero.
        return m_testing ? remark(*item.remark, worker.reader.sawOtherName()) : item.remark;
    }

    ZipState readSmall(Worker& worker, const Place& place, const ZipEntry& entry, OutputItem& item) {
        std::string_view contents;
        const ZipState state =
            worker.passwords.read(entry, item.path, [&] { return worker.reader.contents(entry, place.end, contents); });
        if (state == ZipState::Stopped) tellSkipped(item);
        if (state != ZipState::Good) return state;
        item.remark = testRemark(worker, item);
        // A test makes no links, and what has no link target is handed over as a plain file.
        if (auto target = m_testing ? std::nullopt : worker.names.linkTarget(entry, contents))
            m_sink.link(item, std::move(*target));
        else
            m_sink.whole(item, contents);
        return state;
    }

    // The others have work of their own as long as this entry is not most of it. Sizes may lie.
    unsigned threadsFor(const ZipEntry& entry) const {
        // With 8 threads, an entry of 300 MB out of 400 MB gets 0.75 * 8 + 0.5, cut to 6; one of
        // 10 MB gets 1. The limits apply before the conversion, so that no claimed size can lead
        // to none or to more than there are.
        const double share = static_cast<double>(entry.size) / static_cast<double>(std::max<uint64_t>(m_plan.bytes, 1));
        return static_cast<unsigned>(std::clamp(share * m_threads + 0.5, 1.0, static_cast<double>(m_threads)));
    }

    ZipState readLarge(Worker& worker, const Place& place, const ZipEntry& entry, const OutputItem& item) {
        if (entry.isLink()) return ZipState::BadData;  // no target is that long
        EntrySink::File file(m_sink, item);
        // This is called once for each password tried, so the file starts over each time and keeps
        // nothing of an attempt that failed.
        const ZipState state = worker.passwords.read(entry, item.path, [&] {
            file.restart();
            const auto take = [&](std::string_view bytes) {
                m_run.advance(bytes.size());
                return file.write(bytes);
            };
            return worker.reader.stream(entry, place.end, take, threadsFor(entry));
        });
        // Only a good entry is kept; any other leaves with `file` at the end of this function.
        if (state == ZipState::Good) file.keep(testRemark(worker, item));
        // Stopped may also mean that the file itself was left out, which is no matter of passwords
        // and is not told as skipped.
        if (state == ZipState::Stopped && !file.isLeftOut()) tellSkipped(item);
        return state;
    }

    // The user has no password for it.
    void tellSkipped(const OutputItem& item) {
        if (!m_run.cancelled()) m_run.told({m_testing ? "skipped  " : words.skipped, item.path, "", item.index});
    }

    // Runs on the threads of the workers, which is why the two members it changes are atomic. Only
    // bad data count as CRC errors and lead to that result code.
    void refuse(ZipState state, const ZipEntry& entry, const OutputItem& item) {
        const std::string reason = ZipStateText(state, entry);
        if (state == ZipState::Cut) m_isCut = true;
        m_crcErrors += state == ZipState::BadData;
        if (state != ZipState::BadData)
            m_sink.damaged(item, reason, reason + "  ");
        else if (m_testing)
            m_sink.damaged(item, reason, "Tested  *", "    " + reason);
        else
            m_sink.damaged(item, reason, "*CRC err!   ");
    }

    int finish() {
        if (m_run.command.names.empty() && !m_run.cancelled()) {
            if (m_directory.followsAnother())
                m_run.failed(m_run.command.archive,
                             "前に別の ZIP 書庫がつながっています。その項目は、書庫を修復すると取り出せます。");
            if (m_directory.precedesAnother())
                m_run.failed(m_run.command.archive,
                             "後ろに別の ZIP 書庫が続いています。その項目は、書庫を修復すると取り出せます。");
        }
        // Read once, after the failures above and before those below: what is told later does not
        // change which case is taken here.
        const int outcome = m_run.outcome();
        if (outcome == ArcCancelled) m_run.log("\naborted.");
        if (m_testing && !m_run.cancelled()) {
            const std::string hints = ZipRepairHints(m_run.file(), m_directory, m_found, m_isCut);
            if (!hints.empty()) m_run.log("\n" + hints);
        }
        // Nobody knows what else there was. Without this only the entries that failed would seem to be lost.
        if (outcome == ArcSomeFailed && !m_directory.hasDirectory() && m_run.command.names.empty() &&
            m_directory.bytes().nextPiece().empty())
            m_run.failed(m_run.command.archive,
                         "書庫の目次が失われているため、ほかにも失われた項目があるかもしれません。");
        // CRC errors decide the result even if other entries failed for other reasons.
        if (outcome == ArcSomeFailed && m_crcErrors) {
            const std::string text = FormatText(Str::CrcErrorsFoundCount, "", m_crcErrors.load());
            if (m_testing) m_run.log(text.substr(text.find_first_not_of("\r\n")));
            return ArcCrcErrors;
        }
        if (outcome != ArcDone) return outcome;
        // Gets here only when nothing has failed. The count includes unwanted entries, since it is
        // about the directory and not about the selection.
        if (!m_directory.complete(m_found)) {
            const std::string reason = GetText(Str::ArchiveIsBroken);
            m_run.failed(m_run.command.archive, reason);
            m_run.log("\n" + reason);
            return ArcDamaged;
        }
        // Goes before the verdict of a test, which is then not given.
        if (m_plainSecret) {
            m_run.log("\n" + GetText(Str::WrongXzEncryptionRepairHint));
            m_run.message(warningBox, GetText(Str::WrongXzEncryptionRepairHint));
        } else if (m_testing) {
            m_run.log("\n" + GetText(m_headerError ? Str::DataFineExtractionPossible : Str::NoErrors));
            // Damaged headers with sound data still end as done; the run is told about them
            // separately.
            if (m_headerError) {
                m_run.headersDamaged();
                m_run.message(warningBox, ZipHeaderWarning(m_headerError), repairHelp);
            }
        }
        return ArcDone;
    }

    EngineRun& m_run;
    const ZipDirectory& m_directory;
    // Has to stay before m_testing, which is initialized from it: members are initialized in the
    // order of their declaration.
    EntrySink m_sink;
    const bool m_testing, m_keepsComments = m_run.has("-ol");
    Plan m_plan;
    unsigned m_threads = 1;
    // All entries of the directory that were parsed, wanted or not.
    uint64_t m_found = 0;
    uint16_t m_headerError = 0;
    bool m_plainSecret = false;
    std::atomic<int> m_crcErrors = 0;
    std::atomic<bool> m_isCut = false;
};

}  // namespace

int ReadZipEntries(EngineRun& run) {
    ZipDirectory directory;
    // A cancelled run is no failure, so each step that may end early asks which of the two it was.
    if (!OpenZip(run, directory)) return run.cancelled() ? ArcCancelled : ArcFailed;
    const auto ask = [&](const std::string& wanted) { return run.nextVolume(wanted); };
    if (!directory.openVolumes(ask, [&] { return run.cancelled(); })) {
        if (!run.cancelled()) run.failed(run.command.archive, GetText(Str::DataMissingAtEndOrVolume));
        return run.cancelled() ? ArcCancelled : ArcFailed;
    }
    const ZipVolumes& volumes = directory.bytes();
    const bool isListed = directory.hasDirectory();  // also what lies in that volume
    const std::string& missing = isListed ? volumes.missingVolume() : volumes.nextPiece();
    const std::vector<ArcName>& names = run.command.names;
    // The missing volume is told as a failure, but the entries are still read from what is there.
    // With a directory it is told only when no names were given, without one when the names mean
    // whole folders.
    if (!missing.empty() && (isListed ? names.empty() : MeanWholeFolders(names)))
        run.failed(missing, VolumeMissingText);
    return Job(run, directory).all();
}
