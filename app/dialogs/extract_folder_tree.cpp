/*
 * Shows the folders of the disk as a tree that is read branch by branch and follows changes.
 * Opening an item goes through load and read to a lookup, whose answer comes to take and is merged
 * into the items. SelectPath stores its target in m_wanted, and goOn goes as deep as the loaded
 * branches allow, then continues with each answer. m_filling marks changes made by the code, so
 * that only the user's own moves count as a choice; while an arrow key is held, that choice waits
 * before folderChosen is emitted.
 */
#include "app/dialogs/extract_folder_tree.h"

#include <fcntl.h>
#include <unistd.h>

#include <QContextMenuEvent>
#include <QKeyEvent>
#include <QScopedValueRollback>
#include <QSocketNotifier>
#include <algorithm>
#include <filesystem>
#include <unordered_set>
#include <utility>

#include "app/core/look_up.h"
#include "app/core/user_places.h"
#include "app/core/volumes.h"
#include "app/widgets/incremental_list.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/text.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace {

// The item's full path, and whether its subfolders have been read.
constexpr int pathRole = Qt::UserRole, loadedRole = Qt::UserRole + 1;

std::string pathOf(const QTreeWidgetItem* item) {
    return FromQString(item->data(0, pathRole).toString());
}

bool isLoaded(const QTreeWidgetItem* item) {
    return item->data(0, loadedRole).toBool();
}

// The item of that folder among those that exist so far, or of the nearest one above it.
QTreeWidgetItem* nearest(const QTreeWidget& tree, const std::string& path) {
    // Among the places the longest path wins: for /home/a/x, a place /home/a is preferred to /.
    // Where no place contains the path the result is null.
    QTreeWidgetItem* best = nullptr;
    for (int i = 0; i < tree.topLevelItemCount(); ++i) {
        QTreeWidgetItem* place = tree.topLevelItem(i);
        if (IsBelow(path, pathOf(place)) && (!best || pathOf(place).size() > pathOf(best).size())) best = place;
    }
    // Goes down while a child lies on the way. The exchange empties `at`, so the loop ends when no
    // child takes its place.
    for (QTreeWidgetItem* at = best; at;) {
        best = std::exchange(at, nullptr);
        for (int i = 0; i < best->childCount() && !at; ++i) {
            if (IsBelow(path, pathOf(best->child(i)))) at = best->child(i);
        }
    }
    return best;
}

// Several items may show one folder: the home folder is also below the computer.
void collectItems(QTreeWidgetItem* from, const std::string& path, std::vector<QTreeWidgetItem*>& found) {
    // Branches that cannot contain the path are cut off here, so the search does not visit the
    // whole tree.
    if (!IsBelow(path, pathOf(from))) return;
    if (pathOf(from) == path) return found.push_back(from);
    for (int i = 0; i < from->childCount(); ++i) collectItems(from->child(i), path, found);
}

void collectLoaded(const QTreeWidgetItem* item, std::set<std::string>& paths) {
    if (isLoaded(item)) paths.insert(pathOf(item));
    for (int i = 0; i < item->childCount(); ++i) collectLoaded(item->child(i), paths);
}

}  // namespace

CSpecialBrowseFolder::CSpecialBrowseFolder(QWidget* parent)
    : QTreeWidget(parent), m_mounts(open("/proc/self/mounts", O_RDONLY | O_CLOEXEC)) {
    setHeaderHidden(true);
    setUniformRowHeights(true);
    fillPlaces();
    connect(this, &QTreeWidget::itemExpanded, this, &CSpecialBrowseFolder::load);
    connect(this, &QTreeWidget::currentItemChanged, this, [this] {
        // Items set or removed by code also change the current one; those changes must neither
        // drop m_wanted nor be told as a choice.
        if (m_filling) return;
        m_wanted.clear();  // the user goes elsewhere
        m_choiceWaits = true;
        // With an arrow key held the mark may run over many rows; only the last one is told, when
        // the key comes up.
        if (!m_keyHeld) tellChoice();
    });
    m_reload.setSingleShot(true);
    m_reload.setInterval(200);
    connect(&m_reload, &QTimer::timeout, this, &CSpecialBrowseFolder::reload);
    connect(&m_watcher, &QFileSystemWatcher::directoryChanged, this, [this](const QString& path) {
        m_changed.insert(FromQString(path));
        if (!m_reload.isActive()) m_reload.start();  // a folder that never rests must not put it off for ever
    });
    // Without this file the places still appear, but they do not follow what is mounted later.
    if (m_mounts < 0) return;
    // The kernel reports a changed mount table as an exceptional condition on this file, not as
    // data to read.
    auto* mounted = new QSocketNotifier(m_mounts, QSocketNotifier::Exception, this);
    connect(mounted, &QSocketNotifier::activated, this, &CSpecialBrowseFolder::fillPlaces);
}

CSpecialBrowseFolder::~CSpecialBrowseFolder() {
    if (m_mounts >= 0) ::close(m_mounts);
}

