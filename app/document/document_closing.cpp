#include "app/document/document.h"

#include <QApplication>
#include <QCborArray>
#include <QCborMap>
#include <QScopedValueRollback>
#include <algorithm>
#include <filesystem>
#include <iterator>
#include <optional>

#include "app/archiver/arc.h"
#include "app/core/look_up.h"
#include "app/core/volumes.h"
#include "app/document/running.h"
#include "app/document/tab_work.h"
#include "app/document/work_archives.h"
#include "common/files/copy_origin.h"
#include "common/files/laid_folder.h"
#include "common/files/move_file.h"
#include "common/files/opened_folders.h"
#include "common/instances/instances.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"

namespace {

int depthOf(const CKAVORODoc& document, const TabData& tab) {
    const TabData* parent = ParentTab(document, tab);
    return parent ? 1 + depthOf(document, *parent) : 0;
}

// An archive that was opened from inside another closes before it, so that its changes still reach the parent. So does
// one that was saved from there under another name: what stays out of it may belong into the older one.
void putInnerFirst(std::vector<std::shared_ptr<TabData>>& closing, const CKAVORODoc& document) {
    const auto depth = [&](const auto& tab) {
        int deepest = depthOf(document, *tab);
        for (const OpenedItem& item : tab->openedItems) {
            for (const std::shared_ptr<OlderCopy>& older : item.older) {
                const TabData* const parent = ParentTab(document, older->archive);
                if (parent) deepest = std::max(deepest, 1 + depthOf(document, *parent));
            }
        }
        return deepest;
    };
    std::ranges::stable_sort(closing, std::greater(), depth);
}

// What was edited deeper inside reaches an archive only through those between.
std::vector<std::shared_ptr<TabData>> withInnerFirst(const CKAVORODoc& document, TabData& tab) {
    std::vector<std::shared_ptr<TabData>> tabs;
    for (const auto& inner : InnerTabs(document, tab))
        std::ranges::move(withInnerFirst(document, *inner), std::back_inserter(tabs));
    tabs.push_back(tab.shared_from_this());
    return tabs;
}

// Whether the archive, which has a place of its own, holds the one that was opened from inside it as that is now.
bool hasAsItIs(const TabData& outer, const OpenedItem& inner) {
    if (inner.isRefused || inner.isEdited()) return false;
    return !outer.isSite() && !HasNoOwnPlace(outer.path) && outer.entries->findNamed(inner.name()) != ArcEntryMap::None;
}

QCborArray inRequest(const FileStamp& stamp) {
    return {qint64(stamp.device), qint64(stamp.inode), qint64(stamp.size), qint64(stamp.writeTime)};
}

FileStamp fromRequest(const QCborValue& stamp) {
    const auto number = [&](int at) { return stamp[at].toInteger(); };
    return {uint64_t(number(0)), uint64_t(number(1)), uint64_t(number(2)), number(3)};
}

// Tells our other windows that the archive closes, and which of the copies there it holds as they are.
QCborMap detachRequest(const TabData& closing) {
    constexpr qsizetype most = 100;  // a message has room for them, however long their paths are
    QCborMap held;
    for (const OpenedItem& item : closing.openedItems) {
        if (item.way != OpenedItem::Opened) continue;
        if (held.size() == most) break;
        const FileStamp now = fileStamp(item.file);  // first, so that what is written after the look shows
        if (hasAsItIs(closing, item)) held.insert(QCborValue(QByteArray::fromStdString(item.file)), inRequest(now));
    }
    return {{"request", "detach"},
            {"folder", QByteArray::fromStdString(closing.workFolder)},
            {"archive", QByteArray::fromStdString(closing.path)},
            {"stamp", inRequest(closing.entries->stamp)},
            {"held", held}};
}

// The archive that holds that copy as it is now. It is meant as it was when it was read: its file may be gone or
// damaged by now, and the tab's stamp tells only that the user knows it.
TabData::Outer holderOf(const TabData& parent, const std::string& copy) {
    const auto item = std::ranges::find(parent.openedItems, copy, &OpenedItem::file);
    if (item == parent.openedItems.end() || !hasAsItIs(parent, *item)) return {};
    return {.path = parent.path, .stamp = parent.entries->stamp};
}

// The same when it closes in another window.
TabData::Outer holderOf(const QCborMap& request, const std::string& copy) {
    const QCborMap held = request[QLatin1String("held")].toMap();
    const QCborValue stamp = held.value(QCborValue(QByteArray::fromStdString(copy)));
    if (!stamp.isArray() || fromRequest(stamp) != fileStamp(copy)) return {};
    return {.path = request[QLatin1String("archive")].toByteArray().toStdString(),
            .stamp = fromRequest(request[QLatin1String("stamp")])};
}

// Whether another window may show an archive from inside this one, whose file has changed since its list was read.
bool mayMissChangeElsewhere(const TabData& tab) {
    const auto isChanged = [path = tab.path, read = tab.entries->stamp] { return fileStamp(path) != read; };
    return !tab.openedItems.empty() && !OtherInstances().empty() && LookUpAtOnce(isChanged).value_or(false);
}

// While an archive from inside another one is open, a No to putting it back is not the last word: work goes on in it.
void offerAgain(const CKAVORODoc& document, const TabData& closing) {
    const TabData* const parent = ParentTab(document, closing);
    for (const auto& tab : document.tabs()) {
        if (tab.get() != parent) continue;
        for (OpenedItem& item : tab->openedItems) {
            if (item.file != closing.path || !item.isRefused || item.liesElsewhere() || item.isInOlder()) continue;
            item.stamp = {};
            item.offered = NoTime;
        }
    }
}

// The copy as one of the last older archive whose format takes edits. Null: there is none.
const OlderCopy* writableOlder(const OpenedItem& item) {
    const auto found = std::ranges::find_if(item.older, [](const auto& older) { return isWritable(older->archive); });
    return found == item.older.end() ? nullptr : found->get();
}

// An archive whose format takes no edits leaves its copies to the one that it was made from: who has made a tar.gz for
// others goes on there, and nothing that he saves can go anywhere else. Null: it has none for that.
std::shared_ptr<TabData> leaveToOlder(TabData& closing) {
    std::vector<OpenedItem>& items = closing.openedItems;
    const auto first = std::ranges::find_if(items, writableOlder);
    if (isWritable(closing) || first == items.end()) return nullptr;
    const ArcFile archive = writableOlder(*first)->archive;
    const auto isThere = [path = archive.path] { return IsThere(path); };
    if (HasNoOwnPlace(archive.path) || !LookUpAtOnce(isThere).value_or(false)) return nullptr;
    const auto older = std::make_shared<TabData>();
    static_cast<ArcFile&>(*older) = archive;
    older->workFolder = std::exchange(closing.workFolder, {});
    if (!older->workFolder.empty()) NameArchiveOf(older->workFolder, older->path, older->path);
    std::erase_if(items, [&](const OpenedItem& item) {
        const OlderCopy* const own = writableOlder(item);
        if (!own || own->archive.path != archive.path) return false;
        OpenedItem& copy = older->openedItems.emplace_back(own->item);
        // What the user was asked about he may not have wanted in there either.
        copy.isRefused |= copy.isEdited() && !item.isEdited();
        copy.stamp = item.stamp;
        return true;
    });
    return older;
}

bool moveOut(const std::string& from, const std::string& to, std::error_code& reason) {
    return MoveFile(from, to, reason);
}

// What another program has got, as for a letter that is still to be sent, stays for it unless the disk is full.
bool copyOut(const std::string& from, const std::string& to, std::error_code& reason) {
    return CopyFile(from, to, reason) || MoveFile(from, to, reason);
}

bool isUserAsked() {
    return QApplication::activeModalWidget() || QApplication::activePopupWidget();
}

}  // namespace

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
        // The archives that are open from inside this one go by its list: it has them as they are now. When the tab
        // stays, edits that went back before the user cancelled are listed, too.
        const bool needsList = !mayGo || !InnerTabs(*this, tab).empty() || mayMissChangeElsewhere(tab);
        if (needsList && !tab.isSite()) RefreshAfterChange(tab, own);
    }
    if (listing) {
        m_operation = listing;
        emit busyChanged();
    }
    return mayGo;
}

