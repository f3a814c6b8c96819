/*
 * Shows the entries of one folder either as a table or as a grid, two views that share one row
 * model and one selection. The constructor wires both alike, so signals and filtered events of
 * either end in the same handlers, which emit signals for opening, renaming, dragging and the
 * like. showFolder, filter and sorting change the rows: each stores the selection as marks, lets
 * the model work and restores it. Meanwhile m_filling keeps the handlers from reacting to
 * half-finished states. Timers delay the fitting of columns and the selecting by pointing.
 */
#include "app/views/entry_view.h"

#include <QApplication>
#include <QEvent>
#include <QKeyEvent>
#include <QLabel>
#include <QMenu>
#include <QMouseEvent>
#include <QScrollBar>
#include <QToolTip>
#include <QVBoxLayout>
#include <algorithm>

#include "app/views/column_filter.h"
#include "app/views/drop_area.h"
#include "app/views/list_font.h"
#include "app/views/name_field.h"
#include "app/views/right_drag.h"
#include "app/views/zoom_gesture.h"
#include "app/widgets/file_types.h"
#include "common/look/controls.h"
#include "common/look/run_menu.h"
#include "common/look/text.h"
#include "common/settings/profile.h"

namespace {

constexpr int longPress = 400, afterScrolling = 100;  // milliseconds
constexpr Qt::KeyboardModifiers addingKeys = Qt::ControlModifier | Qt::ShiftModifier;

}  // namespace

CKAVOROView::CKAVOROView(QWidget* parent)
    : QStackedWidget(parent),
      m_selection(&m_rows),
      m_details(new EntryDetails(m_rows, m_selection, m_background, this)),
      m_grid(new EntryGrid(m_rows, m_selection, m_background, this)),
      m_hint(new QWidget(this)),
      m_hintText(new QLabel),
      m_nameFollowsWindow(GetProfileInt({"Column", "NameFollowsWindow"}) != 0) {
    addWidget(m_details);
    addWidget(m_grid);
    setContextMenuPolicy(Qt::CustomContextMenu);
    m_details->setAccessibleName("ファイル一覧");
    m_grid->setAccessibleName("ファイル一覧");
    makeHint();

    connectView(m_details);
    connectView(m_grid);
    connectHeader(m_details->header());
    connectHeader(m_grid->header());
    EntryHeader *header = &m_details->header(), *gridHeader = &m_grid->header();
    // The two headers follow each other, so both views show the same sorting. The circle ends
    // because a header that already has this column and direction does not signal again.
    connect(header, &QHeaderView::sortIndicatorChanged, gridHeader, &QHeaderView::setSortIndicator);
    connect(gridHeader, &QHeaderView::sortIndicatorChanged, header, &QHeaderView::setSortIndicator);
    connect(header, &QHeaderView::sortIndicatorChanged, this, &CKAVOROView::lookChanged);
    connect(header, &QHeaderView::sectionResized, this, [this, header](int column) {
        // A change of width with the mouse over the header counts as the user's own, and the name
        // column then stops following the window.
        if (column == 0 && header->underMouse()) m_nameFollowsWindow = false;
    });

    connect(header, &QHeaderView::sectionMoved, this, [this](int, int from, int to) { columnMoved(from, to); });

    connectRows();
    connect(&m_pictures, &Thumbnails::made, this, [this] { view()->viewport()->update(); });
    connect(&m_pictures, &Thumbnails::statusChanged, this, &CKAVOROView::statusTextWanted);
    m_fitLater.setSingleShot(true);
    // One timer serves two modes: after a long press the columns are fitted by fitForNow,
    // otherwise by fitColumns.
    connect(&m_fitLater, &QTimer::timeout, this, [this] {
        if (m_autoFit != AutoFit::OnLongPress) return fitColumns();
        // A press that has brought up a dialog gets its release there.
        if (!QApplication::activeModalWidget()) fitForNow();
    });
    m_selectLater.setSingleShot(true);
    setFont(StoredListFont());  // for which the columns were made
    placeColumns();
    readViewMode();
    readSettings();
}

CKAVOROView::~CKAVOROView() {
    // Views that are being taken down may still cause signals, and the handlers must not answer
    // them. Left to Qt, the views would be deleted as children after the members of this class
    // were gone.
    m_filling = true;
    delete m_details;  // before the rows and the selection that they show
    delete m_grid;
}

