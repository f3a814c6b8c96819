/*
 * Carries out one command that changes a cabinet. The old cabinet is opened first, then the
 * command fills a plan of folders and files, and the finished plan goes to WriteCabinet. A folder
 * that loses nothing is planned as it is packed; one that loses a file is unpacked and packed
 * again. Old files are known by their index in the old cabinet, and names planned for them wait in
 * a map until their entries are made. When a source fails while writing, the plan is made anew so
 * that the old file it would replace stays.
 */
#include <sys/stat.h>

#include <algorithm>
#include <fstream>
#include <unordered_map>
#include <unordered_set>

#include "common/archives/protection.h"
#include "common/text/coding.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "common/text/spellings.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/formats/cab/cab_handler.h"
#include "engine/formats/cab/new_cabinet.h"
#include "engine/formats/cab/unpacked_folders.h"
#include "engine/formats/cab/volumes.h"
#include "engine/frontend/attributes.h"
#include "engine/frontend/change_plan.h"
#include "engine/frontend/new_archive_file.h"
#include "engine/frontend/selection.h"

namespace {

// Counted in stored bytes, not in letters: a UTF-8 name of 100 letters at 3 bytes each takes 300
// and is refused.
constexpr size_t longestName = 255;
constexpr uint16_t stored = CabTypeOf(CabMethod::Stored), msZip = CabTypeOf(CabMethod::MsZip);
constexpr unsigned smallestWindow = 15, largestWindow = 21;

// Some programs of Windows run a file with the execute bit after extracting it, and on its disks every file has that
// bit. So only what they cannot run gets it: scripts and ELF programs.
bool isUnixProgram(const NewItem& item) {
    constexpr unsigned modeShift = 16;
    if (!(item.attributes >> modeShift & S_IXUSR)) return false;
    // Filled with zeros first, so a source that cannot be opened or is too short leaves a head
    // that matches neither mark.
    std::string head(4, '\0');
    std::ifstream(item.source, std::ios::binary).read(head.data(), static_cast<std::streamsize>(head.size()));
    return head.starts_with("#!") || head == "\177ELF";
}

class Change {
public:
    explicit Change(EngineRun& run)
        : m_run(run), m_letter(run.command.letter), m_volumeSize(WantedVolumeSize(run)), m_unpacked(run) {}

    int all() {
        const std::string& path = m_run.command.archive;
        const bool makesSet =
            m_letter == 'a' && m_volumeSize > 0;  // always a new one, whatever has the archive's own name
        m_hasOld = !makesSet && m_run.hasArchive() && !m_run.file().isEmpty;
        if (!m_hasOld && m_letter != 'a') return ArcNothingToDo;
        if (m_hasOld && !openOld()) return ArcFailed;
        m_run.log((m_hasOld ? "Updating archive : " : "Creating archive : ") + path + "\n");
        m_run.status(FormatText(m_hasOld ? Str::UpdatingArchiveKind : Str::CreatingArchiveKind, "CAB"), true);
        const bool changes = m_letter == 'a'   ? add()
                             : m_letter == 'd' ? remove()
                             : m_letter == 'n' ? rename()
                             : m_letter == 'A' ? edit()
                             : m_letter == 'U' ? nameInUtf8()
                                               : repair();
        // Comes before the plan is looked at: keepOnly() and repair() stop between folders on a
        // cancel, so the plan may lack files that should stay.
        if (m_run.cancelled()) return m_run.outcome();
        // A deletion that leaves no file removes the archive itself. With the other letters an
        // empty plan is not written, and the old archive stays as it is.
        if (changes && m_plan.files.empty()) return m_letter == 'd' ? removeArchive() : m_run.outcome();
        if (changes) return write();
        // A new archive that gets no files is reported here, unless a reason for it, such as a
        // source that is too large, has been told already.
        if (!m_hasOld && m_run.outcome() == ArcDone) m_run.failed(path, GetText(Str::NothingToCompress));
        return m_run.outcome() == ArcDone ? ArcNothingToDo : m_run.outcome();
    }

private:
    // A set is refused for 'F' too, but the later obstacles are let through for it, since repair()
    // deals with them itself. The other commands depend on these tests: keepOnly() counts files by
    // folder number and would reach outside its list with the number of a folder that does not
    // exist.
    bool openOld() {
        if (!OpenCabinet(m_run, m_cabinet)) return false;
        const std::string& path = m_run.command.archive;
        const bool isBroken = m_cabinet.isDamaged() || m_cabinet.isCut();
        if (m_cabinet.isSet())
            m_run.failed(path, GetText(Str::MultiVolumeCabinetNotEditable));
        else if (isBroken && m_letter != 'F')
            m_run.failed(path, FormatText(Str::CabinetBrokenSizeMismatch, path));
        else if (hasLostFiles() && m_letter != 'F')
            m_run.failed(path, GetText(Str::ArchiveIsBroken));
        else if (m_letter != 'F' && isFollowed())
            m_run.failed(path, DataBehindText);
        else
            return true;
        return false;
    }

