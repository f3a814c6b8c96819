#include "app/frame/next_name.h"

#include <QApplication>
#include <QKeyEvent>
#include <QListView>
#include <QScopedValueRollback>
#include <algorithm>
#include <utility>

#include "app/frame/change_commands.h"
#include "app/frame/main_frame.h"
#include "app/operations/named_entries.h"
#include "app/views/entry_names.h"
#include "app/views/entry_view.h"
#include "app/views/name_field.h"
#include "common/look/text.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

NextName::NextName(CMainFrame& window) : QObject(&window), m_window(window) {
    constexpr int quiet = 3000;  // milliseconds, after which nobody types names one after the other
    m_quiet.setInterval(quiet);
    constexpr int moment = 1500;  // milliseconds, in which he is on his way to the next name
    m_moment.setInterval(moment);
    m_moment.setSingleShot(true);
    connect(&m_moment, &QTimer::timeout, this, [this] { m_goesOn.reset(); });
    window.installEventFilter(this);
    for (int view = 0; view < window.list().count(); ++view) window.list().widget(view)->installEventFilter(this);
    connect(&window.list(), &CKAVOROView::nameEntered, this, [this](uint32_t entry) {
        if (!isOnWay(entry)) m_way = {.tab = m_window.document().current().weak_from_this()};
        constexpr int pause = 60000;  // milliseconds, after which he begins anew
        m_way.end.setRemainingTime(pause);
    });
    CKAVORODoc& document = window.document();
    connect(&m_quiet, &QTimer::timeout, this, &NextName::mayShowProgress);
    connect(&document, &CKAVORODoc::busyChanged, this, &NextName::follow);
    connect(&document, &CKAVORODoc::stopWanted, this, [this] {
        if (!m_isStored) m_names.clear();  // who closes the window while he types means the name
    });
    connect(&document, &CKAVORODoc::listingComes, this, [this](const TabData* tab) {
        if (!isStoring() || tab != &m_window.document().current()) return;
        const QScopedValueRollback stored(m_isStored, true);
        NameField::letFinish();
    });
}

bool NextName::isStoring() const {
    const ArcOperation* const operation = m_window.document().operation();
    return operation && operation->kind == OperationKind::Rename && operation->tab == &m_window.document().current();
}

void NextName::follow() {
    if (!isStoring()) {
        m_quiet.stop();
        qApp->removeEventFilter(this);
        return;
    }
    m_window.document().operation()->mayOpenWindow = false;  // it would take the keyboard from the list
    m_quiet.start();
    qApp->installEventFilter(this);
}

void NextName::mayShowProgress() {
    // Who reads a message goes on typing after it.
    if (QApplication::activeModalWidget()) return;
    if (ArcOperation* const operation = m_window.document().operation())
        operation->mayOpenWindow = !NameField::isOpen();
}

// The command is off meanwhile, so its key comes to the window in the end. Keys that wait in a slow moment come before
// the last name is handed over: as a command this one would first store that name, and what is typed next would go
// astray.
bool NextName::eventFilter(QObject* watched, QEvent* event) {
    const bool isPress = event->type() == QEvent::KeyPress;
    if (!isPress && event->type() != QEvent::ShortcutOverride) return false;
    if (isPress && isStoring()) m_quiet.start();
    const QKeySequence keys(static_cast<QKeyEvent*>(event)->keyCombination());
    const CKAVOROView& list = m_window.list();
    const bool isPage = keys == QKeySequence(Qt::Key_PageDown) || keys == QKeySequence(Qt::Key_PageUp);
    const bool isLast = keys == QKeySequence(Qt::Key_End) || keys == QKeySequence(Qt::Key_PageDown);
    const bool isWay = isLast || isPage || keys == QKeySequence(Qt::Key_Home);
    if (isPress && isWay && watched == list.currentWidget() && isStoring()) return selectOutermost(isLast, isPage);
    if (isPress && watched == list.currentWidget() && selectNeighbour(keys)) return true;
    if (watched != &m_window || !m_window.commands().action(Cmd::RenameEntry)->shortcuts().contains(keys) ||
        !(isStoring() || NameField::isHandingOver()) || !m_window.document().listFocus() || list.selectedCount() != 1)
        return false;
    if (isPress)
        m_window.list().editName(list.selectedEntries().front());
    else
        event->accept();  // no command
    return true;
}