// The one way out for an archive.
bool CKAVORODoc::letGo(TabData& tab) {
    if (HoldsUnsavedWork(tab)) followExchanged();
    for (const auto& one : withInnerFirst(*this, tab)) {
        if (!findTab(one) || !HoldsUnsavedWork(*one)) continue;
        if (m_operation && m_operation->tab != &tab) {
            AppMessageBox(Str::ArchiverBusy, Box::Warning);
            return false;
        }
        if (!askAboutUnsaved(*one)) return false;
    }
    // Those whose entries have come from other archives lie in the work folders of these.
    const auto detach = [&](const auto& inner) {
        return detachInnerArchives(std::filesystem::path(inner->path).parent_path(), &tab);
    };
    const bool hasFolder = !tab.workFolder.empty();
    if ((hasFolder && !(detachInnerArchives(tab.workFolder, &tab) && detachInOtherWindows(tab))) ||
        !std::ranges::all_of(InnerTabs(*this, tab), detach)) {
        AppMessageBox(Str::ArchiverBusy, Box::Warning);
        return false;
    }
    // When the window closes, tabs without copies go unseen. An operation may be at work with those that a tab has.
    leaveAllCopies(tab, !m_askingToClose && !m_operation);
    offerAgain(*this, tab);
    return true;
}

