#include "app/operations/carried_files.h"

#include <algorithm>
#include <chrono>
#include <numeric>
#include <utility>

#include "app/archiver/tab.h"
#include "app/document/running.h"
#include "app/operations/arriving_files.h"
#include "app/operations/named_entries.h"
#include "app/operations/transfer.h"
#include "common/archives/ftp.h"
#include "common/archives/volumes.h"
#include "common/files/disk_names.h"
#include "common/files/file_stamp.h"
#include "common/files/folders.h"
#include "common/files/hash.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/text/path_words.h"

namespace fs = std::filesystem;

namespace {

// `whole` names a folder in place of all that lies below it.
bool isAmong(const std::unordered_set<std::string>& whole, const std::string& top, fs::path file) {
    while (!whole.contains(file) && file != top && file.has_relative_path()) file = file.parent_path();
    return whole.contains(file);
}

// What a file's entry and the folders around it are called where the disk does not take that.
void noteNames(const ArcRenamed& file, const fs::path& folder, DiskRules rules, EntryNames& names) {
    std::string entry = file.source;
    for (fs::path path = folder / file.path; path != folder && !entry.empty(); path = path.parent_path()) {
        const std::string name = LastPart(entry), known = path.filename();
        if (name != known && SanitizeExtractPath(name, rules) == known) names.emplace(path, name);
        entry = FolderOf(entry);
    }
}

}  // namespace

CarriedFiles::CarriedFiles(const Transfer& transfer, const ArcFile& source, const ArcEntryMap& entries,
                           RunningOperation& running)
    : m_transfer(transfer),
      m_source(source),
      m_entries(entries),
      m_running(running),
      m_baseFolder(FolderOf(transfer.entries.front().path)) {}

bool CarriedFiles::find() {
    RunOnWorker([&] { m_names = m_transfer.entries; });  // there may be hundreds of thousands
    if (isFromSite()) return true;
    if (!FindEntriesAgain(nullptr, m_entries, NamedFor::Reading, m_names)) return false;
    RunOnWorker([&] { takeNamelessFoldersApart(); });
    return true;
}

// No file can have the name "..", which some programs give to a folder: what lies in it goes by itself.
void CarriedFiles::takeNamelessFoldersApart() {
    std::vector<ArcName> names;
    names.reserve(m_names.size());
    for (size_t at = 0; at < m_names.size(); ++at) {
        const bool isNameless = LastPart(m_names[at].path) == "..";
        const uint32_t folder = isNameless ? m_entries.findFolder(m_names[at].path) : ArcEntryMap::None;
        if (folder == ArcEntryMap::None) {
            names.push_back(std::move(m_names[at]));
        } else {
            for (const uint32_t child : m_entries.children(folder)) m_names.push_back(m_entries.nameOf(child));
        }
    }
    m_names = std::move(names);
}

// Entries of one name come out one after another, under free names: they would take each other's place.
bool CarriedFiles::extract() {
    m_files.resize(m_names.size());
    std::vector<size_t> left(m_names.size());
    std::iota(left.begin(), left.end(), size_t{0});
    for (bool isFirst = true; !left.empty(); isFirst = false) {
        std::vector<size_t> part, others;
        RunOnWorker([&] {
            std::unordered_set<std::string> taken;
            for (const size_t at : left)
                (taken.insert(LastPart(m_names[at].path)).second ? part : others).push_back(at);
        });
        if (isFirst ? !extract(part, m_stage.path) : !extractApart(part)) return false;
        left = std::move(others);
    }
    return RunOnWorker([&] { return std::ranges::all_of(m_files, IsThere); });
}

// Many sites have a file that nobody may read, or a link that leads nowhere. The user has been told which, and gets
// the others, as from a folder on the disk; but not the chance part that came before the connection was lost or the
// disk was full.
bool CarriedFiles::mayGoWithoutRest() {
    const ArcResult& result = m_running.result;
    if (!isFromSite() || result.code != ArcSomeFailed || WasCutShort(result) || result.diskFull) return false;
    RunOnWorker([&] {
        size_t kept = 0;
        for (size_t at = 0; at < m_files.size(); ++at) {
            if (!IsThere(m_files[at])) continue;
            std::swap(m_names[kept], m_names[at]);
            std::swap(m_files[kept++], m_files[at]);
        }
        m_names.resize(kept);
        m_files.resize(kept);
    });
    return !m_files.empty();
}

