#include "app/operations/carry_entries.h"

#include <QApplication>
#include <algorithm>
#include <chrono>
#include <ctime>
#include <filesystem>
#include <numeric>
#include <optional>
#include <thread>
#include <tuple>
#include <unordered_set>
#include <utility>

#include "app/core/look_up.h"
#include "app/core/stage_folder.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "app/operations/batch.h"
#include "app/operations/convert_archive.h"
#include "app/operations/move_entries.h"
#include "app/operations/moved_copies.h"
#include "app/operations/named_entries.h"
#include "app/operations/named_question.h"
#include "app/operations/new_archive.h"
#include "app/operations/save_as.h"
#include "app/operations/selection_stays.h"
#include "app/operations/show_stored.h"
#include "app/operations/site_copies.h"
#include "app/operations/store_files.h"
#include "app/operations/transfer_data.h"
#include "app/security/arc_passwords.h"
#include "app/sites/open_sites.h"
#include "app/views/entry_names.h"
#include "common/archives/ftp.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/fresh_stamp.h"
#include "common/files/laid_folder.h"
#include "common/instances/instances.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace fs = std::filesystem;

namespace {

// Those beside them, too: what is added at once gets one password.
constexpr auto samePasswordNote = "\n\n※ 追加するファイルは、元の書庫と同じパスワードで暗号化されます。";

bool areEncrypted(const ArcEntryMap& entries, const std::vector<ArcName>& names) {
    return RunOnWorker([&] {
        std::vector<uint32_t> found;
        for (const ArcName& name : names) found.push_back(entries.findNamed(name));
        std::erase(found, ArcEntryMap::None);
        return !found.empty() && SelectionEncryption(entries, found) != EncryptState::None;
    });
}

// Also when the archive around it has been closed since.
bool isInSecret(const CKAVORODoc& document, const ArcFile& archive) {
    const TabData* const tab = document.findTab(archive.path);
    return (tab && tab->isFromSecret) || LaidFolder::around(archive.path).isSecret();
}

// The archive whose password keeps the entries secret: their own one, or an encrypted one around it. Nothing when they
// are readable, or when an encrypted one lies around the target, too.
std::optional<ArcFile> keeperOf(const CKAVORODoc& document, const ArcFile& source, const ArcEntryMap& entries,
                                const std::vector<ArcName>& names, const ArcFile& target) {
    if (areEncrypted(entries, names)) return source;
    if (!isInSecret(document, source) || isInSecret(document, target)) return std::nullopt;
    TabData inner;  // which may have no tab any more
    inner.path = source.path;
    std::vector<ArcFile> around;
    for (const TabData* outer = ParentTab(document, inner); outer; outer = ParentTab(document, *outer))
        around.push_back(*outer);
    const auto isEncrypted = [](const ArcFile& outer) { return GetArc().IsEncrypted(outer) > 0; };
    const auto keeper = RunOnWorker([&] { return std::ranges::find_if(around, isEncrypted); });
    return keeper == around.end() ? source : *keeper;  // another window may have it
}

// Two of the user's sites may lead to one server.
bool isOneServer(const std::string& path, const std::string& other) {
    const CMyFtp *first = FindOpenSite(path), *second = FindOpenSite(other);
    const auto place = [](const CMyFtp& site) { return std::tie(site.host, site.port, site.user, site.sftp); };
    return first && second && place(*first) == place(*second);
}

// Files would be replaced by themselves, and empty folders would look as if they had arrived elsewhere. False: the user
// has been told.
bool mayArrive(const Transfer& transfer, QWidget* owner) {
    return !transfer.move || !isOneServer(transfer.archive, transfer.target.tab->path) ||
           MayMoveInto(owner, transfer.entries, transfer.target.folder);
}

// Entries of one archive on their way into another, or as copies into the same one: through files in between.
class Carrying {
public:
    // `entries` lists the source as it is.
    Carrying(CKAVORODoc& document, const Transfer& transfer, const ArcFile& source, const ArcEntryMap& entries,
             RunningOperation& running)
        : m_document(document),
          m_transfer(transfer),
          m_source(source),
          m_entries(entries),
          m_target(*transfer.target.tab),
          m_running(running) {}