    // By something that the changed archive would lack. Zeros fill up, and a signature goes with every change.
    bool isFollowed() const {
        constexpr uint64_t most = 64 * 1024;
        const CabVolume& volume = m_cabinet.volumes().front();
        const Descriptor file = volume.open();
        std::string piece;
        for (uint64_t at = volume.begin + volume.size; at < volume.fileSize; at += piece.size()) {
            piece.resize(std::min(most, volume.fileSize - at));
            // A piece that cannot be read counts as data, so the change is refused rather than its
            // loss risked. With a cabinet of 1,000 bytes at the start of a file of 1,500, the last
            // 500 are looked at.
            if (!ReadAt(file.get(), at, piece.data(), piece.size()) || piece.find_first_not_of('\0') != piece.npos)
                return !HasSignature(m_run.file());
        }
        return false;
    }

    // Whose folder does not exist.
    bool hasLostFiles() const {
        return std::any_of(m_cabinet.files().begin(), m_cabinet.files().end(),
                           [&](const CabFile& file) { return file.folder >= m_cabinet.folders().size(); });
    }

    int removeArchive() {
        m_run.log("\nDeleted '" + m_run.command.archive + "'");
        NewArchiveFile file(m_run, [this] { m_cabinet.close(); });
        return file.open() ? file.removeOld() : ArcFailed;
    }

    // The paths go in by index, so `old` in an item of a plan is the index in m_cabinet.files().
    // Without an old cabinet the list is empty, and adding works the same way.
    OldEntries oldEntries() const {
        OldEntries entries{{}, [this](uint32_t index) { return CabFacts(m_cabinet.files()[index], index); }};
        for (uint32_t index = 0; index < m_cabinet.files().size(); ++index) {
            const CabFile& file = m_cabinet.files()[index];
            entries.paths.push_back(file.path);
            const bool isMarked = file.attributes & CabFile::Utf8Name && IsValidUtf8(file.stored);
            if (!isMarked && !IsAscii(file.stored)) entries.unmarked.emplace_back(index, file.stored);
        }
        return entries;
    }

    // One that stays may have got a name by the plan.
    uint32_t stayingOf(const ChangePlan& plan, const ChangePlan::Item& item) {
        // Besides giving the index this notes the new name in m_names, so it must run before
        // oldFile() makes the entry.
        if (item.renamed != ChangePlan::None) m_names[item.old] = plan.paths[item.renamed];
        return item.old;
    }

    // A copy under its planned name. If that takes more than 255 bytes as stored, the file stays
    // under its old name instead of being dropped.
    CabFile oldFile(uint32_t index) const {
        const CabFile& file = m_cabinet.files()[index];
        const auto name = m_names.find(index);
        if (name == m_names.end()) return file;
        CabFile renamed = file;
        renamed.rename(name->second);
        return renamed.stored.size() > longestName ? file : renamed;
    }

    // Everything goes in unchanged and in its old order, so the folder numbers in the entries
    // still hold and m_plan.files[i] is file i of the cabinet. rename() and edit() find their
    // entries by that index. The plan must be empty before.
    void keepAll() {
        for (uint32_t i = 0; i < m_cabinet.folders().size(); ++i) m_plan.keep(i, m_cabinet.folders()[i].type);
        for (const CabFile& file : m_cabinet.files()) m_plan.files.push_back({file});
    }

    // A backslash separates in every cabinet, so it can be no letter of a name.
    bool canBeNamed(const CabFile& file) {
        const bool isTooLong = file.stored.size() > longestName;
        if (!isTooLong && file.path.find('\\') == file.path.npos && file.readsBack()) return true;
        m_run.failed(file.path, GetText(isTooLong ? Str::PathTooLong : Str::NameHasForbiddenCharacters));
        return false;
    }