const QString* NextName::newName(uint32_t entry) const {
    const auto isOf = [&](const Name& name) {
        return name.tab.get() == &m_window.document().current() && name.tab->entries->findNamed(name.entry) == entry;
    };
    const auto last = std::find_if(m_names.rbegin(), m_names.rend(), isOf);
    if (last != m_names.rend()) return &last->typed;
    return isOf(m_current) ? &m_current.typed : nullptr;
}

// Sorted by name, the first entry mostly leaves its place with its old name, and so does the last. The user goes on
// with the one that comes there then, and does not wait until it has.
bool NextName::selectOutermost(bool isLast, bool isPage) {
    CKAVOROView& list = m_window.list();
    const EntryListModel& rows = list.rows();
    const ArcEntryMap& entries = rows.entries();
    const int count = rows.rowCount();
    const auto entryAt = [&](int place) { return rows.entry(isLast ? count - 1 - place : place); };
    int renamed = 0;
    bool goesThere = !isPage;  // from elsewhere a page leads to a row in between
    for (; renamed < count && newName(entryAt(renamed)); ++renamed)
        goesThere = goesThere || entryAt(renamed) == list.currentEntry();
    if (!goesThere || list.sortColumn() != static_cast<int>(Column::Name) || renamed == 0 || renamed == count ||
        entries.isFolder(entryAt(renamed)) != entries.isFolder(entryAt(0)))
        return false;
    const std::string key = LogicalSortKey(entries.name(entryAt(renamed)));
    for (int place = 0; place < renamed; ++place) {
        const bool isBefore = LogicalSortKey(FromQString(*newName(entryAt(place)))) < key;
        if (isBefore == ((list.sortDirection() == Qt::AscendingOrder) != isLast)) return false;
    }
    list.selectEntry(entryAt(renamed));
    return true;
}

// Also behind the entry to which the arrow key has led: the user may have passed that one.
bool NextName::isOnWay(uint32_t entry) const {
    const EntryListModel& rows = m_window.list().rows();
    const ArcEntryMap& entries = rows.entries();
    if (m_way.tab.lock().get() != &m_window.document().current() || m_way.end.hasExpired() || entry >= entries.size())
        return false;
    const int next = rows.rowOf(entries.find(m_way.next));
    return entries.path(entry) == m_way.last || (next >= 0 && (rows.rowOf(entry) - next) * m_way.step >= 0);
}

std::vector<ArcName> NextName::neighbour(uint32_t entry, int step) const {
    const EntryListModel& rows = m_window.list().rows();
    const ArcEntryMap& entries = rows.entries();
    // Who corrects a slip at once goes on from where the entry stood before.
    if (entries.path(entry) == m_way.last) return step < 0 ? m_way.beforeLast : m_way.behindLast;
    const int first = rows.rowOf(entry);
    for (int row = first + step; first >= 0 && row >= 0 && row < rows.rowCount(); row += step) {
        const bool isPassed = step == m_way.step && std::ranges::count(m_way.named, entries.path(rows.entry(row))) > 0;
        if (!isPassed) return SelectedNames(entries, {rows.entry(row)});
    }
    return {};
}