void CKAVORODoc::leaveAllCopies(TabData& closing, bool mayTabsGetThem) {
    if (const std::shared_ptr<TabData> older = leaveToOlder(closing)) {
        TabData* const open = mayTabsGetThem ? findTab(older->path) : nullptr;
        if (open)
            giveCopies(*open, *older);
        else
            leaveCopies(*older);
    }
    leaveCopies(closing);
}

void CKAVORODoc::leaveCopies(TabData& closed) {
    const std::string folder = closed.workFolder;
    m_closedCopies.leave(closed, PlaceInside(*this, closed), [this](const auto& other) { return needsFolder(other); });
    holdCopies(folder);
}

void CKAVORODoc::giveCopies(TabData& open, TabData& closed) {
    if (!open.isSite()) FollowNames(closed.openedItems, *open.entries);
    m_closedCopies.comeBack(closed.openedItems);
    if (open.workFolder.empty()) open.workFolder = closed.workFolder;
    std::ranges::move(closed.openedItems, std::back_inserter(open.openedItems));
}

void CKAVORODoc::holdCopies(const std::string& folder) const {
    if (!folder.empty() && needsFolder(folder)) AdoptOpenedFolder(folder);
}

bool CKAVORODoc::needsFolder(const std::string& folder) const {
    const auto isBelow = [&](const OpenedItem& item) { return IsBelow(item.file, folder); };
    return std::ranges::any_of(m_tabs, [&](const auto& tab) {
        return tab->workFolder == folder || std::ranges::any_of(tab->openedItems, isBelow);
    });
}

bool CKAVORODoc::detachInnerArchives(const std::string& folder, const TabData* closing, const QCborMap& request) {
    const auto isInner = [&](const TabData& tab) {
        return IsBelow(tab.path, folder) && ParentTab(*this, tab) == closing;
    };
    const TabData* const worked = m_operation ? m_operation->tab : nullptr;
    if (worked && worked != m_released && isInner(*worked)) return false;
    for (const auto& tab : m_tabs) {
        if (!isInner(*tab)) {
            // One whose entry has moved to another archive since it was opened stays with that.
            if (IsBelow(tab->path, folder)) LendArchive(tab->path);
            continue;
        }
        const TabData* const parent = ParentTab(*this, *tab);  // null when another window has it
        const std::string outer = parent ? parent->title : NamedArchiveOf(folder);
        const TabData::Outer holder = parent ? holderOf(*parent, tab->path) : holderOf(request, tab->path);
        const bool isSecret = LaidFolder::around(tab->path).isSecret();
        const std::string own = BringToOwnPlace(*tab, LaidFolder::around(tab->path).isLent() ? copyOut : moveOut);
        if (own.empty()) continue;  // the window tells that the file is gone when the tab is shown
        if (IsUnsavedArchive(own)) NameArchiveOf(std::filesystem::path(own).parent_path(), outer);
        GetArc().ForgetArchive(tab->path);
        tab->path = own;
        tab->isNew = IsUnsavedArchive(own);
        tab->isFromSecret |= isSecret;
        tab->outer = holder;
        tab->outer.inner = fileStamp(own);
        emit listingChanged(tab.get());
    }
    return true;
}

// The same in our other windows, where a tab may have been torn off to. When all close together, each asks the others:
// this one goes on answering them.
bool CKAVORODoc::detachInOtherWindows(TabData& tab) {
    const std::vector<Instance> others = OtherInstances();
    if (others.empty()) return true;
    const QCborMap request = detachRequest(tab);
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
    followExchanged();  // while all are here
    putInnerFirst(closing, *this);
    return std::ranges::all_of(closing, [this](const auto& tab) { return !findTab(tab) || closeTab(*tab); });
}

bool CKAVORODoc::mayClose() {
    if (m_closed) return true;
    if (!isUserAsked()) cancelOperation();
    if (AtWork::isHandler()) return false;
    // The others go without a word. An archive from inside another one goes before it, or it would count as unsaved.
    // All that was opened may have moved to another window's archive, which then has to hear of the folder's end.
    const auto hasCopies = [](const TabData& tab) { return !tab.openedItems.empty() || !tab.workFolder.empty(); };
    std::vector<std::shared_ptr<TabData>> asking;
    for (const auto& tab : m_tabs) {
        if (tab->isNew || hasCopies(*tab) || ParentTab(*this, *tab)) asking.push_back(tab);
    }
    // Those first that may be kept: then the others stay, too.
    std::stable_partition(asking.begin(), asking.end(), [](const auto& tab) { return HoldsUnsavedWork(*tab); });
    const QScopedValueRollback isAsking(m_askingToClose, true);
    return closeAll(std::move(asking));
}

bool CKAVORODoc::holdsWork() const {
    return m_operation || std::ranges::any_of(m_tabs, [](const auto& tab) { return HoldsUnsavedWork(*tab); });
}

void CKAVORODoc::noteClosed() {
    m_closed = true;
    for (const Waiting& one : std::exchange(m_waiting, {})) {
        if (one.ifClosed) one.ifClosed();
    }
}