// An FTP site lists the minute of a change alone, an entry may tell its second. Which of two states from one minute is
// newer shows only the time that the server tells when it is asked about a file. That takes long for all of them.
void CarriedFiles::fetchExactTimes() {
    if (!isFromSite() || m_transfer.move || m_transfer.target.tab->isSite()) return;
    const std::vector<std::string> unsure = RunOnWorker([&] { return otherStatesOfOneMinute(); });
    if (unsure.empty()) return;
    const StageFolder apart("stage");
    if (apart.reason) return;
    ArcCommand command = commandInto(apart.path);
    command.switches.emplace_back(FtpMoveSwitch);
    for (const std::string& file : unsure) command.names.push_back({PathIn(m_baseFolder, file)});
    if (GetArc().Command(command, m_running).code != ArcDone) return;
    std::error_code notFetched;  // then the first copy goes on, too
    for (const std::string& file : unsure) fs::rename(apart.path / file, m_stage.path / file, notFetched);
}

std::vector<std::string> CarriedFiles::otherStatesOfOneMinute() const {
    constexpr FileTime minute = std::chrono::nanoseconds(std::chrono::minutes(1)).count();
    const ArcEntryMap& entries = *m_transfer.target.tab->entries;
    std::vector<std::string> found;
    std::error_code reason;
    for (fs::recursive_directory_iterator at(m_stage.path, reason), end; !reason && at != end; at.increment(reason)) {
        const std::string file = at->path().lexically_relative(m_stage.path);
        const uint32_t entry = entries.find(PathIn(m_transfer.target.folder, file));
        std::error_code ignored;
        if (entry == ArcEntryMap::None || !at->is_regular_file(ignored)) continue;
        const ArcEntry& there = entries[entry];
        const FileStamp here = fileStamp(at->path());
        const bool isOfOneMinute = here.writeTime % minute == 0 && there.writeTime > here.writeTime &&
                                   there.writeTime - here.writeTime < minute;
        if (!isOfOneMinute) continue;
        if (there.size != static_cast<int64_t>(here.size) || (there.crc && Crc32Of(at->path()) != there.crc))
            found.push_back(file);
    }
    return found;
}

ArcCommand CarriedFiles::commandInto(const fs::path& folder) const {
    ArcChoices choices;
    choices.overwrite = Overwrite::All;
    choices.faithful = true;
    ArcCommand command = GetArc().MakeCommand(OperationKind::Extract, m_source, choices);
    command.baseFolder = m_baseFolder;
    command.outputFolder = folder;
    return command;
}

bool CarriedFiles::extract(const std::vector<size_t>& part, const fs::path& folder) {
    ArcCommand command = commandInto(folder);
    if (isFromSite() && m_transfer.move) command.switches.emplace_back(FtpMoveSwitch);
    if (isFromSite() && m_transfer.target.tab->isSite()) command.switches.emplace_back(FtpModesSwitch);
    const DiskRules rules = RunOnWorker([&] {
        command.names.reserve(part.size());
        const DiskRules ofFolder = DiskRulesOf(folder);
        for (const size_t at : part) {
            command.names.push_back(m_names[at]);
            m_files[at] = folder / SanitizeExtractPath(LastPart(m_names[at].path), ofFolder).value_or("");
        }
        return ofFolder;
    });
    const ArcResult result = GetArc().Command(command, m_running);
    m_hadSeveralPasswords |= result.severalPasswords;
    for (const ArcRenamed& file : result.renamed) noteNames(file, folder, rules, m_entryNames);
    return result.code == ArcDone || isOnlyRestDamaged(result);
}

// An archive that was cut on its way still has whole entries, and so has one of several volumes that lacks one of them.
// When a failure names nothing but the archive or that volume, all that were chosen have come. Who wants to move them
// keeps them, since that changes the damaged archive. Where the check of a packed tar has failed, nobody knows whose
// data are wrong, and in another archive they would pass for sound.
bool CarriedFiles::isOnlyRestDamaged(const ArcResult& result) const {
    const auto isOfArchive = [this, folder = fs::path(m_source.path).parent_path()](const ArcFailure& failure) {
        const bool isVolume = failure.reason == VolumeMissingText && fs::path(failure.path).parent_path() == folder;
        return isVolume || failure.path == m_source.path;
    };
    const bool isDamaged = result.code == ArcDamaged || (result.code == ArcSomeFailed && !result.failures.empty());
    const bool mayPass = !result.filesUnsure && !isFromSite() && !m_transfer.move;
    return isDamaged && mayPass && std::ranges::all_of(result.failures, isOfArchive);
}