void CKAVOROView::makeHint() {
    // The hint lies over the list, so clicks must pass through it to the view below.
    m_hint->setAttribute(Qt::WA_TransparentForMouseEvents);
    m_hintText->setWordWrap(true);
    m_hintText->setAlignment(Qt::AlignHCenter | Qt::AlignTop);
    m_hintText->setForegroundRole(QPalette::PlaceholderText);
    auto* hintRows = new QVBoxLayout(m_hint);
    hintRows->setSpacing(16);
    hintRows->addWidget(IconLabel("package-x-generic", 64), 0, Qt::AlignHCenter);
    hintRows->addWidget(m_hintText, 1);
}

void CKAVOROView::connectRows() {
    connect(&m_selection, &QItemSelectionModel::selectionChanged, this, [this] {
        if (!m_filling) tellSelection();
    });
    // A sort started by the user or a header arrives here: the selection goes into the marks
    // before the rows move, and sorted brings it back. When showFolder or filter causes it,
    // m_filling is set and they store and restore on their own.
    connect(&m_rows, &EntryListModel::reordering, this, [this] {
        if (m_filling) return;
        storeSelection();
        m_filling = true;  // thousands of single rows would be moved one by one
        m_selection.clearSelection();
        m_filling = false;
    });
    connect(&m_rows, &EntryListModel::sorted, this, [this] {
        if (!m_filling) restoreSelection();
        // Starting the timer again replaces a start still waiting, so several changes in a row
        // lead to one fitting.
        if (m_autoFit == AutoFit::Always) m_fitLater.start(0);
    });
    connect(&m_rows, &QAbstractItemModel::modelReset, this, &CKAVOROView::placeHint);
}

// Gives one view its mouse and keyboard behaviour. Qt asks the event filter installed last first,
// so the order of the helpers and of installEventFilter below decides who sees an event before the
// others.
void CKAVOROView::connectView(QAbstractItemView* view) {
    // First, so that it is asked last: it keeps the mouse from whoever else waits for it.
    auto* drag = new DragStart(*view, [this](const QModelIndex& index) { return handleOf(index); });
    connect(drag, &DragStart::started, this, &CKAVOROView::dragStarted);
    auto* rightDrag =
        new RightDrag(*view->viewport(), [view](const QPoint& at) { return view->indexAt(at).isValid(); });
    connect(rightDrag, &RightDrag::started, this, [this] {
        if (selectedCount() > 0) emit dragStarted();
    });
    view->installEventFilter(this);
    view->viewport()->installEventFilter(this);
    new ZoomGesture(*view, [this](int direction) { return zoom(direction); });
    view->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(view, &QWidget::customContextMenuRequested, this, [this, view](const QPoint& place) {
        // The view reports the place in coordinates of its viewport, while listeners of this
        // widget expect its own.
        emit customContextMenuRequested(mapFromGlobal(view->viewport()->mapToGlobal(place)));
    });
    connect(view, &QAbstractItemView::activated, this, [this](const QModelIndex& index) {
        // With opening on a click, clicked does the work, and answering here as well would open
        // twice. With two or more entries selected nothing is opened this way.
        if (!m_openOnClick && selectedCount() < 2) openRow(index);
    });
    connect(view, &QAbstractItemView::clicked, this, [this](const QModelIndex& index) {
        // Ctrl and Shift only select, else nobody could take several entries.
        const Qt::KeyboardModifiers keys = QApplication::keyboardModifiers();
        if (!m_openOnClick || keys & addingKeys) return;
        if (keys & Qt::AltModifier)
            emit propertiesWanted();
        else
            openRow(index);
    });
    connect(view, &QAbstractItemView::entered, this, [this](const QModelIndex& index) {
        // A pressed button means that something is being dragged or framed, and pointing must not
        // change the selection then.
        if (m_selectOnPoint && !QApplication::mouseButtons()) selectSoon(m_rows.entry(index.row()));
    });
    auto* slow = new SlowClick(*view, [this](const QModelIndex& index) { return handleOf(index); });
    connect(slow, &SlowClick::clicked, this, [this] {
        // Renaming by a slow second click needs a plain click that merely selects, so it is off
        // where a click opens or pointing selects.
        if (!m_openOnClick && !m_selectOnPoint && selectedCount() == 1) emit renameWanted();
    });
    connect(view->verticalScrollBar(), &QScrollBar::valueChanged, this, [this] {
        if (m_autoFit == AutoFit::Always) m_fitLater.start(afterScrolling);
    });
}

