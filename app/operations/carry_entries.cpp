#include "app/operations/carry_entries.h"

#include <QApplication>
#include <optional>
#include <tuple>
#include <unordered_set>
#include <utility>

#include "app/document/document.h"
#include "app/document/running.h"
#include "app/operations/arriving_files.h"
#include "app/operations/batch.h"
#include "app/operations/carried_files.h"
#include "app/operations/convert_archive.h"
#include "app/operations/mac_companions.h"
#include "app/operations/move_entries.h"
#include "app/operations/moved_copies.h"
#include "app/operations/named_question.h"
#include "app/operations/new_archive.h"
#include "app/operations/save_as.h"
#include "app/operations/secret_entries.h"
#include "app/operations/selection_stays.h"
#include "app/operations/show_stored.h"
#include "app/operations/site_copies.h"
#include "app/operations/store_files.h"
#include "app/operations/store_secret_files.h"
#include "app/operations/transfer.h"
#include "app/security/arc_passwords.h"
#include "app/sites/open_sites.h"
#include "app/views/thumbnail_batch.h"
#include "common/archives/ftp.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace {

constexpr auto samePasswordNote = "\n\n※ 元の書庫でパスワードが必要なファイルは、同じパスワードで暗号化されます。";
constexpr auto samePasswordAnyway =
    "\n\n※ 元の書庫でパスワードが必要なファイルは、暗号化を選ばなくても、同じパスワードで暗号化されます。";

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
        if (m_carried.reason()) {
            ShowSystemErrorBox(m_carried.reason(), Tr(Str::CannotCreateFolder));
            return false;
        }
        if (!m_carried.find() || !settleEncryption()) return false;
        // Of an archive everything or nothing: one damaged entry stops it before the target has changed.
        const bool isWhole = m_carried.extract();
        if (!isWhole && !m_carried.mayGoWithoutRest()) {
            if (!WasCancelled(m_running))
                AppMessageBox("解凍できない項目があるため、何も追加していません。", Box::Warning);
            return false;
        }
        m_carried.fetchExactTimes();
        // The server of a site whose tab had closed is known only now.
        if (!mayArrive(m_transfer, QApplication::activeWindow())) return false;
        if (isBesideOriginals() && !m_carried.renameFolders()) return false;
        const std::shared_ptr<const ArcEntryMap> before = m_target.entries;
        StoredFiles stored = store();
        if (stored.done() && !isWhole) stored.result.code = ArcSomeFailed;
        if (stored.done() && m_transfer.move && !m_running.cancel &&
            SaveBeforeSourcesGo(m_document, QApplication::activeWindow(), m_target, m_running)) {
            removeOriginals(stored);
        }
        m_places = ShowStored(m_transfer, m_carried.files(), stored, *before, m_selectionStays);
        return stored.done();
    }

    void leaveReadable() { m_staysReadable = true; }

    // Once both archives have been listed again.
    void takeCopiesAlong(TabData& from) const {
        if (!m_places.empty()) FollowMovedEntries(from, m_entries, m_target, m_carried.names(), m_places);
        if (m_target.isSite()) FollowLastUploads(m_target, m_running);
    }

    void fetchCopies() const {
        if (m_places.empty()) return;
        FollowInOtherWindows(m_document, m_source, m_entries, m_target, m_carried.names(), m_places, m_running);
    }