bool CarriedFiles::extractApart(const std::vector<size_t>& part) {
    const StageFolder apart("stage");
    std::error_code trouble = apart.reason;
    if (!trouble && !extract(part, apart.path)) return false;
    for (const size_t at : part) {
        const std::string free = m_stage.path / MakeUniqueName(m_stage.path, LastPart(m_files[at]));
        if (!trouble) fs::rename(std::exchange(m_files[at], free), free, trouble);
    }
    if (trouble) ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder));
    return !trouble;
}

bool CarriedFiles::renameFolders() {
    const TabData& target = *m_transfer.target.tab;
    for (size_t at = 0; at < m_files.size(); ++at) {
        if (m_names[at].kind != ArcName::Tree) continue;
        const std::string name = LastPart(m_files[at]);
        const auto isTaken = [&](const std::string& other) {
            return IsThere(m_stage.path / other) ||
                   target.entries->find(PathIn(m_transfer.target.folder, other)) != ArcEntryMap::None;
        };
        std::string other = name;
        for (int number = 1; isTaken(other); ++number)
            other = NameWithEnding(name, " (" + std::to_string(number) + ")");
        std::error_code trouble;
        fs::rename(m_files[at], m_stage.path / other, trouble);
        if (trouble) {
            ShowSystemErrorBox(trouble, ToQString(name));
            return false;
        }
        const std::string before = std::exchange(m_files[at], m_stage.path / other) + "/";
        EntryNames inside;
        for (const auto& [file, entryName] : m_entryNames) {
            if (file.starts_with(before)) inside.emplace(PathIn(m_files[at], file.substr(before.size())), entryName);
        }
        m_entryNames.merge(inside);
    }
    return true;
}

// A folder's entries are known by their paths: two of one name have stopped the extraction.
CarriedFiles::Arrived CarriedFiles::arrivedEntries(const std::unordered_set<std::string>& whole) const {
    Arrived arrived;
    const auto add = [&](ArcName entry, const std::string& file) {
        arrived.entries.push_back(std::move(entry));
        arrived.files.push_back(file);
    };
    const DiskRules rules = DiskRulesOf(m_stage.path);
    for (size_t at = 0; at < m_files.size(); ++at) {
        const std::string &top = m_files[at], &topEntry = m_names[at].path;
        if (isFromSite()) {  // only the server knows what lies in a folder
            if (whole.contains(top)) add(m_names[at], top);
            continue;
        }
        for (ArcName& entry : EachEntryOf(m_entries, {m_names[at]})) {
            const std::string below = entry.path.substr(std::min(topEntry.size(), entry.path.size()));
            const std::string file = below.empty() ? top : PathIn(top, SanitizeExtractPath(below, rules).value_or(""));
            if (isAmong(whole, top, file)) add(std::move(entry), file);
        }
    }
    return arrived;
}

// Whether one of the copies was written on the site a short time ago.
bool CarriedFiles::holdsRecentFile() const {
    std::error_code reason;
    for (fs::recursive_directory_iterator at(m_stage.path, reason), end; !reason && at != end; at.increment(reason)) {
        std::error_code ignored;
        if (at->is_regular_file(ignored) && MayBeArriving(fileStamp(at->path()).writeTime)) return true;
    }
    return false;
}

bool CarriedFiles::hasGrown(size_t at) const {
    const uint32_t listed = m_entries.find(m_names[at].path);
    std::error_code unknown;
    const auto size = static_cast<int64_t>(fs::file_size(m_files[at], unknown));
    if (unknown || listed == ArcEntryMap::None) return false;
    return m_entries[listed].size >= 0 && size > m_entries[listed].size;
}

bool CarriedFiles::mayBeArriving() const {
    for (size_t at = 0; at < m_files.size(); ++at) {
        if (hasGrown(at)) return true;
    }
    return holdsRecentFile();
}
