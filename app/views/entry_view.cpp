#include "app/views/entry_view.h"

#include <QEvent>
#include <QHeaderView>
#include <QPainter>
#include <algorithm>

#include "common/look/text.h"
#include "common/settings/profile.h"
#include "common/text/sizes.h"

namespace {

std::string widthName(int column) { return "Column(" + std::to_string(column + 1) + ")"; }

// Adds air above and below the text.
int heightOfRows(const QWidget& view) { return std::max(view.fontMetrics().height() + 10, 26); }

QFont listFont(QFont font) {
    const std::string family = GetProfileString("Fonts", "FontName");
    if (!family.empty()) font.setFamily(ToQString(family));
    if (HasProfileValue("Fonts", "FontPoint")) {
        const auto points = static_cast<int>(GetProfileInt("Fonts", "FontPoint"));
        font.setPointSize(points > 0 ? points : 9);
    }
    if (HasProfileValue("Fonts", "Bold")) font.setBold(GetProfileInt("Fonts", "Bold") >= 700);
    font.setItalic(GetProfileInt("Fonts", "Italic") != 0);
    return font;
}

}  // namespace

CKAVOROView::CKAVOROView(QWidget* parent)
    : QTreeView(parent), m_nameFollowsWindow(!HasProfileValue("Column", "Column(1)")) {
    setFont(listFont(font()));
    setModel(&m_rows);
    setRootIsDecorated(false);
    setItemsExpandable(false);
    setUniformRowHeights(true);
    setAllColumnsShowFocus(true);
    setTextElideMode(Qt::ElideMiddle);  // keeps the extension in view
    setSelectionMode(ExtendedSelection);
    setEditTriggers(NoEditTriggers);
    setContextMenuPolicy(Qt::CustomContextMenu);
    setFrameShape(NoFrame);
    m_rows.setRowHeight(heightOfRows(*this));
    setIconSize(QSize(20, 20));

    header()->setSectionsMovable(true);
    header()->setStretchLastSection(false);
    header()->setSortIndicatorClearable(true);
    header()->setSortIndicator(-1, Qt::AscendingOrder);
    setSortingEnabled(true);
    placeColumns();

    connect(this, &QTreeView::activated, this, [this](const QModelIndex& index) {
        emit entryOpened(m_rows.entry(index.row()));
    });
    connect(selectionModel(), &QItemSelectionModel::selectionChanged, this,
            [this] { emit selectionTextChanged(selectionText()); });
    connect(header(), &QHeaderView::sectionResized, this, [this](int column) {
        if (column == 0 && header()->underMouse()) m_nameFollowsWindow = false;
    });
}

void CKAVOROView::showFolder(std::shared_ptr<ArcEntryMap> entries, uint32_t folder) {
    m_entries = std::move(entries);
    m_rows.show(m_entries, folder);
    if (m_rows.rowCount() > 0) selectionModel()->setCurrentIndex(m_rows.index(0, 0), QItemSelectionModel::NoUpdate);
    scrollToTop();
    emit selectionTextChanged({});  // a new folder has no selection, and the views tell no change of it
}

void CKAVOROView::storeSelection() {
    if (!m_entries) return;
    for (uint8_t& mark : m_entries->marks) mark &= static_cast<uint8_t>(~MarkSelected);
    for (uint32_t entry : selectedEntries()) m_entries->marks[entry] |= MarkSelected;
}

void CKAVOROView::restoreSelection() {
    QItemSelection selection;
    const int rows = m_rows.rowCount();
    const auto isMarked = [this](int row) { return (m_entries->marks[m_rows.entry(row)] & MarkSelected) != 0; };
    for (int first = 0; first < rows; ++first) {
        if (!isMarked(first)) continue;
        int last = first;
        while (last + 1 < rows && isMarked(last + 1)) ++last;
        selection.select(m_rows.index(first, 0), m_rows.index(last, columnCount - 1));
        first = last;
    }
    selectionModel()->select(selection, QItemSelectionModel::ClearAndSelect);
}

void CKAVOROView::selectEntry(uint32_t entry) {
    const int row = m_rows.rowOf(entry);
    if (row >= 0) setCurrentIndex(m_rows.index(row, 0));
}

std::vector<uint32_t> CKAVOROView::selectedEntries() const {
    std::vector<uint32_t> entries;
    for (const QItemSelectionRange& range : selectionModel()->selection()) {
        for (int row = range.top(); row <= range.bottom(); ++row) entries.push_back(m_rows.entry(row));
    }
    return entries;
}

void CKAVOROView::sortBy(int column, Qt::SortOrder order) { header()->setSortIndicator(column, order); }

int CKAVOROView::sortColumn() const { return header()->sortIndicatorSection() < columnCount ? header()->sortIndicatorSection() : -1; }

Qt::SortOrder CKAVOROView::sortDirection() const { return header()->sortIndicatorOrder(); }

void CKAVOROView::invertSelection() {
    const int rows = m_rows.rowCount();
    if (rows == 0) return;
    const QItemSelection all(m_rows.index(0, 0), m_rows.index(rows - 1, columnCount - 1));
    selectionModel()->select(all, QItemSelectionModel::Toggle);
}

