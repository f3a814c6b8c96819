/*
 * Shows the folders of an archive as a tree and tells the rest of the program, by signals, which
 * folder is to be opened, dragged or renamed. A change of the current row leads to openCurrent,
 * which emits folderOpened, unless one of three flags holds it back: m_following while code moves
 * the row, m_running while an arrow key is down, m_pressed while the mouse button is. What was
 * held back is made up for on release, or earlier by openHeld. showArchive has to come first,
 * since the marks of open folders live in the entry map it stores. Large branches are opened from
 * the queue m_toOpen in slices, which stopOpening ends.
 */
#include "app/views/folder_tree.h"

#include <QElapsedTimer>
#include <QHeaderView>
#include <QHelpEvent>
#include <QIcon>
#include <QKeyEvent>
#include <QPixmap>
#include <QStyledItemDelegate>
#include <QTimer>
#include <QToolTip>
#include <algorithm>
#include <filesystem>
#include <system_error>
#include <unordered_map>
#include <utility>

#include "app/views/columns.h"
#include "app/views/drop_area.h"
#include "app/views/entry_colours.h"
#include "app/views/entry_texts.h"
#include "app/views/name_field.h"
#include "app/views/right_drag.h"
#include "app/views/row_look.h"
#include "common/look/controls.h"
#include "common/look/icon_picture.h"
#include "common/look/text.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace {

// That of a self-extractor; null for other archives.
QIcon ownIconOf(const std::string& archive) {
    constexpr int edge = 64;
    // The file is read only when its name ends in .exe. A file without icons gives a null picture
    // and so a null icon, which leaves the usual one in place.
    const auto icons = WildcardMatch(archive, "*.exe") ? ReadIconGroupByIndex(archive, 0) : std::nullopt;
    const QImage picture = icons ? IconPicture(*icons, edge) : QImage();
    return picture.isNull() ? QIcon() : QIcon(QPixmap::fromImage(picture));
}

// Left and Right do not count: the folder they lead to is opened at once, not on release.
bool isArrow(const QKeyEvent& key) {
    return key.key() == Qt::Key_Up || key.key() == Qt::Key_Down;
}

// The top node stands for the archive file, and shows what only that file can tell.
class FolderPainter : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    void setArchive(const ArcFile& archive) {
        const bool isFile = !archive.path.empty() && archive.type != ArchiveTypeCode::Ftp;
        // Read once for each state of the file: when its tab is shown again, the disk may be dead.
        auto& [state, icon] = m_known[archive.path];
        // The exchange stores the new stamp and yields the old one, so the icon is read again just
        // when the two differ. For anything but a file the condition ends before the exchange and
        // leaves the remembered state untouched.
        if (isFile && std::exchange(state, archive.stamp) != archive.stamp) icon = ownIconOf(archive.path);
        m_ownIcon = icon;
        m_isReadOnly = isFile && archive.access == Access::ReadOnly;
        m_isHidden = isFile && std::filesystem::path(archive.path).filename().native().starts_with('.');
    }

protected:
    void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override {
        QStyledItemDelegate::initStyleOption(option, index);
        ApplyRowLook(*option);
        if (index.parent().isValid()) return;
        if (!m_ownIcon.isNull()) option->icon = m_ownIcon;
        if (!m_isReadOnly && !m_isHidden) return;
        const EntryColours colours = EntryColours::stored();
        // An archive that is both read-only and hidden gets the read-only colour.
        option->palette.setColor(QPalette::Text, m_isReadOnly ? colours.readOnly : colours.hidden);
    }

private:
    std::unordered_map<std::string, std::pair<FileStamp, QIcon>> m_known;
    QIcon m_ownIcon;
    bool m_isReadOnly = false, m_isHidden = false;
};

}  // namespace

