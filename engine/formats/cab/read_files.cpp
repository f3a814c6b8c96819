/*
 * Extracts or tests the files of a cabinet and asks for further volumes when they are needed. Job
 * picks the wanted files and then works in rounds: files whose data is complete in the open
 * volumes go into lists by folder, the folders are unpacked in parallel, and the next volume is
 * opened if something still waits for it. Marks for files already taken outlast the rounds, so
 * they are not read twice. Testing judges a folder first and then its files, by the stretches of
 * data that came out sound. What is left over is reported at the end.
 */
#include <algorithm>

#include "common/archives/cabinet_header.h"
#include "common/process/parallel.h"
#include "common/text/sizes.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/codecs/in_order.h"
#include "engine/formats/cab/cab_handler.h"
#include "engine/formats/cab/folder_output.h"
#include "engine/frontend/program_report.h"
#include "engine/frontend/selection.h"

namespace {

constexpr EntryWords words = {.tested = "checked "};

// Setup programs for Windows may carry several cabinets, with a signature between them. Only the first one is read.
bool isFollowedByAnother(const CabVolume& volume) {
    constexpr uint64_t longestSignature = 64 * 1024;
    const uint64_t end = volume.begin + volume.size;
    const Descriptor file = volume.open();
    if (!file || end >= volume.fileSize) return false;
    std::string bytes(std::min(longestSignature, volume.fileSize - end), '\0');
    if (!ReadAt(file.get(), end, bytes.data(), bytes.size())) return false;
    for (size_t at = 0; (at = bytes.find("MSCF", at)) != bytes.npos; ++at) {
        const auto header = ReadCabinetHeader(std::string_view(bytes).substr(at));
        // The four letters can turn up by chance, so the header has to be plausible too: with 1000
        // bytes behind the cabinet and a hit at 100, its size may be 900 at most.
        if (header && header->files && header->filesAt < header->size && header->size <= volume.fileSize - end - at)
            return true;
    }
    return false;
}

class Job {
public:
    Job(EngineRun& run, Cabinet& cabinet)
        : m_run(run),
          m_cabinet(cabinet),
          m_sink(run, words),
          m_testing(run.command.letter == 't'),
          m_onlyOpened(run.has("-k-")),
          m_wantsAll(run.command.names.empty() && !m_onlyOpened),
          m_wantsFolders(!m_onlyOpened && MeanWholeFolders(run.command.names, cabinet.files().size())) {}

    int all() {
        m_run.log((m_testing ? "Testing archive : " : "Extracting from archive : ") + m_run.command.archive + "\n");
        if (const std::string note = LeadingDataNote(m_run.file()); m_testing && !note.empty()) m_run.log(note);
        if (m_testing && m_cabinet.isSet()) m_run.log(GetText(Str::IsMultiVolumeArchive));
        choose();
        if (!m_sink.begin() || !m_sink.hasRoom(start())) return ArcFailed;
        // What lies whole in the volumes that are here does not wait for the others.
        while (true) {
            takeWhatIsHere();
            m_testing ? test() : extract();
            if (m_run.cancelled() || !lacksVolume()) break;
            const auto path = m_run.nextVolume(m_cabinet.wantedNext());
            if (!path) break;
            // When the volume does not open, the next round reads nothing twice, as files that
            // were taken have left m_wanted, and then it asks for a volume again.
            if (!m_cabinet.openNext(*path)) continue;
            choose();
            start();
        }
        if (!m_run.cancelled()) reportMissing();
        m_sink.finish();
        if (m_run.cancelled()) {
            m_run.log("\naborted.");
            return m_run.outcome();
        }
        if (!m_testing) return m_run.outcome();
        m_run.log(GetText(m_isBroken ? Str::ArchiveIsBroken : Str::NoErrors));
        return m_isBroken ? ArcDamaged : m_run.outcome();
    }

private:
    // Works out anew which files are still wanted, as a new volume may bring more. The marks in
    // m_taken go by index, so opening a volume must leave the indexes of known files as they are.
    // m_wanted and m_elsewhere start over, or files would be counted twice.
    void choose() {
        Selection selection(m_run.command.names, [](uint32_t) { return true; });  // folders are only in paths
        std::vector<std::string_view> paths;
        for (const CabFile& file : m_cabinet.files()) paths.push_back(file.path);
        if (!selection.everything()) selection.settle(paths);
        m_taken.resize(paths.size());
        m_comesAgain.resize(paths.size());
        m_wanted.clear();
        m_elsewhere = 0;
        for (uint32_t index = 0; index < paths.size(); ++index) {
            if (!selection.wants(paths[index], index) || m_taken[index]) continue;
            const std::string& volume = m_cabinet.volumes()[m_cabinet.files()[index].volume].path;
            if (m_onlyOpened && volume != m_run.command.archive)
                ++m_elsewhere;
            else
                m_wanted.push_back(index);
        }
        m_missing = selection.notFound();
    }

    uint64_t start() {
        uint64_t bytes = 0;
        for (const uint32_t index : m_wanted) bytes += m_cabinet.files()[index].size;
        m_run.start(bytes, static_cast<uint32_t>(m_wanted.size()));
        return bytes;
    }