void CKAVOROView::openRow(const QModelIndex& index) {
    // The opening may have to wait until a name being typed is dealt with, and rows can move or
    // vanish by then. The persistent index follows its row and turns invalid if the row is gone.
    NameField::afterTyping(*this, [this, row = QPersistentModelIndex(index)] {
        if (row.isValid()) emit entryOpened(m_rows.entry(row.row()));
    });
}

void CKAVOROView::connectHeader(EntryHeader& header) {
    connect(&header, &EntryHeader::allToggled, this, [this] {
        // Clearing happens without m_filling, so the selectionChanged handler updates the boxes;
        // selectAll does it through selectRanges.
        if (isAllSelected())
            m_selection.clearSelection();
        else
            selectAll();
    });
    connect(&header, &EntryHeader::filterWanted, this,
            [this](int column, const QPoint& place) { showFilterMenu(static_cast<Column>(column), place); });
    connect(&header, &QWidget::customContextMenuRequested, this,
            [this, &header](const QPoint& place) { showColumnMenu(header.mapToGlobal(place)); });
}

// Selects an entry once the mouse has rested on it for 400 ms. The entry number is kept and not
// the row, so a sort in between does no harm, and selectEntry ignores an entry no longer in view.
void CKAVOROView::selectSoon(uint32_t entry) {
    m_selectLater.stop();
    if (QApplication::keyboardModifiers() & addingKeys) return;  // the user collects entries by clicks
    // Each call adds a new connection to the timer. Without removing the old one, entries pointed
    // at earlier would be selected as well.
    m_selectLater.disconnect();
    m_selectLater.callOnTimeout(this, [this, entry] {
        selectEntry(entry);
        // Commands must mean this entry now and not the tree's folder. Whoever is typing goes on.
        if (qobject_cast<QAbstractItemView*>(window()->focusWidget())) setFocus();
    });
    m_selectLater.start(longPress);
}

QAbstractItemView* CKAVOROView::view() const {
    return currentWidget() == m_grid ? static_cast<QAbstractItemView*>(m_grid) : m_details;
}

void CKAVOROView::setArchive(const ArcFile& archive) {
    // Compared before m_archive is overwritten. showFolder takes the path and the kind from
    // m_archive, so a new archive has to be set before its folder is shown.
    if (archive.path != m_archive.path) endFit();
    m_archive = archive;
    m_rows.setArchive(archive);
}

// Puts another folder, or the same one read again, into view. What belongs to the old rows, namely
// selection and scroll position, is saved first, because afterwards neither can be asked for.
void CKAVOROView::showFolder(std::shared_ptr<ArcEntryMap> entries, uint32_t folder) {
    storeSelection();
    m_pictures.stop();
    m_selectLater.stop();
    if (folder != m_rows.folder()) endFit();  // its names may be longer
    QToolTip::hideText();
    QScrollBar *const across = view()->horizontalScrollBar(), *const down = view()->verticalScrollBar();
    const QPoint scrolled(across->value(), down->value());
    const std::string place = m_archive.path + '/' + (folder == ArcEntryMap::None ? "" : entries->path(folder));
    // The place is the archive path with the folder path behind it, such as "a.zip/docs". If it
    // equals the last one, the same list was read again and the user should hardly notice.
    const bool isReadAgain = std::exchange(m_place, place) == place;
    m_isPressForgotten = isReadAgain;
    m_entries = std::move(entries);
    m_pictures.setArchive(m_archive, m_entries);
    m_filling = true;
    // The signals of the model are muted here, as the old selection is already stored and
    // restoreSelection is called below.
    m_rows.show(m_entries, folder);
    m_filling = false;
    for (EntryHeader* header : {&m_details->header(), &m_grid->header()}) header->setFiltered(-1);
    restoreSelection();
    // After a change the rows stay where they were, or the next click would meet another entry.
    if (isReadAgain && m_rows.rowCount() > 0) {
        view()->scrollTo(m_rows.index(0, 0));  // lays the new rows out, without which there is nothing to scroll
        across->setValue(scrolled.x());
        down->setValue(scrolled.y());
    }
    if (m_autoFit == AutoFit::Always) m_fitLater.start(0);
}