bool NextName::selectNeighbour(const QKeySequence& arrow) {
    CKAVOROView& list = m_window.list();
    const auto* const icons = qobject_cast<QListView*>(list.currentWidget());
    const bool isAcross = icons && icons->flow() == QListView::LeftToRight;
    const bool isNext = arrow == QKeySequence(isAcross ? Qt::Key_Right : Qt::Key_Down);
    const bool isPrevious = arrow == QKeySequence(isAcross ? Qt::Key_Left : Qt::Key_Up);
    const bool isOther = m_way.tab.lock().get() != &m_window.document().current();
    if (!(isNext || isPrevious) || !(m_goesOn || isStoring()) || isOther || list.selectedCount() != 1) return false;
    const uint32_t selected = list.selectedEntries().front();
    const int step = isNext ? 1 : -1;
    const ArcEntryMap& entries = list.rows().entries();
    const std::string path = entries.path(selected);
    const bool isNamed = path == m_way.last || (isStoring() && newName(selected));
    const bool isSkipped = path == m_way.next && step == m_way.step;
    const std::vector<ArcName> beside = isNamed || isSkipped ? neighbour(selected, step) : std::vector<ArcName>();
    const uint32_t entry = beside.empty() ? ArcEntryMap::None : entries.findNamed(beside.front());
    if (entry == ArcEntryMap::None || list.rows().rowOf(entry) < 0) return false;
    if (m_way.step == -step) m_way.named.clear();
    m_way.step = step;
    m_way.next = entries.path(entry);
    m_way.last.clear();
    list.selectEntry(entry);
    return true;
}

bool NextName::store(TabData& tab, uint32_t entry, const QString& typed, const QString& about) {
    if (entry >= tab.entries->size()) return true;
    const std::shared_ptr<TabData> kept = tab.shared_from_this();
    const QScopedValueRollback current(m_current, {kept, SelectedNames(*tab.entries, {entry}).front(), typed});
    const std::string before = tab.entries->path(entry);
    const std::string after = PathIn(FolderOf(before), FromQString(typed.trimmed()));
    const bool isShown = &tab == &m_window.document().current();
    std::vector<ArcName> previous = isShown ? neighbour(entry, -1) : std::vector<ArcName>();
    std::vector<ArcName> next = isShown ? neighbour(entry, 1) : std::vector<ArcName>();
    const bool isSettled = RenameTyped(m_window, tab, entry, typed, about);
    m_goesOn.emplace(AtWork::User);
    m_moment.start();
    if (tab.entries->find(before) != ArcEntryMap::None || tab.entries->find(after) == ArcEntryMap::None)
        return isSettled;
    if (m_way.tab.lock() == kept) {
        m_way.named.push_back(after);
        m_way.last = after;
        m_way.beforeLast = std::move(previous);
        m_way.behindLast = std::move(next);
    }
    // Who corrects a slip at once has seen the old name, and so has who went on inside a folder.
    for (Name& next : m_names) {
        std::string& path = next.entry.path;
        if (next.tab == kept && IsWithin(path, before)) path = after + path.substr(before.size());
    }
    return isSettled;
}

void NextName::storeLater(uint32_t entry, const QString& typed) {
    CKAVORODoc& document = m_window.document();
    TabData& tab = document.current();
    // Unchanged it is no name to give: the entry may just be getting another one.
    if (entry >= tab.entries->size() || FromQString(typed) == tab.entries->name(entry)) return;
    m_names.push_back({tab.shared_from_this(), SelectedNames(*tab.entries, {entry}).front(), typed});
    document.whenIdle([this] { storeNext(); });
}

void NextName::storeNext() {
    if (m_names.empty()) return;  // the user has stopped it
    const Name next = std::move(m_names.front());
    m_names.pop_front();
    std::vector<ArcName> names = {next.entry};
    if (!m_window.document().findTab(std::weak_ptr(next.tab)) ||
        !FindEntriesAgain(&m_window, *next.tab->entries, NamedFor::Changing, names))
        return;
    // The user is typing another name by now.
    const QString about = ToQString("'" + LastPart(names.front().path) + "' → '") + next.typed + "'\n\n";
    store(*next.tab, next.tab->entries->findNamed(names.front()), next.typed, about);
}
