/*
 * Writes a cabinet from a plan into a new file, taking over untouched folders of an old cabinet as
 * they are. Room for the tables is filled with zeros first, then the data follow, and the tables
 * are written last, when starts, block counts and lost files are known. Packed pieces arrive
 * through take, which first copies the old folders that stand before them, so the data keep the
 * order of the folders. Commit or the split into volumes comes only after that; a run that fails
 * earlier returns without either.
 */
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

constexpr uint64_t longestCabinet = INT32_MAX;                 // older readers know no more
constexpr uint64_t longestFolder = UINT16_MAX * CabBlockSize;  // the number of its blocks has two bytes
constexpr size_t mostFolders = 0xFFFC, mostFiles = 0xFFFF;

class Writer {
public:
    Writer(EngineRun& run, Cabinet* old, CabPlan& plan)
        : m_run(run),
          m_old(old ? &old->volumes().front() : nullptr),
          m_cabinet(old),
          m_plan(plan),
          m_file(run, [this, old] {
              m_source.reset();
              if (old) old->close();
          }) {}

    int all() {
        if (!fits()) return ArcFailed;
        // A failure that left no outcome of its own must still not be returned as success; stopped
        // does the same.
        if (!m_file.open() || !begin()) return m_run.outcome() == ArcDone ? ArcFailed : m_run.outcome();
        startProgress();
        PackCabFolders(m_run, m_plan, m_old ? m_old->dataReserve : 0,
                       [&](CabPiece&& piece) { return take(std::move(piece)); });
        if (m_run.cancelled()) return stopped();
        if (std::ranges::any_of(m_plan.files, &CabPlan::File::losesBoth)) return ArcFailed;
        // Old folders behind the last packed one have no piece that would bring them along.
        if (!copyBefore(m_plan.folders.size())) return stopped();
        finishFiles();
        if (m_kept == 0) return m_run.outcome();  // nothing could be read
        if (!writeTables()) return stopped();
        // Only a cabinet made from nothing is split; a changed one stays whole.
        if (const uint64_t volumeSize = WantedVolumeSize(m_run); volumeSize > 0 && !m_old)
            return SplitCabinet(m_run, m_file, volumeSize);
        if (m_old && m_old->begin && !m_file.clearSignature()) return stopped();
        return m_file.commit(m_newest);
    }

private:
    int stopped() {
        m_run.log("\naborted.");
        return m_run.outcome() == ArcDone ? ArcFailed : m_run.outcome();
    }

    bool fits() {
        // Adds up the sizes before packing, so a plan that is too large is refused before the new
        // file is opened. writeTables checks the real size again.
        uint64_t size = 0;
        for (const CabPlan::File& each : m_plan.files) size += each.entry.size;
        const auto isShort = [](const CabPlan::Folder& folder) { return folder.length <= longestFolder; };
        const bool hasRoom = size < longestCabinet && std::ranges::all_of(m_plan.folders, isShort);
        if (hasRoom && m_plan.files.size() <= mostFiles && m_plan.folders.size() <= mostFolders) return true;
        m_run.failed(m_run.command.archive, hasRoom ? "キャビネットに格納できるファイルは 65,535 個までです。"
                                                    : GetText(Str::FilesOver2GbNotSupported));
        return false;
    }

    // What stands before the tables, and room for these.
    bool begin() {
        if (!m_old) {
            m_header = NewCabHeader(0, 0, {});
        } else {
            m_source = m_old->open();
            // Everything from the beginning of the old cabinet to its folder table is taken over,
            // so fields of varying length in between are kept too.
            m_header.resize(static_cast<size_t>(m_old->foldersAt - m_old->begin));
            if (!m_source || !ReadAt(m_source.get(), m_old->begin, m_header.data(), m_header.size())) return false;
            if (m_old->begin && !m_file.copy(m_source.get(), 0, m_old->begin)) return false;
            ForgetCabSignature(m_header);
        }
        // Starts and sizes are counted from here, not from the beginning of the file.
        m_cabinetAt = m_file.position();
        m_blockCounts.resize(m_plan.folders.size());
        m_starts.resize(m_plan.folders.size());
        // Called now just for the length. Lost files can make the final tables shorter but never
        // longer, so they cannot run into the data behind them.
        return m_file.write(std::string(tables().size(), '\0'));
    }

    std::string tables() const {
        CabTables made;
        const uint8_t reserve = m_old ? m_old->folderReserve : 0;
        for (size_t i = 0; i < m_plan.folders.size(); ++i) {
            const CabPlan::Folder& folder = m_plan.folders[i];
            // An old folder keeps its own reserved bytes. A new one gets zeros of the same width,
            // as one width holds for all folders of a cabinet.
            const std::string reserved =
                folder.old ? m_cabinet->folders()[*folder.old].reserved : std::string(reserve, '\0');
            made.addFolder(m_starts[i], m_blockCounts[i], folder.type, reserved);
        }
        for (const CabPlan::File& each : m_plan.files) {
            // A lost file has no entry, though its folder stays, so the folder numbers of the
            // others remain right.
            if (!each.isLost) made.addFile(each.entry, static_cast<uint16_t>(each.entry.folder));
        }
        return made.finish(m_header, m_file.position() - m_cabinetAt);
    }