QRect CKAVOROView::nameRect(const QModelIndex& index) const {
    return currentWidget() == m_grid ? m_grid->nameOf(index) : m_details->nameOf(index);
}

// Below or beside the last entry; the end of a long list makes room by scrolling as far as it goes.
QRect CKAVOROView::newItemRect() const {
    const int rows = m_rows.rowCount();
    const QRect area = view()->viewport()->rect();
    const int height = fontMetrics().height() + 8;
    constexpr int ownIcon = 24;  // stands among the others
    QRect place(0, 2, 220, height);
    if (rows > 0) {
        const QRect last = nameRect(m_rows.index(rows - 1, 0));
        // With the last name at left 30 and bottom 100, the field starts at 6 and 102, leaving
        // room for its icon.
        place.moveTopLeft({std::max(last.left() - ownIcon, 0), last.bottom() + 2});
    }
    // If the list fills the view, the field is moved up to its lower edge and covers part of the
    // last row.
    if (place.bottom() > area.bottom()) place.moveBottom(area.bottom() - 1);
    if (place.left() > area.right() - place.width()) place.moveLeft(0);
    return place;
}

// Puts a field over the name of an entry, which must be in view. A null `typed` means the present
// name, while an empty but not null one is kept. The field asks for its place through the index,
// and the result is sent with the entry number, so both survive a change of rows.
void CKAVOROView::editName(uint32_t entry, const QString& typed) {
    const int row = m_rows.rowOf(entry);
    if (row < 0) return;
    selectEntry(entry);
    const QPersistentModelIndex index = m_rows.index(row, 0);
    // Sideways, too, or the name would be typed out of sight.
    if (currentWidget() == m_details) m_details->QTreeView::scrollTo(index);
    const bool isFolder = m_rows.entries().isFolder(entry);
    auto* field = new NameField(
        *view(), [this, index] { return index.isValid() ? nameRect(index) : QRect(); },
        typed.isNull() ? ToQString(m_rows.entries().name(entry)) : typed,
        isFolder ? NameField::Whole : NameField::Stem);
    connect(field, &NameField::entered, this, [this, entry](const QString& name) { emit nameEntered(entry, name); });
}

void CKAVOROView::editNewItem(bool isFolder, const QString& name) {
    m_selection.clearSelection();
    // newItemRect measures from the last entry, which therefore has to be in view.
    view()->scrollToBottom();
    auto* field = new NameField(
        *view(), [this] { return newItemRect(); }, name, isFolder ? NameField::Whole : NameField::Stem);
    field->addAction(ColourIcon(isFolder ? "folder" : "text-x-generic"), QLineEdit::LeadingPosition);
    connect(field, &NameField::entered, this,
            [this, isFolder](const QString& text) { emit newItemEntered(isFolder, text); });
}

// Icon and name; the free room beside them belongs to the frame that selects.
QRect CKAVOROView::handleOf(const QModelIndex& index) const {
    const QModelIndex first = index.siblingAtColumn(0);
    if (currentWidget() == m_grid) return m_grid->visualRect(first);
    const QRect cell = m_details->visualRect(first), name = m_details->nameOf(first);
    const int text = m_details->fontMetrics().horizontalAdvance(m_rows.text(index.row(), Column::Name));
    // The text may be wider than its column: with the name at 40, a text of 60 and the cell ending
    // at 90, the handle ends at 90 and not at 100.
    return QRect(cell.topLeft(), QPoint(std::min(name.left() + text, cell.right()), cell.bottom()));
}

void CKAVOROView::takeDrops(DropTaker& taker) {
    // Answers with the folder in that row, or with nothing for a file. The folder in view is
    // passed as a function, since it changes after this call.
    const auto folderAt = [this](const QModelIndex& index) -> std::optional<uint32_t> {
        const uint32_t entry = m_rows.entry(index.row());
        return m_rows.entries().isFolder(entry) ? std::optional(entry) : std::nullopt;
    };
    for (QAbstractItemView* view :
         {static_cast<QAbstractItemView*>(m_details), static_cast<QAbstractItemView*>(m_grid)})
        new DropArea(*view, taker, folderAt, [this] { return m_rows.folder(); });
}