    // A folder without its beginning cannot be read from here, and one with both ends is complete.
    // If just the end is missing, the blocks before the last one are whole: with three blocks of
    // 32768 bytes that makes 65536, so a file of 5000 bytes at 60000 is here and one of 6000 is
    // not.
    bool isHere(const CabFile& file) const {
        if (file.folder >= m_cabinet.folders().size()) return false;
        const CabFolder& folder = m_cabinet.folders()[file.folder];
        if (folder.lacksBegin || !folder.lacksEnd) return !folder.lacksBegin;
        const uint64_t whole = uint64_t{folder.blocks() - 1} * CabBlockSize;  // the last block goes on there
        return uint64_t{file.offset} + file.size <= whole;
    }

    // Moves files from m_wanted into the lists of their folders, on one thread and before the
    // folders are read. The marks are vector<bool>, whose neighbouring bits share memory, so the
    // reading threads could not set them without a lock.
    void takeWhatIsHere() {
        m_chosen.assign(m_cabinet.folders().size(), {});
        std::erase_if(m_wanted, [&](uint32_t index) {
            const CabFile& file = m_cabinet.files()[index];
            if (!isHere(file)) return false;
            m_taken[index] = true;
            m_comesAgain[index] = m_sink.expect(file.path);
            m_chosen[file.folder].push_back(index);
            return true;
        });
    }

    // Only what is wanted is worth a question.
    bool lacksVolume() const {
        if (m_wantsAll) return !m_cabinet.wantedNext().empty();  // it may hold files that are not known yet
        return std::ranges::any_of(m_wanted, [&](uint32_t index) {
            const uint32_t folder = m_cabinet.files()[index].folder;
            return folder < m_cabinet.folders().size() && m_cabinet.folders()[folder].lacksEnd;
        });
    }

    // Comes after the last round, when the files left in m_wanted lack data. A folder number
    // beyond the table means a broken archive; otherwise the failure names the volume that would
    // be needed.
    void reportMissing() {
        ReportNotFound(m_run, m_missing);
        for (uint32_t left = m_elsewhere; left > 0; --left) m_run.skipped();  // so the set is not done with
        for (const uint32_t index : m_wanted) {
            const CabFile& file = m_cabinet.files()[index];
            const bool isLost = file.folder >= m_cabinet.folders().size();
            const std::string volume = isLost ? "" : nameOfMissingVolume(m_cabinet.folders()[file.folder]);
            m_run.failed(file.path,
                         isLost ? GetText(Str::ArchiveIsBroken) : FormatText(Str::NamedItemNotFound, volume));
            m_isBroken |= isLost;
        }
        const std::string& archive = m_run.command.archive;
        // No known file is waiting, but a volume that was not opened may hold more files of the
        // wanted folders, so the archive itself is reported.
        if (m_wantsFolders && m_wanted.empty() && !m_cabinet.wantedNext().empty())
            m_run.failed(archive, FormatText(Str::NamedItemNotFound, m_cabinet.wantedNext()));
        if (m_wantsAll && !m_cabinet.isSet() && isFollowedByAnother(m_cabinet.volumes().front()))
            m_run.failed(archive, UnreadBehindText);
        if (!m_cabinet.isDamaged() && !m_cabinet.isCut()) return;
        m_run.failed(archive, FormatText(Str::CabinetBrokenSizeMismatch, archive));
        m_isBroken = true;
    }

    std::string nameOfMissingVolume(const CabFolder& folder) const {
        return folder.lacksBegin ? m_cabinet.volumes().front().previous : m_cabinet.volumes().back().next;
    }

    void extract() {
        RunParallel(m_chosen.size(), m_sink.readers(WorkerCount()), [&](size_t folder, unsigned) {
            if (!m_chosen[folder].empty())
                ExtractCabFolder(m_run, m_sink, m_cabinet, folder, std::move(m_chosen[folder]), m_comesAgain);
            return !m_run.cancelled();
        });
    }

    struct Verdict {
        CabData data = CabData::Good;
        std::string text;
        bool isSound = true;
        CabSoundData files;               // when it is damaged
        std::vector<uint32_t> misplaced;  // whose data may be that of another file
    };

    // Folders are tested in no fixed order, each thread writing just the verdict of its own
    // folder, and told in order, so the log follows the folder numbers. The lists stay in m_chosen
    // because tell() needs them as well.
    void test() {
        std::vector<Verdict> verdicts(m_chosen.size());
        RunInOrder(
            m_chosen.size(), WorkerCount(), m_chosen.size(),
            [&](size_t folder, unsigned) {
                if (!m_run.cancelled() && !m_chosen[folder].empty()) verdicts[folder] = testFolder(folder);
            },
            [&](size_t folder) {
                // A folder that was passed over after cancelling still has the default verdict,
                // which says sound, so it must not be told.
                if (!m_run.cancelled() && !m_chosen[folder].empty()) tell(folder, verdicts[folder]);
                return !m_run.cancelled();
            });
    }

