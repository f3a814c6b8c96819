/*
 * Manages the tabs of one window, follows archives whose files get other names, and holds back
 * what comes from outside until it may go on. The tabs are owned by m_tabs, while m_current points
 * to one of them and is set from the start. Questions to the disks go through LookUpAtOnce with
 * copies of the paths, and their answers are matched to the tabs again afterwards. An operation
 * lies between begin() and end(), and m_operation tells the other methods that the document is
 * busy. Steps that have to wait go through wait() into m_waiting, from where goOn() runs them.
 */
#include "app/document/document.h"

#include <QAbstractEventDispatcher>
#include <algorithm>
#include <iterator>
#include <map>
#include <set>
#include <span>

#include "app/archiver/site_commands.h"
#include "app/core/look_up.h"
#include "app/document/renamed_archives.h"
#include "app/document/tab_work.h"
#include "app/document/work_archives.h"
#include "common/files/folders.h"
#include "common/files/laid_folder.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"

namespace {

// Another program may still have an entry and save it later, when nobody could offer it to the archive any more.
bool mayBeSavedLater(const TabData& tab) {
    return std::ranges::any_of(tab.openedItems, [](const OpenedItem& item) {
        return item.way == OpenedItem::Opened && IsThere(item.file) && LaidFolder::around(item.file).isLent();
    });
}

size_t mostTabs() {
    // A setting below 2 counts as 2, which leaves room for a tab beside the shown one. The
    // comparison is made with a sign, since a negative number would become a huge one in size_t.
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
        // While an operation runs it may still need the site, so nothing is forgotten then.
        if (tab->isSite() && !m_operation) ForgetSite(tab->path);
    }
    if (!m_operation) return;
    m_operation->cancel = true;  // its handler is still under way, without anything to work for
    m_operation->tab = nullptr;
    // The function from begin() holds a pointer to this document and must not be called once that
    // is gone.
    m_operation->changed = nullptr;
}

TabData* CKAVORODoc::findTab(const std::string& path) const {
    const auto found = std::find_if(m_tabs.begin(), m_tabs.end(), [&](const auto& tab) { return tab->path == path; });
    // Tabs without an archive have an empty path, so an empty one would find the first of them.
    return found == m_tabs.end() || path.empty() ? nullptr : found->get();
}

TabData* CKAVORODoc::findTab(const std::weak_ptr<TabData>& meant) const {
    // A tab that is gone gives a null pointer here, which equals none in the list.
    const auto found = std::ranges::find(m_tabs, meant.lock());
    return found == m_tabs.end() ? nullptr : found->get();
}

TabData* CKAVORODoc::findRenamed(const std::string& path) const {
    const FileStamp file = LookUpAtOnce([path] { return fileStamp(path); }).value_or(FileStamp{});
    // An empty stamp means that nothing is known of the file. It would match the tabs that have
    // read nothing.
    if (m_operation || file == FileStamp{}) return nullptr;
    const auto found = std::ranges::find_if(m_tabs, [&](const auto& tab) {
        // The stamps are compared first, so the disk is asked only about tabs that match. Without
        // an answer the old file counts as still there, and the tab is left alone.
        return tab->entries->stamp == file && LookUpAtOnce([old = tab->path] { return !IsThere(old); }).value_or(false);
    });
    return found == m_tabs.end() ? nullptr : found->get();
}