CKAVOROTree::CKAVOROTree(QWidget* parent) : QTreeView(parent) {
    setModel(&m_folders);
    setItemDelegate(new FolderPainter(this));
    setAccessibleName("フォルダツリー");
    setHeaderHidden(true);
    setUniformRowHeights(true);
    setEditTriggers(NoEditTriggers);
    setContextMenuPolicy(Qt::CustomContextMenu);
    setFrameShape(NoFrame);
    setIconSize(QSize(20, 20));
    // Together with the icon size this decides where a row's text begins; labelOf takes the icon's
    // width into account, and visualRect the indentation.
    setIndentation(16);
    // Long names make the tree wider than its pane instead of being cut.
    header()->setStretchLastSection(false);
    header()->setSectionResizeMode(QHeaderView::ResizeToContents);
    connect(this, &QTreeView::expanded, this, [this](const QModelIndex& index) { markOpened(index, true); });
    connect(this, &QTreeView::collapsed, this, [this](const QModelIndex& index) {
        markOpened(index, false);
        // Commands would mean a folder that nobody sees marked any more.
        QModelIndex above = currentIndex();
        while (above.isValid() && above != index) above = above.parent();
        if (above.isValid()) setCurrentIndex(index);
    });
    // Has to follow setModel, which gives the view a new selection model; a connection made before
    // would listen to the old one.
    connect(selectionModel(), &QItemSelectionModel::currentChanged, this, [this] {
        if (!m_following && !m_running && !m_pressed) openCurrent();
    });
    auto* drag = new DragStart(*this, [this](const QModelIndex& index) { return visualRect(index); });
    connect(drag, &DragStart::started, this, [this] {
        // The button went down on this folder in order to drag it, so the end of the press must
        // not open it as well.
        m_pressed = false;
        emit dragStarted(m_folders.folder(currentIndex()));
    });
    auto* rightDrag = new RightDrag(*viewport(), [this](const QPoint& place) { return indexAt(place).isValid(); });
    connect(rightDrag, &RightDrag::started, this, [this](const QPoint& place) {
        // The folder is looked up by place because a right press does not change the current row.
        const uint32_t folder = m_folders.folder(indexAt(place));
        if (folder == ArcEntryMap::None)
            emit archiveDragStarted();
        else
            emit dragStarted(folder);
    });
    connect(new SlowClick(*this, [this](const QModelIndex& index) { return labelOf(index); }), &SlowClick::clicked,
            this, [this] {
                // Where pointing already selects, a slow second click is no sign that a new name
                // is wanted.
                if (!GetProfileInt({"Option", "PointClick"})) emit renameWanted();
            });
    connect(this, &QTreeView::clicked, this, [this](const QModelIndex& index) {
        if (GetProfileInt({"Option", "PointClick"}) && GetProfileInt({"Option", "OpenSingleClick"})) expand(index);
        if (m_folders.folder(index) == ArcEntryMap::None) tellTotals();
    });
}

void CKAVOROTree::takeDrops(DropTaker& taker) {
    new DropArea(
        *this, taker, [this](const QModelIndex& index) { return std::optional(m_folders.folder(index)); },
        [this] { return m_folders.folder(currentIndex()); });
}

void CKAVOROTree::openCurrent() {
    if (currentIndex().isValid()) emit folderOpened(m_folders.folder(currentIndex()));
}

// Open folders are marks of their entries, so they outlive a new listing.
void CKAVOROTree::markOpened(const QModelIndex& index, bool opened) {
    const uint32_t folder = m_folders.folder(index);
    if (folder == ArcEntryMap::None) return;
    uint8_t& mark = m_entries->marks[folder];
    mark = static_cast<uint8_t>(opened ? mark | MarkOpened : mark & ~MarkOpened);
}

void CKAVOROTree::showArchive(std::shared_ptr<ArcEntryMap> entries, const QString& name, const ArcFile& archive,
                              const std::string& shownPath) {
    m_entries = std::move(entries);
    m_archive = archive;
    m_shownPath = shownPath;
    // The queue holds entry numbers of the former map, which would mean other folders in the new
    // one.
    stopOpening();
    // Filling the model can change the current row, and that must not be taken for the user
    // opening a folder.
    m_following = true;
    m_folders.readColours();
    static_cast<FolderPainter*>(itemDelegate())->setArchive(archive);
    const bool isSite = archive.type == ArchiveTypeCode::Ftp;
    m_folders.show(m_entries, isSite ? ToQString(archive.path) : name, isSite);
    m_following = false;
    if (name.isEmpty()) return;
    // A site is left out here and gets back just the folders that were marked open.
    if (!isSite && GetProfileInt({"Option", "OpenTree"})) return expandAll();
    expand(m_folders.index(0, 0));
    for (uint32_t entry = 0; entry < m_entries->marks.size(); ++entry) {
        if (m_entries->marks[entry] & MarkOpened) expand(m_folders.indexOf(entry));
    }
}

// Follows a folder that was opened elsewhere, so folderOpened is not emitted for it. A folder the
// tree does not have leaves everything as it was. scrollTo also expands closed parents, which
// marks them as opened.
void CKAVOROTree::showFolder(uint32_t folder) {
    const QModelIndex index = m_folders.indexOf(folder);
    if (!index.isValid()) return;
    m_following = true;
    setCurrentIndex(index);
    scrollTo(index);
    m_following = false;
}