    bool run() {
        if (m_stage.reason) {
            ShowSystemErrorBox(m_stage.reason, Tr(Str::CannotCreateFolder));
            return false;
        }
        RunOnWorker([&] { m_names = m_transfer.entries; });  // there may be hundreds of thousands
        if (!isSite() && !FindEntriesAgain(nullptr, m_entries, NamedFor::Reading, m_names)) return false;
        if (!isSite()) RunOnWorker([&] { takeNamelessFoldersApart(); });
        if (!settleEncryption()) return false;
        // Of an archive everything or nothing: one damaged entry stops it before the target has changed.
        const bool isWhole = extract();
        if (!isWhole && !mayGoWithoutRest()) {
            if (!WasCancelled(m_running))
                AppMessageBox("解凍できない項目があるため、何も追加していません。", Box::Warning);
            return false;
        }
        // The server of a site whose tab had closed is known only now.
        if (!mayArrive(m_transfer, QApplication::activeWindow())) return false;
        if (isBesideOriginals() && !renameFolders()) return false;
        const std::shared_ptr<const ArcEntryMap> before = m_target.entries;
        StoredFiles stored = store();
        if (stored.done() && !isWhole) stored.result.code = ArcSomeFailed;
        if (stored.done() && m_transfer.move && !m_running.cancel &&
            SaveBeforeSourcesGo(m_document, QApplication::activeWindow(), m_target, m_running)) {
            removeOriginals(stored);
        }
        m_places = ShowStored(m_transfer, m_files, stored, *before, m_selectionStays);
        return stored.done();
    }

    // Once both archives have been listed again.
    void takeCopiesAlong(TabData& from) const {
        if (!m_places.empty()) FollowMovedEntries(from, m_entries, m_target, m_names, m_places);
        if (m_target.isSite()) FollowLastUploads(m_target, m_running);
    }

    // Another window may show the source, too, and have opened them there.
    void fetchCopies() const {
        if (m_places.empty() || isSite()) return;
        for (const Instance& other : OtherInstances()) {
            TabData from;
            static_cast<ArcFile&>(from) = m_source;
            if (!FetchMovedCopies(other, m_names, from)) continue;
            const bool isLeft = IsThere(from.path);  // it goes with its last entry
            if (!isLeft || GetArc().ReadArchiveList(from, m_running, from.entries) == ArcDone)
                FollowMovedEntries(from, m_entries, m_target, m_names, m_places);
            ReturnCopies(other, from);
        }
    }

private:
    bool isSite() const { return m_source.type == ArchiveTypeCode::Ftp; }