QPoint CKAVOROView::placeForMenu() {
    const QModelIndex current = view()->currentIndex();
    if (!current.isValid()) return view()->viewport()->mapTo(this, QPoint(0, 0));
    // Scrolls before measuring, or a menu opened by key could appear far from its entry.
    view()->scrollTo(current.siblingAtColumn(0));
    return view()->viewport()->mapTo(this, nameRect(current).bottomLeft() + QPoint(2, -1));
}

void CKAVOROView::setPlaceholder(const QString& text) {
    m_hintText->setText(text);
    placeHint();
}

void CKAVOROView::placeHint() {
    m_hint->setVisible(m_rows.rowCount() == 0 && !m_hintText->text().isEmpty());
    // Leaves 20 pixels at each side and starts a third of the way down, at 200 in a view 600 high.
    // The hint is no page of the stack, so it is raised above the current one.
    m_hint->setGeometry(rect().adjusted(20, height() / 3, -20, 0));
    m_hint->raise();
}

// Sees the events of both views and their viewports before they do; returning true keeps an event
// from them.
bool CKAVOROView::eventFilter(QObject* watched, QEvent* event) {
    switch (event->type()) {
        case QEvent::KeyPress:
        case QEvent::KeyRelease: {
            const auto& key = *static_cast<QKeyEvent*>(event);
            // Releases are passed on as well as presses, so that m_key can tell a held key from a
            // new press.
            const bool isHeld = m_key.isRepeated(key);
            if (event->type() == QEvent::KeyPress && takeKey(key, isHeld)) {
                // The view does not get the key in any case. Left unaccepted, Copy travels on to
                // the parent widgets.
                event->setAccepted(!key.matches(QKeySequence::Copy));  // the window may have to tell why
                return true;
            }
            break;
        }
        case QEvent::Leave:
            m_selectLater.stop();
            break;
        case QEvent::MouseButtonPress:
            m_selectLater.stop();
            // A new press starts unforgotten; if it makes showFolder read the same place again,
            // the flag is set before the second click arrives.
            m_isPressForgotten = false;
            m_pressedAt = static_cast<QMouseEvent*>(event)->timestamp();
            if (pressBox(*static_cast<QMouseEvent*>(event))) return true;
            if (m_autoFit == AutoFit::OnLongPress && static_cast<QMouseEvent*>(event)->button() == Qt::LeftButton)
                m_fitLater.start(longPress);
            break;
        case QEvent::MouseButtonRelease:
        case QEvent::MouseMove:
            // The timer started by a press must run out with the button held and the mouse still.
            if (m_autoFit == AutoFit::OnLongPress) m_fitLater.stop();
            if (!m_keepsRelease) break;
            // Moves and releases are swallowed until no button is down, the last release included.
            m_keepsRelease = static_cast<QMouseEvent*>(event)->buttons() != Qt::NoButton;
            return true;
        case QEvent::MouseButtonDblClick:
            if (takeDoubleClick(*static_cast<QMouseEvent*>(event))) return true;
            break;
        default:
            break;
    }
    return QStackedWidget::eventFilter(watched, event);
}

// Returns true if the double click is dealt with here; otherwise the view handles it and may
// signal activated. A second quick click on a box counts as another toggle, so it is asked first.
bool CKAVOROView::takeDoubleClick(const QMouseEvent& click) {
    if (pressBox(click)) return true;
    if (click.button() != Qt::LeftButton) return false;
    // The first press has brought the window to the front, and then its archive was found changed by another one. The
    // entry that it met may have another row by now. If it met no entry but a question above the list, such as that
    // before deleting, nobody wants to open what lies there.
    const bool beganHere = click.timestamp() - m_pressedAt <= static_cast<quint64>(QApplication::doubleClickInterval());
    const bool isForgotten = m_isPressForgotten && beganHere && selectedCount() == 1;
    const QModelIndex index =
        isForgotten ? m_rows.index(m_rows.rowOf(selectedEntries().front()), 0) : view()->indexAt(click.pos());
    const bool onEntry = index.isValid();
    // Another folder comes into view, and the rest of the click would open what then lies under the mouse.
    if (onEntry ? m_openOnClick : m_upOnDoubleClick) {
        m_keepsRelease = true;
        if (!onEntry) emit upWanted();
        return true;
    }
    if (!onEntry) return false;
    if (click.modifiers() & Qt::AltModifier) {
        emit propertiesWanted();
        return true;
    }
    if (!isForgotten) return false;
    m_keepsRelease = true;
    openRow(index);
    return true;
}