bool CKAVORODoc::followExchanged() {
    const auto isLent = [](const auto& tab) { return !tab->openedItems.empty(); };
    if (m_operation || std::ranges::none_of(m_tabs, isLent)) return false;
    // This comes before the paths are gathered, so that the comparison below starts from the new
    // names.
    const bool areRenamed = followRenamed();
    std::set<std::string> paths;
    for (const auto& tab : m_tabs) {
        if (!tab->isFree() && !tab->isSite()) paths.insert(tab->path);
    }
    // One that lies on a dead disk would stop the window each time, and take one thread after another.
    if (m_isLookingAtAll->exchange(true)) return areRenamed;
    // The look-up shares the flag and clears it itself, even if it ends after the window has
    // stopped waiting or the document is gone. Until then no second one is started.
    const auto files = LookUpAtOnce([paths, isLooking = m_isLookingAtAll] {
        std::map<std::string, FileStamp> found;
        for (const std::string& path : paths) found.emplace(path, fileStamp(path));
        *isLooking = false;
        return found;
    });
    if (!files || files->size() < 2) return areRenamed;
    std::map<TabData*, std::string> moved;
    for (const auto& tab : m_tabs) {
        const FileStamp& read = tab->entries->stamp;
        // What remains are tabs whose path now has another file than the one they read. If a.zip
        // and b.zip have changed places, each tab finds its stamp under the other's path, and both
        // move.
        if (!files->contains(tab->path) || read == FileStamp{} || files->at(tab->path) == read) continue;
        const auto place = std::ranges::find_if(*files, [&](const auto& file) { return file.second == read; });
        if (place != files->end()) moved.emplace(tab.get(), place->first);
    }
    // Where one has only taken another's place, as a backup does, each name goes on meaning what has it now.
    const auto staysTaken = [&](const auto& one) {
        // A move is dropped when the tab at its goal stays. That makes its own tab one that stays,
        // which may block a further move, so this is repeated until nothing is dropped: if B keeps
        // b.zip, A cannot go there, and then C cannot go to A's place.
        return std::ranges::any_of(
            m_tabs, [&](const auto& tab) { return tab->path == one.second && !moved.contains(tab.get()); });
    };
    while (std::erase_if(moved, staysTaken) > 0) continue;
    for (const auto& [tab, path] : moved) {
        showMoved(*tab, path);
        tab->stamp = tab->entries->stamp;
    }
    // The signals wait until all tabs have their new paths; in the midst of an exchange two of
    // them would show the same one.
    for (const auto& [tab, path] : moved) emit listingChanged(tab);
    return areRenamed || !moved.empty();
}

std::vector<ArcFile> CKAVORODoc::listedArchives() const {
    std::vector<ArcFile> listed;
    for (const auto& tab : m_tabs) {
        const FileStamp& read = tab->entries->stamp;
        // A list that was never read has an empty stamp and could match anything unknown. The
        // stamp is that of the list, as the tab's own may be newer or empty.
        if (!tab->isNew && !tab->isSite() && read != FileStamp{} && !IsWorkCopy(tab->path))
            listed.emplace_back(*tab).stamp = read;
    }
    return listed;
}

bool CKAVORODoc::followRenamed(const TabData* shown) {
    const std::vector<ArcFile> listed = listedArchives();
    // The flag is taken last, when the look-up is sure to follow. A return after taking it would
    // leave it set, and no later look at all tabs would begin.
    if (m_operation || listed.empty() || m_isLookingAtAll->exchange(true)) return false;
    const auto renamed = LookUpAtOnce([listed, path = shown ? shown->path : "", isLooking = m_isLookingAtAll] {
        // If the shown tab's file is there, the search for the others is spared, and the empty
        // answer changes nothing.
        const bool isNeeded = path.empty() || !IsThere(path);
        const auto found = isNeeded ? FindRenamed(listed) : std::map<std::string, std::string>();
        *isLooking = false;
        return found;
    });
    return renamed && followRenamed(*renamed);
}

bool CKAVORODoc::followRenamed(const std::map<std::string, std::string>& renamed) {
    bool areThere = false;
    for (const auto& [before, now] : renamed) {
        TabData* const tab = findTab(before);
        if (m_operation || !tab || findTab(now)) continue;  // the user has gone on meanwhile
        // Taken before showMoved() changes the path, because followOuter() needs the name that the
        // records still have.
        const std::string shown = ShownPath(*this, *tab);
        const bool wasMissed = tab->stamp == FileStamp{};  // then its edits are offered once more
        showMoved(*tab, now);
        // A tab that missed its file keeps the empty stamp, so that the file counts as changed.
        if (!wasMissed) tab->stamp = tab->entries->stamp;
        m_closedCopies.followOuter(shown, now);
        emit archiveRenamed(before, now);
        emit listingChanged(tab);
        areThere = true;
    }
    return areThere;
}

size_t CKAVORODoc::placeOf(const TabData& tab) const {
    const auto found = std::find_if(m_tabs.begin(), m_tabs.end(), [&](const auto& one) { return one.get() == &tab; });
    // A tab that is not in the list gives the number of tabs, which is no valid place.
    return static_cast<size_t>(found - m_tabs.begin());
}