QTreeWidgetItem* CSpecialBrowseFolder::newItem(const std::string& path, const QString& name, const char* icon) const {
    auto* item = new QTreeWidgetItem({name});
    item->setIcon(0, QIcon::fromTheme(icon));
    item->setData(0, pathRole, ToQString(path));
    item->setToolTip(0, ToQString(path));
    // The arrow is shown before anyone knows whether there are subfolders; opening the item is
    // what finds out.
    item->setChildIndicatorPolicy(QTreeWidgetItem::ShowIndicator);
    return item;
}

// What is there already stays as it is, with the folders that are open in it.
void CSpecialBrowseFolder::fillPlaces() {
    const std::vector<Place> places = UsualPlaces();
    const QScopedValueRollback filling(m_filling, true);
    int row = 0;
    for (const Place& place : places) {
        // The search begins at `row`, as the places before it are settled. With A and C shown and
        // A, B, C wanted, B is not found and goes in at row 1, and C is then found at row 2.
        int old = row;
        while (old < topLevelItemCount() && pathOf(topLevelItem(old)) != place.path) ++old;
        if (old == topLevelItemCount()) insertTopLevelItem(row, newItem(place.path, place.name, place.icon));
        ++row;
    }
    // From the end, because taking an item out moves up those after it.
    for (int i = topLevelItemCount() - 1; i >= 0; --i) {
        const bool stays =
            std::ranges::any_of(places, [&](const Place& place) { return place.path == pathOf(topLevelItem(i)); });
        if (!stays) delete takeTopLevelItem(i);
    }
}

void CSpecialBrowseFolder::load(QTreeWidgetItem* item) {
    if (isLoaded(item)) return;
    const std::string path = pathOf(item);
    // Watching begins before reading, so a change in between is still reported. Folders on a
    // network are not watched; they are read again by refresh.
    if (!VolumeOf(MountedVolumes(), path).isNetwork) m_watcher.addPath(ToQString(path));
    read(path);
}

// The folders in `path` as they are on disk now. A busy folder with thousands of others comes here five times a second.
void CSpecialBrowseFolder::take(const std::string& path, const std::vector<std::string>& folders) {
    const QScopedValueRollback filling(m_filling, true);
    std::vector<QTreeWidgetItem*> items;
    for (int i = 0; i < topLevelItemCount(); ++i) collectItems(topLevelItem(i), path, items);
    for (QTreeWidgetItem* item : items) {
        // The same folder may stand elsewhere, unopened. That item stays unread unless it lies on
        // the way to the wanted folder.
        if (!isLoaded(item) && !item->isExpanded() && !IsBelow(m_wanted, path)) continue;
        item->setData(0, loadedRole, true);
        showFolders(item, folders);
        // Now that the content is known, an item without subfolders loses its arrow.
        item->setChildIndicatorPolicy(QTreeWidgetItem::DontShowIndicatorWhenChildless);
    }
    // This answer may be the one that the way to m_wanted was waiting for.
    goOn();
}

void CSpecialBrowseFolder::showFolders(QTreeWidgetItem* item, const std::vector<std::string>& folders) {
    const std::unordered_set<std::string> there(folders.begin(), folders.end());
    std::unordered_set<std::string> shown;
    for (int i = item->childCount() - 1; i >= 0; --i) {
        const std::string child = pathOf(item->child(i));
        // A folder missing from the list but present on disk stays, such as a hidden one that goOn
        // put in.
        if (there.contains(child) || IsThere(child)) {
            shown.insert(child);
            continue;
        }
        // The mark moves up before the item goes. This runs while m_filling is set, so it is not
        // told as a choice.
        if (IsBelow(GetSelectedPath(), child)) setCurrentItem(item);  // not its neighbour
        delete item->takeChild(i);
    }
    // What stands side by side comes in one piece: each single one makes the view count its rows anew.
    QList<QTreeWidgetItem*> coming;
    int row = 0;
    // Gathers new folders until one that is already shown. With b and d shown and a, b, c, d
    // found, a goes in at row 0 and `row` becomes 2; then c goes in at row 2 and `row` becomes 4.
    for (const std::string& folder : folders) {
        if (!shown.contains(folder)) {
            coming.append(newItem(folder, ToQString(LastPart(folder)), "folder"));
            continue;
        }
        item->insertChildren(row, coming);
        row += static_cast<int>(coming.size()) + 1;
        coming.clear();
    }
    // What follows the last shown folder is still waiting here. The limit keeps the row within the
    // children there are.
    item->insertChildren(std::min(row, item->childCount()), coming);
}

void CSpecialBrowseFolder::SelectPath(const std::string& path) {
    m_wanted = TypedFolder(path);
    // Only an absolute path can be looked for; anything else also ends a search that was under
    // way.
    if (!m_wanted.starts_with('/')) m_wanted.clear();
    goOn();
}