// Behind the icon, as wide as the text.
QRect CKAVOROTree::labelOf(const QModelIndex& index) const {
    // With icons 20 wide the left edge moves by 24: a row 200 wide leaves 176. A text of 80 then
    // gives a label of 84, while one of 300 is held to 176.
    QRect label = visualRect(index).adjusted(iconSize().width() + 4, 0, 0, 0);
    const int text = fontMetrics().horizontalAdvance(index.data().toString()) + 4;
    label.setWidth(std::min(label.width(), text));
    return label;
}

void CKAVOROTree::editName(uint32_t folder, const QString& typed) {
    // Persistent, because the field asks for its place later, when rows may have moved or gone. A
    // row that is gone gives an empty rectangle.
    const QPersistentModelIndex index = m_folders.indexOf(folder);
    if (!index.isValid()) return;
    scrollTo(index);
    const std::string name =
        folder == ArcEntryMap::None ? std::filesystem::path(m_archive.path).filename() : m_entries->name(folder);
    const auto place = [this, index] { return index.isValid() ? labelOf(index) : QRect(); };
    // A null text means that nothing was typed yet and the present name is offered; an empty one
    // that is not null is kept as typed.
    auto* field = new NameField(*this, place, typed.isNull() ? ToQString(name) : typed,
                                folder == ArcEntryMap::None ? NameField::Stem : NameField::Whole);
    connect(field, &NameField::entered, this, [this, folder](const QString& name) { emit nameEntered(folder, name); });
}

bool CKAVOROTree::isBranchOpen() const {
    // The archive's own node is always open: its folders tell.
    const QModelIndex index = currentIndex();
    const bool isTop = m_folders.folder(index) == ArcEntryMap::None;
    // Without subfolders the index of the first child is invalid, and the answer is no.
    return isExpanded(isTop ? m_folders.index(0, 0, index) : index);
}

void CKAVOROTree::toggleBranch() {
    toggleBelow(currentIndex());
}

void CKAVOROTree::toggleBelow(const QModelIndex& index) {
    if (!m_folders.hasChildren(index) || m_archive.type == ArchiveTypeCode::Ftp) return;
    const bool isTop = m_folders.folder(index) == ArcEntryMap::None;
    const bool isOpen = isExpanded(isTop ? m_folders.index(0, 0, index) : index);
    m_following = true;  // closing a folder must not lead the list elsewhere
    // Also needed before closing, or a slice still waiting would open folders again.
    stopOpening();
    if (!isOpen) {
        m_toOpen = {m_folders.folder(index)};
        openMore();
    } else {
        scheduleDelayedItemsLayout();  // once, not for every folder
        // The top node itself stays open; just the folders below it are closed.
        if (!isTop) collapse(index);
        collapseBelow(index);
    }
    m_following = false;
    // Closing may have moved the current row while signals were held back, so the list is told
    // once, at the end.
    if (isOpen) openCurrent();
    scrollTo(index);
}

// Works level by level: if the top holds A and B, and A holds A1, the queue goes from the top to
// A, B and then to B, A1. Folders without subfolders are not queued. The time is checked between
// folders, so a single large one may exceed the slice.
void CKAVOROTree::openMore() {
    constexpr int slice = 100;  // milliseconds, after which keys are heard again
    QElapsedTimer running;
    running.start();
    while (!m_toOpen.empty() && !running.hasExpired(slice)) {
        const QModelIndex index = m_folders.indexOf(m_toOpen.front());
        m_toOpen.pop_front();
        scheduleDelayedItemsLayout();  // once, not for every folder
        expand(index);
        for (int row = 0; row < m_folders.rowCount(index); ++row) {
            const QModelIndex child = m_folders.index(row, 0, index);
            if (m_folders.hasChildren(child)) m_toOpen.push_back(m_folders.folder(child));
        }
    }
    if (!m_toOpen.empty()) QTimer::singleShot(0, this, &CKAVOROTree::openMore);
}

// True if folders were still waiting. A timer that is already set then finds an empty queue and
// does nothing, unless a new branch was queued meanwhile.
bool CKAVOROTree::stopOpening() {
    return !std::exchange(m_toOpen, {}).empty();
}

void CKAVOROTree::collapseBelow(const QModelIndex& index) {
    for (int row = 0; row < m_folders.rowCount(index); ++row) {
        const QModelIndex child = m_folders.index(row, 0, index);
        // A closed folder is not entered, so folders open inside it keep their state.
        if (!isExpanded(child)) continue;
        collapse(child);
        collapseBelow(child);
    }
}

void CKAVOROTree::tellTotals() {
    const ListTotals totals = m_entries && m_entries->size() ? m_entries->totals(ArcEntryMap::None) : ListTotals{};
    if (totals.size || totals.packedSize) emit statusTextWanted(ArchiveTotalsText(totals));
}