    // What replaces an old file and then cannot be read would cost both. So the cabinet is made again without it.
    int write() {
        // Say a new a.txt replaces an old one and its source fails on reading. The next round
        // finds the source in m_unreadable, so fileOf() returns nothing and layOut() lets the old
        // a.txt stay. If no new file is left, layOut() returns false with no files in the plan,
        // which ends the loop without writing again.
        int code = WriteCabinet(m_run, m_hasOld ? &m_cabinet : nullptr, m_plan);
        while (!m_run.cancelled() && std::ranges::any_of(m_plan.files, &CabPlan::File::losesBoth)) {
            for (const CabPlan::File& file : m_plan.files) {
                if (file.isLost) m_unreadable.insert(file.source);
            }
            m_plan = {};
            code = layOut() ? WriteCabinet(m_run, &m_cabinet, m_plan) : m_run.outcome();
        }
        return code;
    }

    bool add() {
        m_joined = planAdding(m_run, oldEntries(), LinksAs::Contents);
        std::erase_if(m_joined.items, [&](const ChangePlan::Item& item) {
            return item.old == ChangePlan::None && m_joined.fresh[item.fresh].isFolder;  // cabinets hold files only
        });
        return layOut();
    }

    // The wanted files, in a new plan. False when nothing is left to change.
    bool layOut() {
        // Only a folder's last file can cross a border.
        if (m_volumeSize > 0) m_plan.fullFolder = std::min(m_plan.fullFolder, m_volumeSize / 8);
        std::vector<CabPlan::File> fresh;
        std::vector<uint32_t> staying;
        // An item without `fresh` is an old file that stays. A new one that cannot go in gives its
        // place back to the old file it would replace, along with the namesakes; if it replaces
        // nothing, it is left out.
        for (const ChangePlan::Item& item : m_joined.items) {
            if (item.fresh == ChangePlan::None)
                staying.push_back(stayingOf(m_joined, item));
            else if (std::optional<CabPlan::File> file = fileOf(m_joined.fresh[item.fresh]))
                fresh.push_back(std::move(*file));
            else if (item.replaced != ChangePlan::None) {
                const std::vector<uint32_t>& namesakes = m_joined.fresh[item.fresh].namesakes;
                staying.push_back(item.replaced);
                staying.insert(staying.end(), namesakes.begin(), namesakes.end());
            }
        }
        // Tested before keepOnly(), which might otherwise unpack and pack whole folders for
        // nothing.
        if (fresh.empty()) return false;
        keepOnly(staying);
        const std::string storedNames = StoredPatterns(m_run);
        const uint16_t type = wantedType();
        for (CabPlan::File& file : fresh) {
            const std::string& path = file.entry.path;
            const bool isPacked = MatchAnyPattern(LastPart(path), storedNames);
            m_plan.pack(std::move(file), isPacked ? stored : type);
        }
        return true;
    }

    // Nothing when it cannot go in; that is told once.
    std::optional<CabPlan::File> fileOf(const NewItem& item) {
        if (m_unreadable.contains(item.source)) return std::nullopt;
        CabPlan::File file{.source = item.source, .writeTime = item.writeTime, .replaces = item.replaces};
        file.entry.rename(item.path);
        // A file of 2,147,483,647 bytes still goes in, one byte more does not. The limit also
        // keeps the cast to 32 bits below from losing anything.
        const bool isTooLarge = item.size > INT32_MAX;
        if (!canBeNamed(file.entry) || isTooLarge) {
            if (isTooLarge) m_run.failed(item.path, GetText(Str::FilesOver2GbNotSupported));
            // Without this, a second layOut() from write() would report the same source again.
            m_unreadable.insert(item.source);
            return std::nullopt;
        }
        file.entry.size = static_cast<uint32_t>(item.size);
        file.entry.dosTime = ToDosTime(item.writeTime);
        // The bits are added, not assigned, because rename() may already have marked the name as
        // UTF-8.
        file.entry.attributes |= item.attributes & DosAttributes;
        if (isUnixProgram(item)) file.entry.attributes |= CabFile::Executable;
        return file;
    }

    // LZX with -mx=25 is held to 21 and gives 21 << 8 | 3, which is 0x1503; without -mx= it gives
    // 0x0F03. A method that is neither LZX nor None becomes MSZIP, even if it is misspelt.
    uint16_t wantedType() const {
        const std::string method = m_run.value("-mm=").value_or("MSZIP");
        if (method == "LZX") {
            const int64_t window =
                std::clamp<int64_t>(m_run.number("-mx=", smallestWindow), smallestWindow, largestWindow);
            return CabTypeOf(CabMethod::Lzx, static_cast<unsigned>(window));
        }
        return method == "None" ? stored : msZip;
    }

