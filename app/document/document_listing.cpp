#include "app/document/document.h"

#include <QScopedValueRollback>
#include <filesystem>

#include "app/archiver/arc.h"
#include "app/archiver/messages.h"
#include "app/archiver/site_commands.h"
#include "app/core/volumes.h"
#include "app/document/running.h"
#include "app/document/tab_work.h"
#include "app/document/work_archives.h"
#include "common/archives/backup_copy.h"
#include "common/files/copy_origin.h"
#include "common/files/fresh_stamp.h"
#include "common/files/laid_folder.h"
#include "common/files/work_folders.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "engine/dialogs/questions.h"

namespace {

// Whether a site has got the command, so that it may have changed although nothing came back but a failure. One that
// could not be reached would keep the user waiting again.
bool wasReached(const ArcResult& result) {
    return result.code != ArcFailed || (!result.failures.empty() && !result.failures.front().path.empty());
}

// What was opened before the archive got a password, also from others inside it, would stay readable after the last
// window.
void markEncrypted(const CKAVORODoc& document, const TabData& tab, bool isInSecret = false) {
    std::string marked;  // a large copy has very many items in one folder
    for (const OpenedItem& item : tab.openedItems) {
        if (!marked.empty() && IsBelow(item.file, marked)) continue;
        const uint32_t entry = tab.entries->find(item.entry);
        const bool isFound = entry != ArcEntryMap::None;
        if (!isInSecret && (!isFound || (*tab.entries)[entry].encryption == EncryptState::None)) continue;
        const LaidFolder laid = LaidFolder::around(item.file);
        laid.makeSecret();
        marked = laid.path;
    }
    for (const auto& inner : InnerTabs(document, tab)) {
        if (LaidFolder::around(inner->path).isSecret()) markEncrypted(document, *inner, true);
    }
}

}  // namespace

bool CKAVORODoc::openArchive(const std::string& path, TabData& tab) {
    std::string comment;
    {
        RunningOperation running(*this, OperationKind::List);
        if (!running) return false;
        running.tab = &tab;
        if (!load(tab, {.path = path}, running)) return false;
        comment = running.comment;
    }
    if (!comment.empty() && HasDisplay() && !GetProfileInt({"Option", "NotShowCommentDlg"}))
        ShowComment(nullptr, path, comment);
    return true;
}

bool CKAVORODoc::refresh(TabData& tab) {
    RunningOperation running(*this, OperationKind::List);
    if (!running) return false;
    running.tab = &tab;
    return refresh(tab, running);
}

bool CKAVORODoc::refresh(TabData& tab, ArcOperation& running) {
    ArcFile file = tab;
    file.stamp = {};  // whatever it was, look again
    return load(tab, file, running);
}

bool CKAVORODoc::refreshIfChanged(TabData& tab) {
    return refreshIfChanged(tab, fileStamp(tab.path));
}

bool CKAVORODoc::refreshIfChanged(TabData& tab, const FileStamp& now) {
    if (m_operation || tab.isFree() || tab.isSite() || now == tab.stamp) return false;
    const std::string path = tab.path;
    if (followExchanged() && tab.path != path) return true;
    const bool listed = refresh(tab);
    if (!listed) {  // told once; looked at again when it changes again
        tab.stamp = now;
        tab.listResult = ArcFailed;
    }
    return listed;
}

FileStamp CKAVORODoc::lookAtFile(TabData& tab) {
    if (m_operation || tab.isFree() || tab.isSite()) return tab.stamp;
    RunningOperation looking(*this, OperationKind::List);
    looking.tab = &tab;
    // The system may still know the state of a file whose disk is dead.
    return RunOnWorker([path = tab.path] { return FreshFileStamp(path); });
}

void CKAVORODoc::RefreshAfterChange(TabData& tab, ArcOperation& running) {
    if (tab.path.empty()) return;
    using std::filesystem::file_type;
    std::error_code ignored;
    const file_type kind = std::filesystem::symlink_status(tab.path, ignored).type();
    // A disk that doesn't answer leaves open what became of the file. No entry that is put back takes it away: then a
    // stick was pulled out. Whoever comes back to the tab looks again.
    const bool mayReturn =
        kind == file_type::none || (kind == file_type::not_found && running.kind == OperationKind::WriteBack);
    if (!tab.isSite() && mayReturn) return;
    if (tab.isSite() || kind != file_type::not_found) {
        if (tab.isSite() ? !wasReached(running.result) : fileStamp(tab.path) == tab.stamp) return;
        running.cancel = false;  // Esc stopped the change; the list has to show what came of it
        refresh(tab, running);
        return;
    }
    GetArc().ForgetArchive(tab.path);
    static_cast<ArcFile&>(tab) = {};
    tab.isNew = false;
    tab.isFromSecret = false;
    tab.title = freeTitle();
    tab.entries = std::make_shared<ArcEntryMap>();
    tab.totals = {};
    tab.currentFolder.clear();
    emit listingChanged(&tab);
}