private:
    bool isSite() const { return m_source.type == ArchiveTypeCode::Ftp; }

    // What was encrypted stays so: an archive that has no password gets it with the source's. False: it cannot, and the
    // user does not want to do without.
    bool settleEncryption() {
        if (m_target.isSite()) return true;
        m_keeper = KeeperOf(m_document, m_source, m_entries, m_carried.names(), m_target);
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

    bool isBesideOriginals() const {
        return IsSameFile(m_source.path, m_target.path) && m_carried.baseFolder() == m_transfer.target.folder;
    }

    StoredFiles store() {
        m_running.password.reset();  // the source's
        if (m_staysReadable) m_running.password = "";
        if (m_staysEncrypted) {
            m_running.password = ArcPasswords().FindArcPassword(m_keeper->path);
            if (m_carried.hadSeveralPasswords()) TellOfCommonPassword(m_running, QApplication::activeWindow());
            m_running.choices.encrypt = true;
        }
        m_running.choices.filter = {0, 0};  // the user chose these entries
        m_running.choices.faithful = true;
        if (isSite()) m_running.choices.attributes = true;
        if (isBesideOriginals()) m_running.choices.overwrite = Overwrite::Rename;  // a copy beside the first one
        return StoreSecretFiles(m_target, m_carried.files(), readableFiles(), m_transfer.target.folder, m_running,
                                m_carried.entryNames());
    }

    // What the target gets readable beside secret entries. Of an archive in an encrypted one nothing is.
    std::unordered_set<std::string> readableFiles() const {
        if (!m_staysEncrypted || IsInSecret(m_document, m_source)) return {};
        return RunOnWorker([&] { return ReadableFiles(m_entries, m_carried.names(), m_carried.files()); });
    }

    // A file that is new or has grown since it was listed may still be arriving on the site, and what came of it is not
    // all. When its next part comes meanwhile, it stays there.
    void waitForArrivals() {
        RunOnWorker([&] {
            if (m_carried.mayBeArriving()) AwaitNextPart([&] { return m_running.cancel.load(); });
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
        const auto found = FindStoredSources(m_target, m_carried.files(), stored, m_transfer.target.folder, m_running);
        const std::unordered_set<std::string> whole(found.begin(), found.end());
        ArcCommand command = GetArc().MakeCommand(OperationKind::Delete, m_source);
        CarriedFiles::Arrived arrived = RunOnWorker([&] { return m_carried.arrivedEntries(whole); });
        if (arrived.entries.empty()) return;
        if (!CarryMacCompanions(m_source, arrived, m_target, m_transfer.target.folder, stored, m_running)) {
            if (!m_running.cancel) TellThatOriginalsStay();
            return;
        }
        command.names = std::move(arrived.entries);
        if (isSite()) {
            waitForArrivals();
            command.baseFolder = m_carried.baseFolder();
            command.outputFolder = m_carried.folder();
            command.switches.emplace_back(FtpMoveSwitch);
        }
        m_running.password.reset();
        GetArc().Command(command, m_running);
        // Whoever moves pictures into an encrypted archive wants nobody to see them.
        if (!m_target.isSite() && RunOnWorker([&] { return GetArc().IsEncrypted(m_target); }) > 0)
            RunOnWorker([] { ForgetThumbnails(); });
        if (TabData* tab = m_document.findTab(m_source.path)) m_document.RefreshAfterChange(*tab, m_running);
    }

    CKAVORODoc& m_document;
    const Transfer& m_transfer;
    const ArcFile m_source;
    const ArcEntryMap& m_entries;
    TabData& m_target;
    const SelectionStays m_selectionStays{m_target};
    RunningOperation& m_running;
    CarriedFiles m_carried{m_transfer, m_source, m_entries, m_running};
    std::optional<ArcFile> m_keeper;
    bool m_staysEncrypted = false, m_staysReadable = false;
    std::vector<std::string> m_places;  // in the target, for each name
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

enum class Consent { None, Given, StayReadable };

// Readable entries could get the password of an archive that is encrypted in part, or stay as they are. That password
// may be somebody else's who packed the others, so the user is asked even about pasted ones, once for each tab. Copies
// beside their originals are as these.
Consent askBefore(const CKAVORODoc& document, QWidget* owner, const Transfer& transfer, const ArcFile& source,
                  const ArcEntryMap& entries, bool asks) {
    TabData& tab = *transfer.target.tab;
    const bool isInPart = !tab.isFree() && IsEncryptedInPart(tab);
    const bool areSecret =
        (asks || isInPart) && !tab.isFree() && KeeperOf(document, source, entries, transfer.entries, tab).has_value();
    const bool areReadable = isInPart && !areSecret;
    const bool mayBeEither = areReadable && !IsSameFile(source.path, tab.path);
    bool stayReadable = mayBeEither ? tab.newStayReadable.value_or(false) : areReadable;
    if (!asks && (!mayBeEither || tab.newStayReadable || GetProfileInt({"Option", "CompressMsg"})))
        return stayReadable ? Consent::StayReadable : Consent::Given;
    const Str text = !asks           ? Str::AddClipboardFilesQuestion
                     : transfer.move ? Str::FilesWillBeMovedToDropTarget
                                     : Str::FilesWillBeCopiedToDropTarget;
    QString question = NamedQuestion(GetText(text), transfer.entries, document, tab, transfer.target.folder);
    // The archive will want a password that nobody has given it.
    if (areSecret && canEncrypt(TypeForPasswords(tab)) && RunOnWorker([&] { return GetArc().IsEncrypted(tab); }) == 0)
        question += samePasswordNote;
    if (mayBeEither) question += Tr(Str::NoteAddedFilesEncrypted);
    const int answer = AppMessageBox(question, (mayBeEither ? Box::YesNoCancel : Box::OkCancel) | Box::Question, owner);
    if (answer != Button::Ok && answer != Button::Yes && answer != Button::No) return Consent::None;
    if (mayBeEither) tab.newStayReadable = stayReadable = answer == Button::No;
    return stayReadable ? Consent::StayReadable : Consent::Given;
}

}  // namespace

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
    const Consent consent = askBefore(document, owner, transfer, source, *entries, asks);
    if (consent == Consent::None) return false;
    const ArcName& first = transfer.entries.front();
    const bool isOneFile = transfer.entries.size() == 1 && first.kind != ArcName::Tree;
    const std::string oneFile = isOneFile ? LastPart(first.path) : std::string();
    if (tab.isFree()) {
        // The box for encryption may be empty, and others would be given what they cannot open.
        const bool areSecret = KeeperOf(document, source, *entries, transfer.entries, tab).has_value();
        const QString note = areSecret ? samePasswordAnyway : QString();
        if (ChooseNewArchive(document, owner, tab, oneFile, false, running, note) != FormatAnswer::Chosen) return false;
    }
    TabData* const open = document.findTab(transfer.archive);  // which is free when its last entry goes
    const std::weak_ptr<TabData> from = open ? open->weak_from_this() : std::weak_ptr<TabData>();
    Carrying carrying(document, transfer, source, *entries, running);
    if (consent == Consent::StayReadable) carrying.leaveReadable();
    const bool done = carrying.run();
    if (!done) tab.newStayReadable.reset();  // who turned out not to know the password may want another answer
    running.changesArchive = true;
    running.finish();
    TabData* const left = document.findTab(from);
    if (done && transfer.move && left) carrying.takeCopiesAlong(*left);
    if (done && transfer.move) carrying.fetchCopies();
    return done;
}