    // What a folder is packed as when it loses something.
    static uint16_t typeAgain(const CabFolder& folder) {
        // LZX keeps its window if that lies from 15 to 21, and stored data stay stored. The rest
        // becomes MSZIP: a Quantum folder, for instance, or LZX with a window of 25.
        const unsigned window = CabWindowOf(folder.type);
        const bool isLzx = folder.method() == CabMethod::Lzx && window >= smallestWindow && window <= largestWindow;
        return isLzx ? folder.type : folder.method() == CabMethod::Stored ? stored : msZip;
    }

    bool remove() {
        const ChangePlan left = planDeleting(m_run, oldEntries(), "Deleted  ");
        if (!left.changes) return false;
        std::vector<uint32_t> staying;
        for (const ChangePlan::Item& item : left.items) staying.push_back(stayingOf(left, item));
        keepOnly(staying);
        return true;
    }

    // A folder that loses something is packed again.
    void keepOnly(const std::vector<uint32_t>& staying) {
        // Counts decide: of a folder with 3 files, 3 staying means that its blocks are taken over,
        // 2 that it is packed again, and none that it is left out. So `staying` must not name a
        // file twice.
        std::vector<std::vector<uint32_t>> left(m_cabinet.folders().size());
        std::vector<size_t> before(left.size());
        for (const CabFile& file : m_cabinet.files()) ++before[file.folder];
        for (const uint32_t index : staying) left[m_cabinet.files()[index].folder].push_back(index);
        for (uint32_t folder = 0; folder < left.size() && !m_run.cancelled(); ++folder) {
            if (left[folder].empty()) continue;
            if (left[folder].size() == before[folder])
                keep(folder, left[folder]);
            else if (!packAgain(folder, left[folder]))
                m_run.abort(m_run.command.archive, GetText(Str::ArchiveIsBroken));
        }
    }

    void keep(uint32_t folder, const std::vector<uint32_t>& files) {
        // The number in the plan may differ from the old one: once folder 0 is left out, folder 1
        // moves up. So the entries get the new number.
        const uint32_t number = m_plan.keep(folder, m_cabinet.folders()[folder].type);
        for (const uint32_t index : files) {
            m_plan.files.push_back({oldFile(index)});
            m_plan.files.back().entry.folder = number;
        }
    }

    // False when the data of some files cannot be read: those are left out.
    bool packAgain(uint32_t folder, const std::vector<uint32_t>& files) {
        // The data are wanted as far as the last staying file reaches: with 100 bytes at 0 and 50
        // at 500 that is 550, whatever lies behind. The sum is made in 64 bits, since offset and
        // size together can exceed 32.
        uint64_t length = 0;
        for (const uint32_t index : files)
            length = std::max(length, uint64_t{m_cabinet.files()[index].offset} + m_cabinet.files()[index].size);
        const auto data = m_unpacked.add(m_cabinet, folder, length);
        // Ended here and again after the loop, so that these files share no folder with those
        // planned before or after them.
        m_plan.endFolder();
        bool isWhole = true;
        for (const uint32_t index : files) {
            const CabFile file = oldFile(index);
            if (data.sound.has(file)) {
                m_plan.pack({file, m_unpacked.path(), data.at + file.offset}, typeAgain(m_cabinet.folders()[folder]));
                continue;
            }
            isWhole = false;
            if (m_letter == 'F') m_run.failed(file.path, GetText(Str::ArchiveIsBroken));
        }
        m_plan.endFolder();
        return isWhole;
    }

    bool rename() {
        const ChangePlan wanted = planRenaming(m_run, oldEntries(), false);
        keepAll();
        bool changes = false;
        for (const ChangePlan::Item& item : wanted.items) {
            if (item.renamed == ChangePlan::None) continue;
            // The new name is tried on a copy, so one that cannot be stored leaves the entry as it
            // was.
            CabFile changed = m_plan.files[item.old].entry;
            changed.rename(wanted.paths[item.renamed]);
            if (!canBeNamed(changed)) {
                m_run.gaveWay(0);
                continue;
            }
            m_plan.files[item.old].entry = std::move(changed);
            changes = true;
        }
        return changes;
    }

    bool edit() {
        const EntryChange change = m_run.command.change.value_or(EntryChange{});
        if (!change.attributes && !change.writeTime) return false;
        keepAll();
        Selection selection(m_run.command.names, [](uint32_t) { return true; });
        std::vector<std::string_view> paths;
        for (const CabFile& file : m_cabinet.files()) paths.push_back(file.path);
        selection.settle(paths);
        bool changes = false;
        for (uint32_t index = 0; index < paths.size(); ++index) {
            if (!selection.wants(paths[index], index)) continue;
            CabFile& entry = m_plan.files[index].entry;
            if (change.attributes) {
                // Bits outside DosAttributes are carried over from the old entry, whatever the
                // change asks for.
                const auto bits = static_cast<uint16_t>(change.attributesFor(entry.attributes) & DosAttributes);
                entry.attributes = static_cast<uint16_t>((entry.attributes & ~DosAttributes) | bits);
            }
            if (change.writeTime) entry.dosTime = ToDosTime(*change.writeTime);
            changes = true;
        }
        ReportNotFound(m_run, selection.notFound());
        return changes;
    }