TabData* CKAVORODoc::spareTab(const TabData* kept, size_t newest) const {
    const auto hasInner = [this](const TabData& tab) { return !InnerTabs(*this, tab).empty(); };
    TabData* spare = nullptr;
    // Of five tabs with `newest` 2, the first three are looked at. The smaller number is
    // subtracted because a greater one would wrap around.
    for (const auto& tab : std::span(m_tabs).first(m_tabs.size() - std::min(newest, m_tabs.size()))) {
        const bool isWorkedFor = tab.get() == m_listed || (m_operation && m_operation->tab == tab.get());
        if (tab.get() == m_current || tab.get() == kept || isWorkedFor) continue;
        if (tab->isFree()) return tab.get();
        // The first tab that can go without loss is noted, but the search goes on, as an empty one
        // further back is still preferred. An archive from which others are open in tabs is not
        // given up.
        if (!spare && !HoldsUnsavedWork(*tab) && !mayBeSavedLater(*tab) && !hasInner(*tab)) spare = tab.get();
    }
    return spare;
}

bool CKAVORODoc::mayAddTab(size_t newest, size_t arriving) const {
    // One place must be left for the tab to add: with a limit of 10 and 8 tabs, one arriving is
    // fine, but with two a spare tab is needed.
    return m_tabs.size() + arriving < mostTabs() || spareTab(nullptr, newest);
}

void CKAVORODoc::closeSurplusTab(const TabData* kept) {
    // At most one tab goes in each call, and none if all are needed, so there may be more than the
    // limit.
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
    // The reference stays good when the list grows, since that moves the shared pointers and not
    // the tabs.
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
        // Without an answer from the disks only the shown tab is returned.
        if (gone && gone->contains(tab->path) && !HoldsUnsavedWork(*tab)) lost.push_back(tab);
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
    // `to` is the place in the finished order: in A B C D, moving 0 to 2 gives B C A D. The shown
    // tab stays the same, as it is known by its address and not its place.
    m_tabs.insert(m_tabs.begin() + static_cast<std::ptrdiff_t>(to), std::move(tab));
}

void CKAVORODoc::cancelOperation() {
    if (!m_operation) return;
    // This only asks. The document stays busy until the operation has noticed it and end() is
    // called.
    m_operation->cancel = true;
    emit stopWanted();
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

void CKAVORODoc::begin(ArcOperation& operation) {
    // Only the address is kept, so the caller's operation must live until end(). It is set before
    // the signal, because listeners ask operation() for it.
    m_operation = &operation;
    operation.tab = m_current;
    operation.changed = [this] { emit operationChanged(); };
    emit busyChanged();
}

void CKAVORODoc::end() {
    // Cleared before the signal, so that listeners already find the document idle.
    m_operation = nullptr;
    emit busyChanged();
}

void CKAVORODoc::wait(Waiting one) {
    // In a closed window goOn() begins nothing, so the substitute runs at once. A step without one
    // is queued and stays there.
    if (m_closed && one.ifClosed) return one.ifClosed();
    m_waiting.push_back(std::move(one));
    goOn();
}

void CKAVORODoc::goOn() {
    const auto findNext = [this] { return std::ranges::find_if(m_waiting, &Waiting::mayGoOn); };
    // The search starts afresh after each step, since that may have queued others or set somebody
    // to work. The first that may go on is taken, so a step that waits for handlers only can
    // overtake one that also waits for the user.
    for (auto next = findNext(); next != m_waiting.end() && !isClosing(); next = findNext()) {
        const std::function<void()> go = std::move(next->next);
        // It leaves the queue before it runs; if it leads back here, it is not run a second time.
        m_waiting.erase(next);
        go();
    }
    // The old connection goes first, so there is never more than one, and none when nothing waits.
    disconnect(m_turns);
    if (m_waiting.empty()) return;
    // Whoever is at work ends with an event, and then the event loop turns. His handler has returned by that time.
    m_turns = connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::awake, this, [this, findNext] {
        // The call is queued so that the steps run from the event loop and not in the midst of the
        // dispatcher's signal. If the user keeps a window that was about to close, the connection
        // is still there and the queue goes on.
        if (!isClosing() && findNext() != m_waiting.end())
            QMetaObject::invokeMethod(this, &CKAVORODoc::goOn, Qt::QueuedConnection);
    });
}