    void startProgress() {
        uint64_t bytes = 0;
        uint32_t files = 0;
        for (const CabPlan::Folder& folder : m_plan.folders) {
            bytes += folder.length;
            files += static_cast<uint32_t>(folder.files.size());
        }
        m_run.start(bytes, files);
    }

    // Of the old folders those that stand in front of `end`: some programs refuse a cabinet whose data have another
    // order than its folders.
    bool copyBefore(size_t end) {
        // m_laidOut only moves forward, so no folder is copied twice. With old, new, old in the
        // plan, the first piece of folder 1 brings folder 0 along, and the last call from all
        // copies folder 2.
        for (; m_laidOut < end; ++m_laidOut) {
            if (m_plan.folders[m_laidOut].old && !copyFolder(m_laidOut)) return false;
        }
        return true;
    }

    bool copyFolder(size_t number) {
        const CabFolder& folder = m_cabinet->folders()[*m_plan.folders[number].old];
        const CabFolder::Part& part = folder.parts.front();
        CabBlockReader blocks(*m_cabinet, folder);
        CabBlockReader::State state;
        while ((state = blocks.next()) == CabBlockReader::Good && !m_run.cancelled()) continue;
        if (m_run.cancelled()) return false;
        if (state != CabBlockReader::End) {  // a change must not make damaged data look sound
            m_run.abort(m_run.command.archive, GetText(Str::ArchiveIsBroken));
            return false;
        }
        m_starts[number] = m_file.position() - m_cabinetAt;
        m_blockCounts[number] = part.blocks;
        return part.blocks == 0 || m_file.copy(m_source.get(), part.at, blocks.end());
    }

    bool take(CabPiece&& piece) {
        if (piece.isFirst) {
            // Needs the pieces in the order of the folders. The copy moves the position, so the
            // start can be noted only after it.
            if (!copyBefore(piece.folder)) return false;
            m_starts[piece.folder] = m_file.position() - m_cabinetAt;
        }
        for (const CabPiece::Trouble& trouble : piece.troubles) {
            CabPlan::File& lost = m_plan.files[trouble.file];
            // No write time marks a file from the old cabinet. Losing it would destroy what the
            // user still has, so the whole change is given up; a new file is merely reported and
            // left out.
            if (lost.writeTime == NoTime) {  // the old cabinet still has it
                m_run.abort(m_run.command.archive, SystemErrorText(trouble.reason));
                return false;
            }
            // Several pieces can name the same file, which is reported once.
            if (!lost.isLost) m_run.failed(lost.source, SystemErrorText(trouble.reason));
            lost.isLost = true;
        }
        for (const uint32_t file : piece.changed) m_run.failed(m_plan.files[file].source, SourceChangedText);
        m_blockCounts[piece.folder] = static_cast<uint16_t>(m_blockCounts[piece.folder] + piece.blocks);
        return m_file.write(piece.bytes);
    }

    void finishFiles() {
        const bool adding = m_run.command.letter == 'a';
        for (const CabPlan::File& each : m_plan.files) {
            if (each.isLost) continue;
            const bool isNew = each.writeTime != NoTime;
            // When adding, old files do not count: if no new file could be read, m_kept stays 0
            // and all ends without a commit. For other commands each file left counts.
            m_kept += isNew || !adding;
            m_newest = std::max(m_newest, FromDosTime(each.entry.dosTime));
            if (!adding || !isNew) continue;
            // An empty entry has no data in which a change could show, so the source is looked at
            // once more.
            if (each.entry.size == 0 && HasContents(each.source)) m_run.failed(each.source, SourceChangedText);
            m_run.done({" Adding: ", each.entry.path}, EngineRun::Kind::File, each.entry.size);
        }
    }

    bool writeTables() {
        const uint64_t size = m_file.position() - m_cabinetAt;
        if (size > longestCabinet) {
            m_run.abort(m_run.command.archive, GetText(Str::FilesOver2GbNotSupported));
            return false;
        }
        // Goes back to the room left by begin. tables takes the size of the cabinet from the
        // position, which must still be the end of the data.
        return m_file.writeAt(m_cabinetAt, tables());
    }

    EngineRun& m_run;
    const CabVolume* const m_old;
    const Cabinet* const m_cabinet;
    CabPlan& m_plan;
    NewArchiveFile m_file;
    Descriptor m_source;       // the old one
    std::string m_header;      // up to the folder table
    uint64_t m_cabinetAt = 0;  // behind the program in front
    size_t m_laidOut = 0;      // folders of the plan whose data are written or being written
    std::vector<uint64_t> m_starts;
    std::vector<uint16_t> m_blockCounts;
    size_t m_kept = 0;
    FileTime m_newest = NoTime;
};

}  // namespace

int WriteCabinet(EngineRun& run, Cabinet* old, CabPlan& plan) {
    // Must come before the Writer, which sizes its lists by the folders of the plan and uses their
    // numbers throughout.
    plan.joinEmptyFolders(old);
    return Writer(run, old, plan).all();
}