    // No file can have the name "..", which some programs give to a folder: what lies in it goes by itself.
    void takeNamelessFoldersApart() {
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

    // What was encrypted stays so: an archive that has no password gets it with the source's. False: it cannot, and the
    // user does not want to do without.
    bool settleEncryption() {
        if (m_target.isSite()) return true;
        m_keeper = keeperOf(m_document, m_source, m_entries, m_names, m_target);
        if (!m_keeper) return true;
        const auto [ofSource, ofTarget] =
            RunOnWorker([&] { return std::pair(GetArc().IsEncrypted(*m_keeper), GetArc().IsEncrypted(m_target)); });
        constexpr int namesToo = 2;
        const bool hidNames = ofSource == namesToo, showsNames = !m_target.isEmpty && ofTarget != namesToo;
        if (ofTarget > 0 && !(hidNames && showsNames)) return true;
        const ArchiveTypeCode type = TypeForPasswords(m_target);
        if (!AcceptsLostSecrecy(type, hidNames, QApplication::activeWindow(), showsNames)) return false;
        if (ofTarget > 0) return true;
        m_staysEncrypted = canEncrypt(type) && !m_running.choices.encrypt.value_or(false);  // else with a new password
        // Entries that were there before stay in sight.
        if (hidNames || !m_target.isEmpty) m_running.choices.encryptNames = m_target.isEmpty;
        return true;
    }

    // Entries of one name come out one after another, under free names: they would take each other's place.
    bool extract() {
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
    bool mayGoWithoutRest() {
        const ArcResult& result = m_running.result;
        if (!isSite() || result.code != ArcSomeFailed || WasCutShort(result) || result.diskFull) return false;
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

    bool extract(const std::vector<size_t>& part, const fs::path& folder) {
        ArcChoices choices;
        choices.overwrite = Overwrite::All;
        choices.faithful = true;
        ArcCommand command = GetArc().MakeCommand(OperationKind::Extract, m_source, choices);
        command.baseFolder = m_baseFolder;
        command.outputFolder = folder;
        if (isSite() && m_transfer.move) command.switches.emplace_back(FtpMoveSwitch);
        if (isSite() && m_target.isSite()) command.switches.emplace_back(FtpModesSwitch);
        RunOnWorker([&] {
            command.names.reserve(part.size());
            const DiskRules rules = DiskRulesOf(folder);
            for (const size_t at : part) {
                command.names.push_back(m_names[at]);
                m_files[at] = folder / SanitizeExtractPath(LastPart(m_names[at].path), rules).value_or("");
            }
        });
        const ArcResult result = GetArc().Command(command, m_running);
        m_hasSeveralPasswords |= result.severalPasswords;
        return result.code == ArcDone;
    }

    bool extractApart(const std::vector<size_t>& part) {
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

    bool isBesideOriginals() const {
        return IsSameFile(m_source.path, m_target.path) && m_baseFolder == m_transfer.target.folder;
    }

    // A copied folder gets a name of its own there, "docs (1)", as the engine gives one to a file.
    bool renameFolders() {
        for (size_t at = 0; at < m_files.size(); ++at) {
            if (m_names[at].kind != ArcName::Tree) continue;
            const std::string name = LastPart(m_files[at]);
            const auto isTaken = [&](const std::string& other) {
                return IsThere(m_stage.path / other) ||
                       m_target.entries->find(PathIn(m_transfer.target.folder, other)) != ArcEntryMap::None;
            };
            std::string other = name;
            for (int number = 1; isTaken(other); ++number) other = name + " (" + std::to_string(number) + ")";
            std::error_code trouble;
            fs::rename(m_files[at], m_stage.path / other, trouble);
            if (trouble) {
                ShowSystemErrorBox(trouble, ToQString(name));
                return false;
            }
            m_files[at] = m_stage.path / other;
        }
        return true;
    }

    StoredFiles store() {
        m_running.password.reset();  // the source's
        if (m_staysEncrypted) {
            m_running.password = ArcPasswords().FindArcPassword(m_keeper->path);
            if (m_hasSeveralPasswords) TellOfCommonPassword(m_running, QApplication::activeWindow());
            m_running.choices.encrypt = true;
        }
        m_running.choices.filter = {0, 0};  // the user chose these entries
        m_running.choices.faithful = true;
        if (isSite()) m_running.choices.attributes = true;
        if (isBesideOriginals()) m_running.choices.overwrite = Overwrite::Rename;  // a copy beside the first one
        return StoreFiles(m_target, m_files, m_transfer.target.folder, m_running);
    }

    // `whole` names a folder in place of all that lies below it.
    static bool isAmong(const std::unordered_set<std::string>& whole, const std::string& top, fs::path file) {
        while (!whole.contains(file) && file != top && file.has_relative_path()) file = file.parent_path();
        return whole.contains(file);
    }

    // The entries that were copied whole, also those of a folder of which something stays. The user knows what does. A
    // folder's entries are known by their paths: two of one name have stopped the extraction.
    std::vector<ArcName> arrivedEntries(const std::unordered_set<std::string>& whole) const {
        std::vector<ArcName> arrived;
        const DiskRules rules = DiskRulesOf(m_stage.path);
        for (size_t at = 0; at < m_files.size(); ++at) {
            const std::string &top = m_files[at], &topEntry = m_names[at].path;
            if (isSite()) {  // only the server knows what lies in a folder
                if (whole.contains(top)) arrived.push_back(m_names[at]);
                continue;
            }
            for (ArcName& entry : EachEntryOf(m_entries, {m_names[at]})) {
                const std::string below = entry.path.substr(std::min(topEntry.size(), entry.path.size()));
                const std::string file =
                    below.empty() ? top : PathIn(top, SanitizeExtractPath(below, rules).value_or(""));
                if (isAmong(whole, top, file)) arrived.push_back(std::move(entry));
            }
        }
        return arrived;
    }

    // Whether one of the copies was written on the site a short time ago. Clocks differ, and some servers tell no
    // seconds.
    bool holdsRecentFile() const {
        constexpr int64_t shortTime = 120;  // seconds
        const FileTime since = FromUnixTime(std::time(nullptr) - shortTime);
        std::error_code reason;
        for (fs::recursive_directory_iterator at(m_stage.path, reason), end; !reason && at != end;
             at.increment(reason)) {
            std::error_code ignored;
            if (at->is_regular_file(ignored) && fileStamp(at->path()).writeTime > since) return true;
        }
        return false;
    }

    // A file that is new or has grown since it was listed may still be arriving on the site, and what came of it is not
    // all. When its next part comes within this time, it stays there.
    void waitForArrivals() {
        constexpr std::chrono::seconds betweenParts(6);  // on a slow line
        constexpr std::chrono::milliseconds betweenLooks(100);
        const auto hasGrown = [this](size_t at) {
            const uint32_t listed = m_entries.find(m_names[at].path);
            std::error_code unknown;
            const auto size = static_cast<int64_t>(fs::file_size(m_files[at], unknown));
            if (unknown || listed == ArcEntryMap::None) return false;
            return m_entries[listed].size >= 0 && size > m_entries[listed].size;
        };
        RunOnWorker([&] {
            size_t at = 0;
            while (at < m_files.size() && !hasGrown(at)) ++at;
            if (at == m_files.size() && !holdsRecentFile()) return;
            const auto end = std::chrono::steady_clock::now() + betweenParts;
            while (std::chrono::steady_clock::now() < end && !m_running.cancel)
                std::this_thread::sleep_for(betweenLooks);
        });
    }

    // Exactly those that were copied; what others have put there since then stays.
    void removeOriginals(const StoredFiles& stored) {
        // The new archive may have been saved in the place of the one that the entries are from. That is gone.
        if (IsSameFile(m_source.path, m_target.path)) return;
        // Two tabs may show one folder of a server. Whoever keeps the file that is in the way keeps this one then.
        if (isSite() && m_target.isSite() && stored.result.skipped > 0) {
            AppMessageBox("移動先に同じ名前のファイルがあるため、元のファイルは削除していません。", Box::Information);
            return;
        }
        const auto found = FindStoredSources(m_target, m_files, stored, m_transfer.target.folder, m_running);
        const std::unordered_set<std::string> whole(found.begin(), found.end());
        ArcCommand command = GetArc().MakeCommand(OperationKind::Delete, m_source);
        command.names = RunOnWorker([&] { return arrivedEntries(whole); });
        if (command.names.empty()) return;
        if (isSite()) {
            waitForArrivals();
            command.baseFolder = m_baseFolder;
            command.outputFolder = m_stage.path;
            command.switches.emplace_back(FtpMoveSwitch);
        }
        m_running.password.reset();
        GetArc().Command(command, m_running);
        if (TabData* tab = m_document.findTab(m_source.path)) m_document.RefreshAfterChange(*tab, m_running);
    }

    CKAVORODoc& m_document;
    const Transfer& m_transfer;
    const ArcFile m_source;
    const ArcEntryMap& m_entries;
    TabData& m_target;
    const SelectionStays m_selectionStays{m_target};
    RunningOperation& m_running;
    const std::string m_baseFolder = FolderOf(m_transfer.entries.front().path);
    std::vector<ArcName> m_names;
    std::optional<ArcFile> m_keeper;
    bool m_staysEncrypted = false, m_hasSeveralPasswords = false;
    const StageFolder m_stage{"stage"};
    std::vector<std::string> m_files, m_places;  // for each name: on the way, and in the target
};

// The source as it is now, which may have changed since the entries were chosen. Null: the user has been told.
std::shared_ptr<const ArcEntryMap> listSource(CKAVORODoc& document, ArcFile& source, RunningOperation& running) {
    TabData* const open = document.findTab(source.path);
    if (open && (open->isSite() || open->stamp == fileStamp(open->path))) {
        source = *open;
        return open->entries;
    }
    if (IsFtpUrl(source.path)) {  // one that has no tab any more is asked only for what is wanted
        source.type = ArchiveTypeCode::Ftp;
        return std::make_shared<ArcEntryMap>();
    }
    std::shared_ptr<ArcEntryMap> entries;
    GetArc().ReadArchiveList(source, running, entries);
    return entries;
}

}  // namespace

ArchiveTypeCode TypeForPasswords(const ArcFile& target) {
    return target.container == ArcFile::Office ? ArchiveTypeCode::Unknown : target.type;
}

bool CarryEntries(CKAVORODoc& document, QWidget* owner, const Transfer& transfer, bool asks) {
    RunningOperation running(document, OperationKind::Add);
    if (!running) return false;
    TabData& tab = *transfer.target.tab;
    running.tab = &tab;
    ArcFile source{.path = transfer.archive};
    const std::shared_ptr<const ArcEntryMap> entries = listSource(document, source, running);
    if (!entries) return false;
    if (!mayArrive(transfer, owner)) return false;
    if (transfer.move && !GetArc().MayChange(source, running)) return false;
    if (!tab.isFree() && !GetArc().MayChange(tab, running)) return false;
    QString question =
        NamedQuestion(GetText(transfer.move ? Str::FilesWillBeMovedToDropTarget : Str::FilesWillBeCopiedToDropTarget),
                      transfer.entries, document, tab, transfer.target.folder);
    // The archive will want a password that nobody has given it.
    if (asks && !tab.isFree() && canEncrypt(TypeForPasswords(tab)) &&
        keeperOf(document, source, *entries, transfer.entries, tab) &&
        RunOnWorker([&] { return GetArc().IsEncrypted(tab); }) == 0)
        question += samePasswordNote;
    if (asks && AppMessageBox(question, Box::OkCancel | Box::Question, owner) != Button::Ok) return false;
    const ArcName& first = transfer.entries.front();
    const bool isOneFile = transfer.entries.size() == 1 && first.kind != ArcName::Tree;
    const std::string oneFile = isOneFile ? LastPart(first.path) : std::string();
    if (tab.isFree() && ChooseNewArchive(document, owner, tab, oneFile, false, running) != FormatAnswer::Chosen)
        return false;
    TabData* const open = document.findTab(transfer.archive);  // which is free when its last entry goes
    const std::weak_ptr<TabData> from = open ? open->weak_from_this() : std::weak_ptr<TabData>();
    Carrying carrying(document, transfer, source, *entries, running);
    const bool done = carrying.run();
    running.changesArchive = true;
    running.finish();
    TabData* const left = document.findTab(from);
    if (done && transfer.move && left) carrying.takeCopiesAlong(*left);
    if (done && transfer.move) carrying.fetchCopies();
    return done;
}