void CKAVOROTree::keyPressEvent(QKeyEvent* event) {
    if (event->matches(QKeySequence::Copy)) return event->ignore();  // the view would copy the name as text
    // Set before the view handles the key, because the current row changes in there. Running
    // through the tree thus opens just the folder where the key is let go.
    m_running = isArrow(*event);
    QTreeView::keyPressEvent(event);
}

void CKAVOROTree::keyReleaseEvent(QKeyEvent* event) {
    QTreeView::keyReleaseEvent(event);
    // Some platforms send a release for each repeat of a held key; those leave the flag set.
    if (!event->isAutoRepeat() && std::exchange(m_running, false)) openCurrent();
}

void CKAVOROTree::mousePressEvent(QMouseEvent* event) {
    const QModelIndex index = indexAt(event->pos());
    // The rectangle of a row begins behind its indentation, so a place further left is that of the
    // arrow.
    const bool onArrow = index.isValid() && event->pos().x() < visualRect(index).left();
    if (onArrow && event->modifiers() == Qt::ControlModifier) return toggleBelow(index);
    if (event->button() == Qt::RightButton) return;  // for a menu or a drag; the list stays where it is
    const QModelIndex before = currentIndex();
    m_pressed = event->button() == Qt::LeftButton;
    QTreeView::mousePressEvent(event);
    // Set before the view's own handling to hold back the signal, and kept afterwards only if the
    // row changed: a click on the current folder does not open it again.
    m_pressed = m_pressed && currentIndex() != before;
    if (!index.isValid()) tellTotals();
}

void CKAVOROTree::mouseReleaseEvent(QMouseEvent* event) {
    QTreeView::mouseReleaseEvent(event);
    if (std::exchange(m_pressed, false)) NameField::afterTyping(*this, [this] { openCurrent(); });
}

// For whatever comes before the key or the mouse is released, and means the folder that is marked here.
void CKAVOROTree::openHeld() {
    // Both flags are cleared in statements of their own; inside the condition below, the second
    // would be skipped whenever the first is true.
    const bool wasPressed = std::exchange(m_pressed, false), wasRunning = std::exchange(m_running, false);
    if (wasPressed || wasRunning) openCurrent();
}

// Each key is offered here before it becomes a command. One that is held with the mouse only says what a drag does.
bool CKAVOROTree::event(QEvent* event) {
    if (event->type() == QEvent::ShortcutOverride) {
        const auto& key = *static_cast<QKeyEvent*>(event);
        // The range covers Shift, Control, Meta and Alt.
        const bool isModifier = key.key() >= Qt::Key_Shift && key.key() <= Qt::Key_Alt;
        if (!isArrow(key) && !isModifier) openHeld();
    }
    return QTreeView::event(event);
}

// A message that comes up while the mouse is held takes its release: the folder was clicked all the same.
void CKAVOROTree::focusOutEvent(QFocusEvent* event) {
    QTreeView::focusOutEvent(event);
    openHeld();
}

void CKAVOROTree::hideEvent(QHideEvent* event) {
    QTreeView::hideEvent(event);
    // A spontaneous event comes from the window system, as when the window is minimized, and does
    // not mean that the tree was put away.
    if (!event->spontaneous()) emit hidden();
}

void CKAVOROTree::changeEvent(QEvent* event) {
    QTreeView::changeEvent(event);
    if (event->type() == QEvent::PaletteChange || event->type() == QEvent::StyleChange) m_folders.readColours();
}

void CKAVOROTree::resizeEvent(QResizeEvent* event) {
    QTreeView::resizeEvent(event);
    // The column is at least as wide as the pane and grows with its contents: in a pane of 240,
    // names needing 180 give 240, and names needing 400 give 400 and a scroll bar.
    header()->setMinimumSectionSize(viewport()->width());
}

bool CKAVOROTree::viewportEvent(QEvent* event) {
    if (event->type() != QEvent::ToolTip || !m_entries) return QTreeView::viewportEvent(event);
    const auto* help = static_cast<QHelpEvent*>(event);
    const QModelIndex index = indexAt(help->pos());
    if (!index.isValid() || m_folders.folder(index) != ArcEntryMap::None) return QTreeView::viewportEvent(event);
    if (!GetProfileInt({"Settings", "NotShowToolTip"})) {
        QToolTip::showText(help->globalPos(), PlainTip(ArchiveTip(m_archive, m_shownPath, *m_entries)), viewport(),
                           visualRect(index));
    }
    // Handled even when the tip is switched off, so that the view shows none of its own for the
    // top node.
    return true;
}