void CKAVORODoc::showMoved(TabData& tab, const std::string& path) const {
    GetArc().ForgetArchive(tab.path);
    tab.path = path;
    tab.title = std::filesystem::path(path).filename();
    tab.isNew = false;
    tab.isFromSecret &= IsWorkCopy(path);  // else the user has saved it readable
    tab.stamp = {};
    if (!tab.workFolder.empty()) NameArchiveOf(tab.workFolder, tab.title, path);  // what is edited there goes into it
    NameMovedCopies(tab.openedItems, tab.workFolder, path);
}

bool CKAVORODoc::startNewArchive(TabData& tab, ArchiveTypeCode type, const std::string& name) {
    std::error_code trouble;
    const std::string path =
        name.empty() ? FillNewArchiveName(type, trouble) : GetUniqueTempPath("new", name, trouble).string();
    if (trouble) {
        ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder));
        return false;
    }
    static_cast<ArcFile&>(tab) = {.path = path, .type = type, .isEmpty = true};
    tab.isNew = true;
    return true;
}

bool CKAVORODoc::load(TabData& tab, ArcFile file, ArcOperation& running) {
    const QScopedValueRollback<const TabData*> reading(m_listed, &tab);
    std::shared_ptr<ArcEntryMap> entries;
    const std::string shown = tab.currentFolder;
    if (tab.isSite() && file.path == tab.path) SyncFtpRemoteDir(tab.path, shown);
    const int code = GetArc().ReadArchiveList(file, running, entries);
    const bool replaces = file.path != tab.path;
    // Once: the user knows when the list is read again.
    if (replaces && entries && running.result.code == ArcSomeFailed) TellDamaged(file.path, running.result.failures);
    if (entries && !replaces) emit listingComes(&tab);
    // The old archive goes only now that there is something to take its place.
    if (!entries || (replaces && !letGo(tab))) {
        if (!findTab(file.path)) GetArc().ForgetArchive(file.path);
        return false;
    }
    if (!replaces) {
        entries->takeMarks(*tab.entries);
        if (!tab.isSite() && entries->stamp == tab.entries->stamp) FollowNames(tab.openedItems, *entries);
        // Each format has sums of its own, and after a conversion others mean the same contents.
        if (file.type != tab.type) {
            for (OpenedItem& item : tab.openedItems) item.packed.crc = 0;
        }
    } else {
        GetArc().ForgetArchive(tab.path);
        tab.title = std::filesystem::path(file.path).filename();
        tab.currentFolder.clear();
        tab.isNew = IsUnsavedArchive(file.path);
        tab.isFromSecret = false;
        tab.keptBackup = std::make_shared<const Descriptor>(KeepShownBackup(file.path));
    }
    // A site opens in its own folder. The user may have gone to another one during a listing.
    if (IsFtpUrl(file.path) && (file.path != tab.path || tab.currentFolder == shown))
        tab.currentFolder = ShownSiteFolder(file.path);
    // When the shown folder is gone, the nearest one above it is shown.
    while (!tab.currentFolder.empty() && entries->findFolder(tab.currentFolder) == ArcEntryMap::None)
        tab.currentFolder = std::filesystem::path(tab.currentFolder).parent_path();
    static_cast<ArcFile&>(tab) = std::move(file);
    if (replaces) {
        m_closedCopies.takeBack(tab, PlaceInside(*this, tab));
        if (!tab.isSite()) FollowNames(tab.openedItems, *entries);
        // The copy keeps the name that its entry had when it was made.
        if (ParentTab(*this, tab)) tab.title = LastPart(ShownPath(*this, tab));
    }
    tab.entries = std::move(entries);
    markEncrypted(*this, tab);
    tab.totals = tab.entries->totals(ArcEntryMap::None);
    tab.totals.type = tab.type;
    tab.listResult = code;
    emit listingChanged(&tab);
    return true;
}