    void tell(size_t number, const Verdict& verdict) {
        m_run.log("checking data area #" + std::to_string(number) + "...");
        bool isToldOfFile = false;
        for (const uint32_t index : m_chosen[number]) {
            const CabFile& file = m_cabinet.files()[index];
            const bool isMisplaced = std::ranges::find(verdict.misplaced, index) != verdict.misplaced.end();
            // Damage in a folder does not condemn its other files: one whose bytes lie in a sound
            // stretch passes. A misplaced file fails even in a sound folder, and gets the text for
            // damage because the folder's own result may be Good.
            if (!isMisplaced && (verdict.isSound || verdict.files.has(file))) {
                m_run.done({words.tested, file.path}, EngineRun::Kind::File, file.size);
            } else {
                m_run.refused({words.tested, file.path}, CabTroubleText(isMisplaced ? CabData::Damaged : verdict.data));
                isToldOfFile = true;
            }
        }
        if (!verdict.isSound && !isToldOfFile) m_run.failed(m_run.command.archive, GetText(Str::ArchiveIsBroken));
        m_run.log(verdict.isSound ? "> Check sum ok!\n" : verdict.text);
        m_isBroken |= isToldOfFile || !verdict.isSound;
    }

    // Unpacks as far as the chosen files reach, goes on through the remaining blocks for their
    // checksums, and reads the folder a second time if something was wrong, to learn which files
    // are sound.
    Verdict testFolder(size_t number) {
        Verdict verdict;
        auto files = m_chosen[number];
        verdict.misplaced = TakeMisplacedCabFiles(m_cabinet, files);
        uint64_t length = 0;
        for (const uint32_t index : m_chosen[number]) {
            const CabFile& file = m_cabinet.files()[index];
            m_run.item(file.path);
            length = std::max(length, uint64_t{file.offset} + file.size);
        }
        const CabFolder& folder = m_cabinet.folders()[number];
        CabBlockReader blocks(m_cabinet, folder);
        const CabData data = UnpackCabFolder(blocks, folder, length, [&](std::string_view piece) {
            m_run.advance(piece.size());
            return !m_run.cancelled();
        });
        verdict.data = data;
        verdict.isSound = data == CabData::Good;
        const auto tellBadBlock = [&] {
            verdict.isSound = false;
            verdict.text += FormatText(Str::CabinetBlockChecksumError, blocks.number(), FormatThousands(blocks.begin()),
                                       FormatThousands(blocks.end()));
        };
        // Has to come before the next call of blocks.next(), since the text is made from the block
        // where the reader stands now.
        if (data == CabData::BadChecksum) tellBadBlock();
        // The last block here goes on in the next volume, so the walk below would meet a block
        // that is not whole although nothing is wrong.
        if (verdict.isSound && folder.lacksEnd) return verdict;
        // Behind the last file, or behind the damage, there are still checksums.
        auto state = data == CabData::Good || data == CabData::BadChecksum ? blocks.next() : CabBlockReader::End;
        for (; state == CabBlockReader::Good || state == CabBlockReader::BadChecksum; state = blocks.next()) {
            if (m_run.cancelled()) return verdict;
            if (state == CabBlockReader::BadChecksum) tellBadBlock();
        }
        // After data that could not be unpacked the state is set to End and isSound is false
        // already. Otherwise the walk must reach End, so a damaged block behind the last file
        // counts too.
        verdict.isSound &= state == CabBlockReader::End;
        if (!verdict.isSound) verdict.files = soundData(folder, length);
        return verdict;
    }

    // Starts over with a reader of its own, as the first one has moved on. The callback for losses
    // lets UnpackCabFolder continue behind a bad block where it can. Its result is not needed,
    // because the verdict already has one.
    CabSoundData soundData(const CabFolder& folder, uint64_t length) const {
        CabSoundData data;
        CabBlockReader blocks(m_cabinet, folder);
        const auto take = [&](std::string_view piece) {
            data.sound(piece.size());
            return !m_run.cancelled();
        };
        UnpackCabFolder(blocks, folder, length, take, [&](size_t lost) { data.lost(lost); });
        return data;
    }

    EngineRun& m_run;
    Cabinet& m_cabinet;
    EntrySink m_sink;
    // The order matters, as members are initialised in it: m_wantsAll and m_wantsFolders are
    // worked out from m_onlyOpened.
    const bool m_testing, m_onlyOpened, m_wantsAll, m_wantsFolders;
    std::vector<uint32_t> m_wanted;               // files that are still to be read
    uint32_t m_elsewhere = 0;                     // files of other volumes, which are left out
    std::vector<bool> m_taken, m_comesAgain;      // of every file
    std::vector<std::vector<uint32_t>> m_chosen;  // files of each folder that are read now
    std::vector<std::string> m_missing;
    bool m_isBroken = false;
};

}  // namespace

int ReadCabFiles(EngineRun& run) {
    Cabinet cabinet;
    if (!OpenCabinet(run, cabinet)) return ArcFailed;
    return Job(run, cabinet).all();
}
