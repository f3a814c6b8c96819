#include "app/document/document.h"

#include <algorithm>
#include <filesystem>

#include "app/archiver/arc.h"
#include "app/operations/running.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "engine/dialogs/questions.h"

CKAVORODoc::CKAVORODoc(QObject* parent) : QObject(parent) {
    m_tabs.push_back(std::make_unique<TabData>());
    m_current = m_tabs.front().get();
}

CKAVORODoc::~CKAVORODoc() {
    if (!m_operation) return;
    m_operation->cancel = true;                  // its handler is still under way, without anything to work for
    m_operation->tab = nullptr;
    m_operation->changed = nullptr;
}

TabData& CKAVORODoc::addTab() {
    const auto behind = m_tabs.begin() + static_cast<std::ptrdiff_t>(placeOf(*m_current)) + 1;
    TabData& tab = **m_tabs.insert(behind, std::make_unique<TabData>());
    emit tabsChanged();
    return tab;
}

void CKAVORODoc::selectTab(TabData& tab) {
    if (m_current == &tab) return;
    m_current = &tab;
    emit currentChanged();
}

size_t CKAVORODoc::placeOf(const TabData& tab) const {
    const auto found = std::find_if(m_tabs.begin(), m_tabs.end(), [&](const auto& one) { return one.get() == &tab; });
    return static_cast<size_t>(found - m_tabs.begin());
}

bool CKAVORODoc::closeTab(TabData& tab) {
    if (m_operation && m_operation->tab == &tab) {
        AppMessageBox(Str::ArchiverBusy, Box::Warning);
        return false;
    }
    const size_t place = placeOf(tab);
    if (m_tabs.size() == 1) m_tabs.push_back(std::make_unique<TabData>());  // the window stays, with an empty tab
    // It is destroyed at the end, when the views have let go of it.
    const std::unique_ptr<TabData> closed = std::move(m_tabs[place]);
    m_tabs.erase(m_tabs.begin() + static_cast<std::ptrdiff_t>(place));
    GetArc().ForgetArchive(closed->path);
    const bool wasCurrent = m_current == &tab;
    if (wasCurrent) m_current = m_tabs[std::min(place, m_tabs.size() - 1)].get();
    emit tabsChanged();
    if (wasCurrent) emit currentChanged();
    return true;
}

void CKAVORODoc::cancelOperation() {
    if (m_operation) m_operation->cancel = true;
}

bool CKAVORODoc::openArchive(const std::string& path, TabData& tab) {
    RunningOperation running(*this, OperationKind::List);
    if (!running) return false;
    running.tab = &tab;
    if (!load(tab, {.path = path}, running)) return false;
    if (!running.comment.empty() && HasDisplay() && !GetProfileInt("Option", "NotShowCommentDlg")) {
        ShowComment(nullptr, path, running.comment);
    }
    return true;
}

void CKAVORODoc::openWhenIdle(const std::string& path) {
    m_waiting.push_back(path);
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
    file.stamp = {};                             // whatever it was, look again
    return load(tab, file, running);
}

bool CKAVORODoc::load(TabData& tab, ArcFile file, ArcOperation& running) {
    std::shared_ptr<ArcEntryMap> entries;
    const int code = GetArc().ReadArchiveList(file, running, entries);
    if (!entries) return false;
    if (file.path == tab.path) {
        entries->takeMarks(*tab.entries);
    } else {
        GetArc().ForgetArchive(tab.path);
        tab.title = std::filesystem::path(file.path).filename();
        tab.currentFolder.clear();
        tab.isNew = false;
    }
    if (!tab.currentFolder.empty() && entries->find(tab.currentFolder) == ArcEntryMap::None) tab.currentFolder.clear();
    static_cast<ArcFile&>(tab) = std::move(file);
    tab.entries = std::move(entries);
    tab.totals = tab.entries->totals(ArcEntryMap::None);
    tab.totals.type = tab.type;
    tab.listResult = code;
    emit listingChanged(&tab);
    return true;
}

bool CKAVORODoc::mayClose() {
    if (!m_operation) return true;
    m_closing = true;
    cancelOperation();
    return false;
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
    const std::string path = m_waiting.front();
    m_waiting.erase(m_waiting.begin());
    const bool free = m_current->path.empty() && !m_current->isNew;
    TabData& tab = free ? *m_current : addTab();
    selectTab(tab);
    if (!openArchive(path, tab) && !free) closeTab(tab);
}