// One step down the way to the wanted folder; reading the next one brings us here again.
void CSpecialBrowseFolder::goOn() {
    if (m_wanted.empty()) return;
    QTreeWidgetItem* at = nearest(*this, m_wanted);
    const QScopedValueRollback filling(m_filling, true);
    // The branch has not been read yet, so the way ends here for now; take calls goOn again when
    // the answer comes.
    if (pathOf(at) != m_wanted && !isLoaded(at)) {
        if (!currentItem()) setCurrentItem(at);  // else the tree chooses its first place when it gets the focus
        return load(at);
    }
    if (pathOf(at) != m_wanted) {
        // Takes one more part of the path: for /home/a/.b/c at /home/a the search for a slash
        // starts at 8 and finds it at 10, which gives /home/a/.b. The root already ends in its
        // slash and must not get a second one. Without a further slash the whole path is taken.
        const std::string above = pathOf(at) == "/" ? "/" : pathOf(at) + "/";
        const std::string next = m_wanted.substr(0, m_wanted.find('/', above.size()));
        std::error_code trouble;
        // The new item goes in at its sorted place and is itself not read yet, so the next call
        // loads it. If there is no such folder, the nearest one that exists is marked instead.
        if (std::filesystem::is_directory(next, trouble)) {  // a hidden or a new one
            int row = 0;
            while (row < at->childCount() && ComparePathsLogical(pathOf(at->child(row)), next) < 0) ++row;
            at->insertChild(row, newItem(next, ToQString(LastPart(next)), "folder"));
            return goOn();
        }
    }
    // The search is over before the mark is set, so later answers do not pull the user back here.
    m_wanted.clear();
    setCurrentItem(at);
    for (QTreeWidgetItem* above = at->parent(); above; above = above->parent()) above->setExpanded(true);
    scrollToItem(at, PositionAtCenter);
}

std::string CSpecialBrowseFolder::GetSelectedPath() const {
    return currentItem() ? pathOf(currentItem()) : std::string();
}

bool CSpecialBrowseFolder::isOwnPlace() const {
    // The places at the top level have no parent item; they are not the user's to rename or
    // delete.
    return currentItem() && currentItem()->parent();
}

void CSpecialBrowseFolder::refresh() {
    // Takes all branches read so far, also those on a network, from which no change is reported.
    for (int i = 0; i < topLevelItemCount(); ++i) collectLoaded(topLevelItem(i), m_changed);
    reload();
}

void CSpecialBrowseFolder::reload() {
    // The set is emptied first, so a change reported in the meantime belongs to the next round.
    for (const std::string& path : std::exchange(m_changed, {})) read(path);
}

void CSpecialBrowseFolder::read(const std::string& path) {
    LookUp(
        this, [path] { return FindFolderCandidates(path == "/" ? path : path + "/"); },
        [this, path, reading = ++m_readings](const std::vector<std::string>& folders) {
            int& newest = m_newest[path];
            if (reading < newest) return;  // a slow one that was overtaken tells what no longer holds
            newest = reading;
            take(path, folders);
        });
}

void CSpecialBrowseFolder::tellChoice() {
    // The exchange makes sure that one move is told once, even if key, release and focus each call
    // this.
    if (std::exchange(m_choiceWaits, false) && currentItem()) emit folderChosen(GetSelectedPath());
}

// What comes before an arrow key is up again, like Enter or a click on OK, means the folder that is marked.
void CSpecialBrowseFolder::keyPressEvent(QKeyEvent* event) {
    m_keyHeld = event->key() == Qt::Key_Up || event->key() == Qt::Key_Down;
    // Before the base class gets the key: Enter may accept the dialog there, and the destination
    // has to be right by then.
    if (!m_keyHeld) tellChoice();
    QTreeWidget::keyPressEvent(event);
    if (event->key() == Qt::Key_Delete) emit deleteWanted();
}

void CSpecialBrowseFolder::keyReleaseEvent(QKeyEvent* event) {
    QTreeWidget::keyReleaseEvent(event);
    // A held key sends releases of its own while it repeats; the mark is still moving then.
    if (event->isAutoRepeat()) return;
    m_keyHeld = false;
    tellChoice();
}

void CSpecialBrowseFolder::focusOutEvent(QFocusEvent* event) {
    QTreeWidget::focusOutEvent(event);
    // The release will go to another widget, so the key counts as up and the waiting choice is
    // told now.
    m_keyHeld = false;
    tellChoice();
}

void CSpecialBrowseFolder::contextMenuEvent(QContextMenuEvent* event) {
    const bool byKey = event->reason() == QContextMenuEvent::Keyboard;
    // Opened by a key, the menu belongs to the marked item, wherever the mouse happens to be.
    QTreeWidgetItem* item = byKey ? currentItem() : itemAt(viewport()->mapFromGlobal(event->globalPos()));
    if (!item) return;
    // The menu's actions work on the current item, so the one under the mouse must become it
    // first.
    setCurrentItem(item);
    emit menuWanted(byKey ? viewport()->mapToGlobal(visualItemRect(item).bottomLeft()) : event->globalPos());
}