// A left press on the box of an entry toggles its row and leaves the others selected. The release
// is kept from the view, or it would count as a click and could open the entry.
bool CKAVOROView::pressBox(const QMouseEvent& click) {
    const QModelIndex index = view()->indexAt(click.pos());
    if (click.button() != Qt::LeftButton || !index.isValid()) return false;
    const QRect box = currentWidget() == m_grid ? m_grid->boxOf(index) : m_details->boxOf(index);
    if (!box.contains(click.pos())) return false;
    m_keepsRelease = true;
    m_selection.setCurrentIndex(index, QItemSelectionModel::Toggle | QItemSelectionModel::Rows);
    return true;
}

bool CKAVOROView::takeKey(const QKeyEvent& key, bool isHeld) {
    // One press opens once, and one that began in a dialog opens nothing.
    if (isHeld && (key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter)) return true;
    if (key.matches(QKeySequence::Copy)) return true;  // no command took it, and the view would copy the name as text
    if (key.key() != Qt::Key_Down || key.modifiers() != Qt::AltModifier) return false;
    // Without a sorted column the menu is that of column 0.
    showFilterMenu(static_cast<Column>(std::max(sortColumn(), 0)), view()->viewport()->mapToGlobal(QPoint(0, 0)));
    return true;
}

void CKAVOROView::sortBy(int column, Qt::SortOrder order) {
    // Setting one header is enough: the connections made in the constructor carry it to the grid.
    m_details->header().setSortIndicator(column, order);
}

int CKAVOROView::sortColumn() const {
    const int column = m_details->header().sortIndicatorSection();
    // A section outside the known columns means unsorted and is reported as -1, which the model
    // takes as the order of the archive.
    return column < columnCount ? column : -1;
}

Qt::SortOrder CKAVOROView::sortDirection() const {
    return m_details->header().sortIndicatorOrder();
}

void CKAVOROView::fillFilterMenu(QMenu* menu, Column column) {
    const QString chosen = m_rows.filterColumn() == column ? m_rows.filterCategory() : QString();
    for (const QString& category : m_rows.filterCategories(column)) {
        // A single "&" would mark a shortcut letter in a menu and disappear from the title.
        QAction* item = menu->addAction(EntryCategories::title(category).replace("&", "&&"));
        item->setCheckable(true);
        item->setChecked(category == chosen);
        // Choosing the ticked category again passes an empty one, which ends the filter.
        connect(item, &QAction::triggered, this,
                [this, column, category, chosen] { filter(column, category == chosen ? QString() : category); });
    }
}

void CKAVOROView::showFilterMenu(Column column, const QPoint& place) {
    // It opens again after a choice, so that one category after the other can be looked at.
    for (bool again = true; again;) {
        QMenu menu(this);
        fillFilterMenu(&menu, column);
        // Ends when there is nothing to offer, when the menu is left without a choice, or when the
        // choice has removed the filter. The menu is built anew each time, so its tick is up to
        // date.
        again = !menu.isEmpty() && RunMenu(menu, place) && !m_rows.filterCategory().isEmpty();
    }
}

// Stores the selection before rows disappear and restores it on those that remain. Both headers
// get the sign of the filtered column, or -1 for none.
void CKAVOROView::filter(Column column, const QString& category) {
    storeSelection();
    m_filling = true;
    m_rows.setFilter(column, category);
    m_filling = false;
    for (EntryHeader* header : {&m_details->header(), &m_grid->header()}) {
        header->setFiltered(category.isEmpty() ? -1 : static_cast<int>(column));
    }
    restoreSelection();
}

void CKAVOROView::resizeEvent(QResizeEvent* event) {
    QStackedWidget::resizeEvent(event);
    fitNameColumn();
    placeHint();
}

void CKAVOROView::changeEvent(QEvent* event) {
    QStackedWidget::changeEvent(event);
    // Colours worked out for the old palette or style would otherwise stay in use.
    if (event->type() == QEvent::PaletteChange || event->type() == QEvent::StyleChange) applyColours();
}