    bool nameInUtf8() {
        keepAll();
        // As in a ZIP: what a page that leaves some names unread seems to read of the others stays as it is.
        const bool isWrongPage = !std::ranges::all_of(m_cabinet.files(), IsValidUtf8, &CabFile::path);
        // Names given out so far. Two that become equal once composed, such as one with "é" as a
        // single sign and one with "e" and an accent behind it, have to be kept apart.
        std::unordered_set<std::string> taken;
        bool changes = false;
        for (CabPlan::File& file : m_plan.files) {
            const std::string path = FreeEntryName(NfdToNfcName(file.entry.path, true), taken);
            taken.insert(path);
            const bool isMarked = file.entry.attributes & CabFile::Utf8Name;
            if (isMarked && path == file.entry.path) continue;
            if (!IsValidUtf8(path)) {
                m_run.failed(path, GetText(Str::NameHasForbiddenCharacters));
                continue;
            }
            if (isWrongPage && !isMarked && m_cabinet.names().isGuessed(file.entry.stored)) continue;
            CabFile changed = file.entry;
            changed.rename(path);
            if (!canBeNamed(changed)) continue;
            file.entry = std::move(changed);
            changes = true;
        }
        return changes;
    }

    // What still comes out whole stays.
    bool repair() {
        // Reading the blocks of a folder to their end decides about it: a sound one is kept as it
        // is packed, and from another packAgain() takes the files that still come out.
        std::vector<std::vector<uint32_t>> files(m_cabinet.folders().size());
        bool changes = m_cabinet.isDamaged() || m_cabinet.isCut();
        if (m_cabinet.lacksFiles())
            m_run.failed(m_run.command.archive, "失われた項目があります。その名前もわかりません。");
        for (uint32_t index = 0; index < m_cabinet.files().size(); ++index) {
            const CabFile& file = m_cabinet.files()[index];
            if (file.folder < files.size()) {
                files[file.folder].push_back(index);
                continue;
            }
            m_run.failed(file.path, GetText(Str::ArchiveIsBroken));
            changes = true;
        }
        for (uint32_t folder = 0; folder < files.size() && !m_run.cancelled(); ++folder) {
            CabBlockReader blocks(m_cabinet, m_cabinet.folders()[folder]);
            CabBlockReader::State state;
            uint64_t length = 0;
            while ((state = blocks.next()) == CabBlockReader::Good && !m_run.cancelled()) length += blocks.length();
            if (state == CabBlockReader::End) {
                // Zeros in place of the blocks read as sound ones without data.
                std::erase_if(files[folder], [&](uint32_t index) {
                    // A folder of 65,536 bytes cannot hold a file of 10,000 at 60,000, as that
                    // would end at 70,000.
                    const CabFile& file = m_cabinet.files()[index];
                    if (uint64_t{file.offset} + file.size <= length) return false;
                    m_run.failed(file.path, GetText(Str::ArchiveIsBroken));
                    changes = true;
                    return true;
                });
                keep(folder, files[folder]);
            } else {
                // The result can be ignored, as packAgain() reports the lost files itself when it
                // repairs.
                packAgain(folder, files[folder]);
                changes = true;
            }
        }
        if (changes && m_plan.files.empty() && m_run.outcome() == ArcDone)
            m_run.failed(m_run.command.archive, GetText(Str::ArchiveIsBroken));
        return changes;
    }

    EngineRun& m_run;
    const char m_letter;
    const uint64_t m_volumeSize;
    bool m_hasOld = false;
    Cabinet m_cabinet;
    CabPlan m_plan;
    // Holds the unpacked bytes to which entries of m_plan point, so it has to last until
    // WriteCabinet() is done.
    UnpackedFolders m_unpacked;
    // A member, because write() may have it laid out more than once.
    ChangePlan m_joined;                                // old files and added ones
    std::unordered_set<std::string> m_unreadable;       // sources that cannot go in
    std::unordered_map<uint32_t, std::string> m_names;  // new ones of files that stay
};

}  // namespace

int ChangeCab(EngineRun& run) {
    return Change(run).all();
}
