#include "app/document/document.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <optional>

#include "app/archiver/arc.h"
#include "app/archiver/site_commands.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "engine/dialogs/questions.h"

namespace {

int depthOf(const CKAVORODoc& document, const TabData& tab) {
    const TabData* parent = ParentTab(document, tab);
    return parent ? 1 + depthOf(document, *parent) : 0;
}

// An archive that was opened from inside another closes before it, so that its changes still reach the parent.
void putInnerFirst(std::vector<TabData*>& closing, const CKAVORODoc& document) {
    std::ranges::stable_sort(closing, std::greater(), [&](const TabData* tab) { return depthOf(document, *tab); });
}

// The parent's work folder is about to go. The archive stays open; later changes have no parent to go to, so it counts
// as unsaved from now on.
void detachFromParent(TabData& tab) {
    std::error_code trouble;
    const std::filesystem::path own = GetUniqueTempPath("new", std::filesystem::path(tab.path).filename(), trouble);
    if (!trouble) std::filesystem::rename(tab.path, own, trouble);
    if (trouble) return;  // the window tells that the file is gone when the tab is shown
    GetArc().ForgetArchive(tab.path);
    tab.path = own;
    tab.isNew = isWritable(tab);
}

}  // namespace

CKAVORODoc::CKAVORODoc(ReleaseQuestion mayRelease) : m_mayRelease(mayRelease) {
    m_tabs.push_back(std::make_unique<TabData>());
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

size_t CKAVORODoc::placeOf(const TabData& tab) const {
    const auto found = std::find_if(m_tabs.begin(), m_tabs.end(), [&](const auto& one) { return one.get() == &tab; });
    return static_cast<size_t>(found - m_tabs.begin());
}

bool CKAVORODoc::isFull() const {
    return static_cast<int64_t>(m_tabs.size()) >= std::max<int64_t>(GetProfileInt({"Option", "MaxTab"}), 2);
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
    auto tab = std::make_unique<TabData>();
    tab->title = freeTitle();
    TabData& added = *m_tabs.emplace_back(std::move(tab));
    emit tabsChanged();
    return added;
}

void CKAVORODoc::selectTab(TabData& tab) {
    if (m_current == &tab) return;
    m_current = &tab;
    emit currentChanged();
}

void CKAVORODoc::moveTab(size_t from, size_t to) {
    if (from == to || from >= m_tabs.size() || to >= m_tabs.size()) return;
    std::unique_ptr<TabData> tab = std::move(m_tabs[from]);
    m_tabs.erase(m_tabs.begin() + static_cast<std::ptrdiff_t>(from));
    m_tabs.insert(m_tabs.begin() + static_cast<std::ptrdiff_t>(to), std::move(tab));
}

// Putting back and saving take their time, in which nothing else may begin.
bool CKAVORODoc::askAboutUnsaved(TabData& tab) {
    if (!tab.isNew && tab.openedItems.empty()) return true;
    std::optional<RunningOperation> own;
    if (!m_operation) own.emplace(*this, OperationKind::WriteBack).tab = &tab;
    return m_mayRelease(tab, *m_operation);
}

// The one way out for an archive.
bool CKAVORODoc::letGo(TabData& tab) {
    const auto asked = std::chrono::system_clock::now();
    if (!askAboutUnsaved(tab)) return false;
    for (const auto& other : m_tabs) {
        if (ParentTab(*this, *other) == &tab) detachFromParent(*other);
    }
    std::vector<std::string> lent;
    for (const OpenedItem& item : std::exchange(tab.openedItems, {})) {
        if (item.isLent) lent.push_back(item.file);
    }
    if (!tab.workFolder.empty()) CloseOpenedFolder(std::exchange(tab.workFolder, {}), lent, asked);
    return true;
}

bool CKAVORODoc::closeTab(TabData& tab) {
    if (m_operation && m_operation->tab == &tab) {
        AppMessageBox(Str::ArchiverBusy, Box::Warning);
        return false;
    }
    if (!letGo(tab)) return false;
    const size_t place = placeOf(tab);
    // It is destroyed at the end, when the views have let go of it.
    const std::unique_ptr<TabData> closed = std::move(m_tabs[place]);
    m_tabs.erase(m_tabs.begin() + static_cast<std::ptrdiff_t>(place));
    GetArc().ForgetArchive(closed->path);
    if (m_tabs.empty()) {  // the window stays, with an empty tab
        m_tabs.push_back(std::make_unique<TabData>());
        m_tabs.front()->title = freeTitle();
    }
    const bool wasCurrent = m_current == &tab;
    if (wasCurrent) m_current = m_tabs[place > 0 ? place - 1 : 0].get();
    emit tabsChanged();
    if (wasCurrent) emit currentChanged();
    return true;
}

bool CKAVORODoc::closeOtherTabs(const TabData* kept) {
    std::vector<TabData*> others;
    for (auto tab = m_tabs.rbegin(); tab != m_tabs.rend(); ++tab) {
        if (tab->get() != kept) others.push_back(tab->get());
    }
    putInnerFirst(others, *this);
    return std::all_of(others.begin(), others.end(), [this](TabData* tab) { return closeTab(*tab); });
}

void CKAVORODoc::cancelOperation() {
    if (m_operation) m_operation->cancel = true;
}

bool CKAVORODoc::openArchive(const std::string& path, TabData& tab) {
    RunningOperation running(*this, OperationKind::List);
    if (!running) return false;
    running.tab = &tab;
    if (!load(tab, {.path = path}, running)) return false;
    if (!running.comment.empty() && HasDisplay() && !GetProfileInt({"Option", "NotShowCommentDlg"})) {
        ShowComment(nullptr, path, running.comment);
    }
    return true;
}

void CKAVORODoc::openWhenIdle(const std::string& path, const std::string& inside) {
    m_waiting.push_back({path, inside});
    afterOperation();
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
    if (m_operation || tab.isFree() || tab.isSite()) return false;
    const FileStamp now = fileStamp(tab.path);
    if (now == tab.stamp) return false;
    const bool listed = refresh(tab);
    if (!listed) tab.stamp = now;  // told once; looked at again when it changes again
    return listed;
}

void CKAVORODoc::RefreshAfterChange(TabData& tab, ArcOperation& running) {
    if (tab.path.empty()) return;
    if (tab.isSite() || IsThere(tab.path)) {
        // A server that did nothing of what it was asked may not answer at all.
        const ArcResult& last = running.result;
        if (tab.isSite() ? last.code == ArcFailed && last.files + last.folders == 0 : fileStamp(tab.path) == tab.stamp)
            return;
        running.cancel = false;  // Esc stopped the change; the list has to show what came of it
        refresh(tab, running);
        return;
    }
    GetArc().ForgetArchive(tab.path);
    static_cast<ArcFile&>(tab) = {};
    tab.isNew = false;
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
    tab.stamp = {};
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
    std::shared_ptr<ArcEntryMap> entries;
    const std::string shown = tab.currentFolder;
    if (tab.isSite() && file.path == tab.path) SyncFtpRemoteDir(tab.path, shown);
    const int code = GetArc().ReadArchiveList(file, running, entries);
    if (!entries) return false;
    if (file.path == tab.path) {
        entries->takeMarks(*tab.entries);
    } else {
        if (!letGo(tab)) return false;  // only now that there is something to take its place
        GetArc().ForgetArchive(tab.path);
        tab.title = std::filesystem::path(file.path).filename();
        tab.currentFolder.clear();
        tab.isNew = false;
    }
    // A site opens in its own folder. The user may have gone to another one during a listing.
    if (IsFtpUrl(file.path) && (file.path != tab.path || tab.currentFolder == shown))
        tab.currentFolder = ShownSiteFolder(file.path);
    // When the shown folder is gone, the nearest one above it is shown.
    while (!tab.currentFolder.empty() && entries->find(tab.currentFolder) == ArcEntryMap::None)
        tab.currentFolder = std::filesystem::path(tab.currentFolder).parent_path();
    static_cast<ArcFile&>(tab) = std::move(file);
    tab.entries = std::move(entries);
    tab.totals = tab.entries->totals(ArcEntryMap::None);
    tab.totals.type = tab.type;
    tab.listResult = code;
    emit listingChanged(&tab);
    return true;
}

bool CKAVORODoc::mayClose() {
    if (m_operation) {
        m_closing = true;
        cancelOperation();
        return false;
    }
    std::vector<TabData*> asking;  // the others go without a word
    for (const auto& tab : m_tabs) {
        if (tab->isNew || !tab->openedItems.empty()) asking.push_back(tab.get());
    }
    putInnerFirst(asking, *this);
    return std::all_of(asking.begin(), asking.end(), [this](TabData* tab) { return closeTab(*tab); });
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
    // What had to wait comes when the handler of this operation has returned.
    QMetaObject::invokeMethod(this, &CKAVORODoc::afterOperation, Qt::QueuedConnection);
}

void CKAVORODoc::afterOperation() {
    if (m_operation) return;
    if (std::exchange(m_closing, false)) {
        emit closeWanted();
        return;
    }
    if (m_waiting.empty()) return;
    const Waiting next = m_waiting.front();
    m_waiting.erase(m_waiting.begin());
    emit openWanted(next.path, next.inside);
    // It may have had no listing of its own, so nothing else would ask for the next one.
    if (!m_waiting.empty()) QMetaObject::invokeMethod(this, &CKAVORODoc::afterOperation, Qt::QueuedConnection);
}