void CKAVOROView::setPlaceholder(const QString& text) {
    m_placeholder = text;
    viewport()->update();
}

void CKAVOROView::paintEvent(QPaintEvent* event) {
    QTreeView::paintEvent(event);
    if (m_rows.rowCount() > 0 || m_placeholder.isEmpty()) return;
    QPainter painter(viewport());
    QRect picture(0, 0, 64, 64);
    picture.moveCenter(viewport()->rect().center() - QPoint(0, 48));
    painter.setOpacity(0.6);
    QIcon::fromTheme("package-x-generic").paint(&painter, picture);
    painter.setOpacity(1);
    painter.setPen(palette().color(QPalette::PlaceholderText));
    const QRect below = viewport()->rect().adjusted(20, 0, -20, 0);
    painter.drawText(QRect(QPoint(below.left(), picture.bottom() + 16), below.bottomRight()),
                     Qt::AlignHCenter | Qt::AlignTop | Qt::TextWordWrap, m_placeholder);
}

QString CKAVOROView::selectionText() const {
    const std::vector<uint32_t> selected = selectedEntries();
    if (selected.empty()) return {};
    const ArcEntryMap& entries = m_rows.entries();
    if (selected.size() == 1) return ToQString(entries.path(selected.front()));
    uint64_t size = 0, packed = 0;
    for (uint32_t entry : selected) {
        const ArcEntry& facts = entries[entry];
        if (IsFolder(facts)) {
            const ListTotals totals = entries.totals(entry);
            size += totals.size;
            packed += totals.packedSize;
        } else {
            size += static_cast<uint64_t>(std::max<int64_t>(facts.size, 0));
            packed += static_cast<uint64_t>(std::max<int64_t>(facts.packedSize, 0));
        }
    }
    return Tr(Str::SeveralSelectedStatus, selected.size(), FormatThousands(size), FormatThousands(packed));
}

// The stored width, but never less than the column's title and a usual value need.
int CKAVOROView::defaultWidth(Column column) const {
    static constexpr const char* samples[columnCount] = {"", "999,999 KB", "MMMMMMMMMMMMMM", "2026/12/28 23:59:59", "99,999 KB", "100.0%",
                                                         "Deflate", "-SHRG",   "DDDDDDDD", "2026/12/28 23:59:59"};
    const auto number = static_cast<int>(column);
    const int title = fontMetrics().horizontalAdvance(ColumnTitle(column)) + fontMetrics().height() + 10;
    const int value = fontMetrics().horizontalAdvance(samples[number]) + 2 * fontMetrics().averageCharWidth() + 12;
    return std::max({static_cast<int>(GetProfileInt("Column", widthName(number))), title, value});
}

void CKAVOROView::placeColumns() {
    std::string order = GetProfileString("Column", "Order");
    if (order.size() != static_cast<size_t>(GetProfileInt("Column", "Count"))) order = "012345678";
    for (int column = 0; column < columnCount; ++column) {
        const bool stored = HasProfileValue("Column", widthName(column));
        const auto width = static_cast<int>(GetProfileInt("Column", widthName(column)));
        header()->resizeSection(column, stored && width > 0 ? width : defaultWidth(static_cast<Column>(column)));
        header()->setSectionHidden(column, column != 0 && order.find(static_cast<char>('0' + column)) == std::string::npos);
    }
    int place = 0;
    for (char digit : order) {
        if (digit >= '0' && digit <= '9') header()->moveSection(header()->visualIndex(digit - '0'), place++);
    }
}

void CKAVOROView::saveSettings() const {
    std::string order;
    for (int place = 0; place < columnCount; ++place) {
        const int column = header()->logicalIndex(place);
        if (header()->isSectionHidden(column)) continue;
        order += static_cast<char>('0' + column);
        if (column == 0 && m_nameFollowsWindow) continue;
        const bool isDefault = header()->sectionSize(column) == defaultWidth(static_cast<Column>(column));
        if (isDefault && !HasProfileValue("Column", widthName(column))) continue;
        WriteProfileInt("Column", widthName(column), header()->sectionSize(column));
    }
    WriteProfileInt("Column", "Count", static_cast<int64_t>(order.size()));
    WriteProfileString("Column", "Order", order);
}

void CKAVOROView::fitNameColumn() {
    if (!m_nameFollowsWindow) return;
    const int others = header()->length() - header()->sectionSize(0);
    const int character = fontMetrics().horizontalAdvance("0");
    header()->resizeSection(0, std::clamp(viewport()->width() - others, 28 * character, 70 * character));
}

void CKAVOROView::resizeEvent(QResizeEvent* event) {
    QTreeView::resizeEvent(event);
    fitNameColumn();
}

void CKAVOROView::changeEvent(QEvent* event) {
    QTreeView::changeEvent(event);
    if (event->type() == QEvent::FontChange || event->type() == QEvent::StyleChange) m_rows.setRowHeight(heightOfRows(*this));
}
