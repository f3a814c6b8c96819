#include "app/document/document.h"

#include <QAbstractEventDispatcher>
#include <QApplication>
#include <QScopedValueRollback>
#include <algorithm>
#include <filesystem>
#include <iterator>
#include <optional>
#include <set>
#include <span>
#include <unordered_map>

#include "app/archiver/arc.h"
#include "app/archiver/messages.h"
#include "app/archiver/site_commands.h"
#include "app/core/look_up.h"
#include "app/core/volumes.h"
#include "app/document/running.h"
#include "app/document/tab_work.h"
#include "app/document/work_archives.h"
#include "common/archives/meant_entry.h"
#include "common/files/folders.h"
#include "common/files/fresh_stamp.h"
#include "common/files/laid_folder.h"
#include "common/files/safe_file.h"
#include "common/files/work_folders.h"
#include "common/instances/instances.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "engine/dialogs/questions.h"

namespace {

int depthOf(const CKAVORODoc& document, const TabData& tab) {
    const TabData* parent = ParentTab(document, tab);
    return parent ? 1 + depthOf(document, *parent) : 0;
}

// Empty for one that was not opened from inside another, or when that is not saved yet: the next one gets its title.
std::string placeInside(const CKAVORODoc& document, const TabData& tab) {
    const TabData* const parent = ParentTab(document, tab);
    for (const TabData* outer = parent; outer; outer = ParentTab(document, *outer)) {
        if (outer->isNew) return {};
    }
    return parent ? ShownPath(document, tab) : std::string();
}

// An archive that was opened from inside another closes before it, so that its changes still reach the parent.
void putInnerFirst(std::vector<std::shared_ptr<TabData>>& closing, const CKAVORODoc& document) {
    std::ranges::stable_sort(closing, std::greater(), [&](const auto& tab) { return depthOf(document, *tab); });
}

// What was edited deeper inside reaches an archive only through those between.
std::vector<std::shared_ptr<TabData>> withInnerFirst(const CKAVORODoc& document, TabData& tab) {
    std::vector<std::shared_ptr<TabData>> tabs;
    for (const auto& inner : InnerTabs(document, tab))
        std::ranges::move(withInnerFirst(document, *inner), std::back_inserter(tabs));
    tabs.push_back(tab.shared_from_this());
    return tabs;
}

// Whether closing the archive now would lose something.
bool holdsUnsavedWork(TabData& tab) {
    return (tab.isNew && IsThere(tab.path)) || !EditedItems(tab.openedItems).empty() || !WorkOf(tab).empty();
}

// Whether a site has got the command, so that it may have changed although nothing came back but a failure. One that
// could not be reached would keep the user waiting again.
bool wasReached(const ArcResult& result) {
    return result.code != ArcFailed || (!result.failures.empty() && !result.failures.front().path.empty());
}

// Whether the archive, which has a place of its own, holds the one that was opened from inside it as that is now.
bool hasAsItIs(const TabData& outer, const TabData& inner) {
    const auto item = std::ranges::find(outer.openedItems, inner.path, &OpenedItem::file);
    if (item == outer.openedItems.end() || item->isRefused || item->isEdited()) return false;
    const ArcName name = NameOfEntry(item->entry, item->packed, item->archive);
    return !outer.isSite() && !HasNoOwnPlace(outer.path) && outer.entries->findNamed(name) != ArcEntryMap::None;
}

// Another program may still have an entry and save it later, when nobody could offer it to the archive any more.
bool mayBeSavedLater(const TabData& tab) {
    return std::ranges::any_of(tab.openedItems, [](const OpenedItem& item) {
        return item.way == OpenedItem::Opened && IsThere(item.file) && LaidFolder::around(item.file).isLent();
    });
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

// While an archive from inside another one is open, a No to putting it back is not the last word: work goes on in it.
void offerAgain(const CKAVORODoc& document, const TabData& closing) {
    const TabData* const parent = ParentTab(document, closing);
    for (const auto& tab : document.tabs()) {
        if (tab.get() != parent) continue;
        for (OpenedItem& item : tab->openedItems) {
            if (item.file != closing.path || !item.isRefused) continue;
            item.stamp = {};
            item.offered = NoTime;
        }
    }
}

bool moveOut(const std::string& from, const std::string& to, std::error_code& reason) {
    return MoveFile(from, to, reason);
}

// What another program has got, as for a letter that is still to be sent, stays for it unless the disk is full.
bool copyOut(const std::string& from, const std::string& to, std::error_code& reason) {
    return CopyFile(from, to, reason) || MoveFile(from, to, reason);
}

// Read with another code page, the same archive has other names. Where an editor still has an entry, its next save goes
// to that.
void followNames(std::vector<OpenedItem>& items, const ArcEntryMap& entries) {
    std::unordered_map<uint32_t, uint32_t> places;
    for (OpenedItem& item : items) {
        const ArcName name = NameOfEntry(item.entry, item.packed, item.archive);
        if (name.kind != ArcName::Entry || item.archive != entries.stamp ||
            entries.findNamed(name) != ArcEntryMap::None)
            continue;
        if (places.empty()) {
            for (uint32_t entry = 0; entry < entries.size(); ++entry) {
                if (!entries.isFolder(entry)) places.emplace(entries[entry].archiveIndex, entry);
            }
        }
        const auto found = places.find(name.index);
        if (found == places.end() || !HoldsWhatWasNamed(name, entries[found->second])) continue;
        item.entry = entries.path(found->second);
        NameEntryOf(item.file, LastPart(item.entry));
    }
}

bool isUserAsked() {
    return QApplication::activeModalWidget() || QApplication::activePopupWidget();
}

size_t mostTabs() {
    return static_cast<size_t>(std::max<int64_t>(GetProfileInt({"Option", "MaxTab"}), 2));
}

}  // namespace

CKAVORODoc::CKAVORODoc(ReleaseQuestion mayRelease) : m_mayRelease(mayRelease) {
    m_tabs.push_back(std::make_shared<TabData>());
    m_current = m_tabs.front().get();
    m_current->title = freeTitle();
}

CKAVORODoc::~CKAVORODoc() {
    for (const auto& tab : m_tabs) {
        if (tab->isSite() && !m_operation) ForgetSite(tab->path);
    }
    if (!m_operation) return;
    m_operation->cancel = true;  // its handler is still under way, without anything to work for
    m_operation->tab = nullptr;
    m_operation->changed = nullptr;
}

TabData* CKAVORODoc::findTab(const std::string& path) const {
    const auto found = std::find_if(m_tabs.begin(), m_tabs.end(), [&](const auto& tab) { return tab->path == path; });
    return found == m_tabs.end() || path.empty() ? nullptr : found->get();
}

TabData* CKAVORODoc::findTab(const std::weak_ptr<TabData>& meant) const {
    const auto found = std::ranges::find(m_tabs, meant.lock());
    return found == m_tabs.end() ? nullptr : found->get();
}

size_t CKAVORODoc::placeOf(const TabData& tab) const {
    const auto found = std::find_if(m_tabs.begin(), m_tabs.end(), [&](const auto& one) { return one.get() == &tab; });
    return static_cast<size_t>(found - m_tabs.begin());
}

TabData* CKAVORODoc::spareTab(const TabData* kept, size_t newest) const {
    const auto hasInner = [this](const TabData& tab) { return !InnerTabs(*this, tab).empty(); };
    TabData* spare = nullptr;
    for (const auto& tab : std::span(m_tabs).first(m_tabs.size() - std::min(newest, m_tabs.size()))) {
        const bool isWorkedFor = tab.get() == m_listed || (m_operation && m_operation->tab == tab.get());
        if (tab.get() == m_current || tab.get() == kept || isWorkedFor) continue;
        if (tab->isFree()) return tab.get();
        if (!spare && !holdsUnsavedWork(*tab) && !mayBeSavedLater(*tab) && !hasInner(*tab)) spare = tab.get();
    }
    return spare;
}

bool CKAVORODoc::mayAddTab(size_t newest, size_t arriving) const {
    return m_tabs.size() + arriving < mostTabs() || spareTab(nullptr, newest);
}

void CKAVORODoc::closeSurplusTab(const TabData* kept) {
    TabData* const spare = m_tabs.size() > mostTabs() ? spareTab(kept) : nullptr;
    if (spare) closeTab(*spare);
}

// "無題", "無題 (1)" ...
std::string CKAVORODoc::freeTitle() const {
    const std::string untitled = GetText(Str::Untitled);
    std::string title = untitled;
    const auto isTaken = [&] {
        return std::any_of(m_tabs.begin(), m_tabs.end(), [&](const auto& tab) { return tab->title == title; });
    };
    for (int number = 1; isTaken(); ++number) title = untitled + " (" + std::to_string(number) + ")";
    return title;
}

TabData& CKAVORODoc::addTab() {
    auto tab = std::make_shared<TabData>();
    tab->title = freeTitle();
    TabData& added = *m_tabs.emplace_back(std::move(tab));
    emit tabsChanged();
    return added;
}

std::vector<std::shared_ptr<TabData>> CKAVORODoc::lostTabs() const {
    std::vector<std::string> files;
    for (const auto& tab : m_tabs) {
        if (tab.get() != m_current && !tab->path.empty() && !tab->isSite()) files.push_back(tab->path);
    }
    // One that lies on a dead disk keeps the others waiting: they are told when they are shown.
    const auto gone = LookUpAtOnce([files] {
        std::set<std::string> gone;
        std::ranges::copy_if(files, std::inserter(gone, gone.end()), [](const auto& file) { return !IsThere(file); });
        return gone;
    });
    std::vector<std::shared_ptr<TabData>> lost = {m_current->shared_from_this()};
    for (const auto& tab : m_tabs) {
        if (gone && gone->contains(tab->path) && !holdsUnsavedWork(*tab)) lost.push_back(tab);
    }
    return lost;
}

void CKAVORODoc::selectTab(TabData& tab) {
    if (m_current == &tab) return;
    m_current = &tab;
    emit currentChanged();
}

void CKAVORODoc::moveTab(size_t from, size_t to) {
    if (from == to || from >= m_tabs.size() || to >= m_tabs.size()) return;
    std::shared_ptr<TabData> tab = std::move(m_tabs[from]);
    m_tabs.erase(m_tabs.begin() + static_cast<std::ptrdiff_t>(from));
    m_tabs.insert(m_tabs.begin() + static_cast<std::ptrdiff_t>(to), std::move(tab));
}

// Putting back and saving take their time, in which nothing else may begin. They are an operation of their own, because
// a running one holds the password of another archive.
bool CKAVORODoc::askAboutUnsaved(TabData& tab) {
    selectTab(tab);  // so that the user sees which one is meant

    ArcOperation* const listing = std::exchange(m_operation, nullptr);  // of what is to take this archive's place
    bool mayGo = false;
    {
        RunningOperation own(*this, OperationKind::WriteBack);
        own.tab = &tab;
        mayGo = m_mayRelease(*this, tab, own);
        // The archives that are open from inside this one go by its list: it has them as they are now.
        if (mayGo && !tab.isSite() && !InnerTabs(*this, tab).empty()) RefreshAfterChange(tab, own);
    }
    if (listing) {
        m_operation = listing;
        emit busyChanged();
    }
    return mayGo;
}

// The one way out for an archive.
bool CKAVORODoc::letGo(TabData& tab) {
    for (const auto& one : withInnerFirst(*this, tab)) {
        if (!findTab(one) || !holdsUnsavedWork(*one)) continue;
        if (m_operation && m_operation->tab != &tab) {
            AppMessageBox(Str::ArchiverBusy, Box::Warning);
            return false;
        }
        if (!askAboutUnsaved(*one)) return false;
    }
    // Those whose entries have come from other archives lie in the work folders of these.
    const auto detach = [this](const auto& inner) {
        return detachInnerArchives(std::filesystem::path(inner->path).parent_path());
    };
    const bool hasFolder = !tab.workFolder.empty();
    if ((hasFolder && !(detachInnerArchives(tab.workFolder) && detachInOtherWindows(tab))) ||
        !std::ranges::all_of(InnerTabs(*this, tab), detach)) {
        AppMessageBox(Str::ArchiverBusy, Box::Warning);
        return false;
    }
    const std::string folder = tab.workFolder;
    for (const auto& other : m_tabs) {  // those that belong to another archive by now
        if (!folder.empty() && IsBelow(other->path, folder)) LendArchive(other->path);
    }
    m_closedCopies.leave(tab, placeInside(*this, tab));
    // What editors have of entries that moved to other archives stays for those.
    const auto isBelow = [&](const OpenedItem& item) { return IsBelow(item.file, folder); };
    const auto needsFolder = [&](const auto& other) { return std::ranges::any_of(other->openedItems, isBelow); };
    if (!folder.empty() && std::ranges::any_of(m_tabs, needsFolder)) AdoptOpenedFolder(folder);
    offerAgain(*this, tab);
    return true;
}

bool CKAVORODoc::detachInnerArchives(const std::string& folder) {
    const auto owner = std::ranges::find(m_tabs, folder, &TabData::workFolder);
    // One whose entry has moved to another archive since it was opened stays with that.
    const auto isInner = [&](const TabData& tab) {
        return IsBelow(tab.path, folder) && (owner == m_tabs.end() || ParentTab(*this, tab) == owner->get());
    };
    const TabData* const worked = m_operation ? m_operation->tab : nullptr;
    if (worked && worked != m_released && isInner(*worked)) return false;
    for (const auto& tab : m_tabs) {
        if (!isInner(*tab)) continue;
        const TabData* const parent = ParentTab(*this, *tab);  // null when another window has it
        const std::string outer = parent ? parent->title : NamedArchiveOf(folder);
        const bool isKept = parent && hasAsItIs(*parent, *tab);
        const bool isSecret = LaidFolder::around(tab->path).isSecret();
        const std::string own = BringToOwnPlace(*tab, LaidFolder::around(tab->path).isLent() ? copyOut : moveOut);
        if (own.empty()) continue;  // the window tells that the file is gone when the tab is shown
        if (IsUnsavedArchive(own)) NameArchiveOf(std::filesystem::path(own).parent_path(), outer);
        GetArc().ForgetArchive(tab->path);
        tab->path = own;
        tab->isNew = IsUnsavedArchive(own);
        tab->isFromSecret |= isSecret;
        // As it was when it was read: its file may be gone or damaged by now, and the tab's stamp tells only that the
        // user knows it.
        tab->outer = isKept ? TabData::Outer{parent->path, parent->entries->stamp, fileStamp(own)} : TabData::Outer();
        emit listingChanged(tab.get());
    }
    return true;
}

// The same in our other windows, where a tab may have been torn off to. When all close together, each asks the others:
// this one goes on answering them.
bool CKAVORODoc::detachInOtherWindows(TabData& tab) {
    const std::vector<Instance> others = OtherInstances();
    if (others.empty()) return true;
    const QCborMap request = {{"request", "detach"}, {"folder", QByteArray::fromStdString(tab.workFolder)}};
    const auto ask = [&] {
        return std::ranges::none_of(others, [&](const Instance& other) {
            const auto answer = AskInstance(other, request);
            return answer && answer->value(QLatin1String("answer")).toString() == "refused";
        });
    };
    std::optional<RunningOperation> own;
    if (!m_operation) own.emplace(*this, OperationKind::Other).tab = &tab;
    if (m_operation->tab != &tab) return ask();  // nothing would keep the user from closing the tab once more meanwhile
    const QScopedValueRollback<const TabData*> released(m_released, &tab);
    return RunOnWorker(ask);
}

bool CKAVORODoc::closeTab(TabData& tab) {
    const bool isOwn = m_operation && m_operation->tab == &tab;
    // One operation may end with the listing of another tab, off which something was moved.
    if (isOwn ? m_operation->kind == OperationKind::List : m_listed == &tab) {
        if (isOwn) m_operation->cancel = true;  // of this one alone: others may be waiting to be opened
        whenIdle([this, leaving = tab.weak_from_this()] {
            if (TabData* open = findTab(leaving)) closeTab(*open);
        });
        return true;
    }
    if (isOwn) {
        AppMessageBox(Str::ArchiverBusy, Box::Warning);
        return false;
    }
    const std::weak_ptr<TabData> shown = m_current->weak_from_this();  // a question brings its own tab to the front
    if (!letGo(tab)) return false;
    // Its changes still have to go back there, and only the tab that is in front asks about them.
    const TabData* parent = ParentTab(*this, tab);
    TabData* asking = parent ? m_tabs[placeOf(*parent)].get() : nullptr;
    if (asking && EditedItems(asking->openedItems).empty()) asking = nullptr;
    const size_t place = placeOf(tab);
    // It is destroyed at the end, when the views have let go of it.
    const std::shared_ptr<TabData> closed = std::move(m_tabs[place]);
    m_tabs.erase(m_tabs.begin() + static_cast<std::ptrdiff_t>(place));
    GetArc().ForgetArchive(closed->path);
    if (m_tabs.empty()) {  // the window stays, with an empty tab
        m_tabs.push_back(std::make_shared<TabData>());
        m_tabs.front()->title = freeTitle();
    }
    const bool wasCurrent = m_current == &tab;
    if (wasCurrent) m_current = findTab(shown);
    if (!m_current) m_current = asking;
    if (!m_current) m_current = m_tabs[place > 0 ? place - 1 : 0].get();
    emit tabsChanged();
    if (wasCurrent) emit currentChanged();
    return true;
}

bool CKAVORODoc::closeOtherTabs(const TabData* kept) {
    std::vector<std::shared_ptr<TabData>> others;
    for (auto tab = m_tabs.rbegin(); tab != m_tabs.rend(); ++tab) {
        if (tab->get() != kept) others.push_back(*tab);
    }
    return closeAll(std::move(others));
}

// Closing one may take long, and any other may have gone by then.
bool CKAVORODoc::closeAll(std::vector<std::shared_ptr<TabData>> closing) {
    putInnerFirst(closing, *this);
    return std::ranges::all_of(closing, [this](const auto& tab) { return !findTab(tab) || closeTab(*tab); });
}

void CKAVORODoc::cancelOperation() {
    if (!m_operation) return;
    m_operation->cancel = true;
    emit stopWanted();
}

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

void CKAVORODoc::whenAtRest(std::function<void()> arrival, std::function<void()> ifClosed) {
    wait({AtWork::User, std::move(arrival), std::move(ifClosed)});
}

void CKAVORODoc::whenIdle(std::function<void()> step) {
    wait({AtWork::Handler, std::move(step), {}});
}

void CKAVORODoc::openWhenIdle(const std::string& path, const std::string& inside) {
    whenIdle([this, path, inside] { emit openWanted(path, inside); });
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

void CKAVORODoc::showMoved(TabData& tab, const std::string& path) {
    GetArc().ForgetArchive(tab.path);
    tab.path = path;
    tab.title = std::filesystem::path(path).filename();
    tab.isNew = false;
    tab.isFromSecret &= IsWorkCopy(path);  // else the user has saved it readable
    tab.stamp = {};
    if (!tab.workFolder.empty()) NameArchiveOf(tab.workFolder, tab.title);  // what is edited there goes into this one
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
        if (!tab.isSite() && entries->stamp == tab.entries->stamp) followNames(tab.openedItems, *entries);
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
    }
    // A site opens in its own folder. The user may have gone to another one during a listing.
    if (IsFtpUrl(file.path) && (file.path != tab.path || tab.currentFolder == shown))
        tab.currentFolder = ShownSiteFolder(file.path);
    // When the shown folder is gone, the nearest one above it is shown.
    while (!tab.currentFolder.empty() && entries->findFolder(tab.currentFolder) == ArcEntryMap::None)
        tab.currentFolder = std::filesystem::path(tab.currentFolder).parent_path();
    static_cast<ArcFile&>(tab) = std::move(file);
    if (replaces) m_closedCopies.takeBack(tab, placeInside(*this, tab));
    tab.entries = std::move(entries);
    markEncrypted(*this, tab);
    tab.totals = tab.entries->totals(ArcEntryMap::None);
    tab.totals.type = tab.type;
    tab.listResult = code;
    emit listingChanged(&tab);
    return true;
}

bool CKAVORODoc::mayClose() {
    if (m_closed) return true;
    if (!isUserAsked()) cancelOperation();
    if (AtWork::isHandler()) return false;
    // The others go without a word. An archive from inside another one goes before it, or it would count as unsaved.
    std::vector<std::shared_ptr<TabData>> asking;
    for (const auto& tab : m_tabs) {
        if (tab->isNew || !tab->openedItems.empty() || ParentTab(*this, *tab)) asking.push_back(tab);
    }
    // Those first that may be kept: then the others stay, too.
    std::stable_partition(asking.begin(), asking.end(), [](const auto& tab) { return holdsUnsavedWork(*tab); });
    const QScopedValueRollback isAsking(m_askingToClose, true);
    return closeAll(std::move(asking));
}

bool CKAVORODoc::holdsWork() const {
    return m_operation || std::ranges::any_of(m_tabs, [](const auto& tab) { return holdsUnsavedWork(*tab); });
}

void CKAVORODoc::noteClosed() {
    m_closed = true;
    for (const Waiting& one : std::exchange(m_waiting, {})) {
        if (one.ifClosed) one.ifClosed();
    }
}

void CKAVORODoc::begin(ArcOperation& operation) {
    m_operation = &operation;
    operation.tab = m_current;
    operation.changed = [this] { emit operationChanged(); };
    emit busyChanged();
}

void CKAVORODoc::end() {
    m_operation = nullptr;
    emit busyChanged();
}

void CKAVORODoc::wait(Waiting one) {
    if (m_closed && one.ifClosed) return one.ifClosed();
    m_waiting.push_back(std::move(one));
    goOn();
}

void CKAVORODoc::goOn() {
    const auto findNext = [this] { return std::ranges::find_if(m_waiting, &Waiting::mayGoOn); };
    for (auto next = findNext(); next != m_waiting.end() && !isClosing(); next = findNext()) {
        const std::function<void()> go = std::move(next->next);
        m_waiting.erase(next);
        go();
    }
    disconnect(m_turns);
    if (m_waiting.empty()) return;
    // Whoever is at work ends with an event, and then the event loop turns. His handler has returned by that time.
    m_turns = connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::awake, this, [this, findNext] {
        if (!isClosing() && findNext() != m_waiting.end())
            QMetaObject::invokeMethod(this, &CKAVORODoc::goOn, Qt::QueuedConnection);
    });
}
