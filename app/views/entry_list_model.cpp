/*
 * Presents one folder of an archive as a table, where m_rows turns a view's row into an entry
 * number. show and setFilter go through refill, which resets the model with the rows in a first
 * order and then sorts them if a column is set. Long lists are sorted on a worker thread, and
 * m_request tells whether a result is still wanted when it comes back. A new order of the same
 * rows goes through takeOrder, which moves the persistent indexes along. Filtering keeps the
 * folders ahead of the files.
 */
#include "app/views/entry_list_model.h"

#include <QGuiApplication>
#include <QPalette>
#include <QSize>
#include <algorithm>
#include <filesystem>

#include "app/views/column_filter.h"
#include "app/views/entry_texts.h"
#include "app/widgets/file_types.h"
#include "common/look/text.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace {

constexpr size_t sortedAtOnce = 20000;  // rows that are in order before anybody notices

// Keeps numbers, which end at the right edge, apart from the next column's text.
const QString numberMargin = QString(2, QChar(0x2002));

// The rows in the order asked for, and the order by name they were made from, which is kept for
// the next sort.
struct SortedRows {
    std::vector<uint32_t> rows;
    std::shared_ptr<const std::vector<uint32_t>> byName;
};

SortedRows sortRows(const ArcEntryMap& entries, std::vector<uint32_t> rows,
                    std::shared_ptr<const std::vector<uint32_t>> byName, Column column, bool ascending,
                    ArchiveTypeCode type) {
    // The order by name is the start for sorting by whichever column. When it is given, the rows
    // handed in are ignored, so it must hold the same entries; refill drops it for that reason.
    if (!byName) {
        SortByName(entries, rows);
        byName = std::make_shared<const std::vector<uint32_t>>(std::move(rows));
    }
    // Copied, since the kept order must survive the sorting and reversing below.
    SortedRows result{*byName, byName};
    SortByColumn(entries, result.rows, column, type);
    if (!ascending) std::reverse(result.rows.begin(), result.rows.end());
    return result;
}

bool isNumber(Column column) {
    return column == Column::Size || column == Column::PackedSize || column == Column::Ratio || column == Column::Crc;
}

}  // namespace

EntryListModel::EntryListModel(QObject* parent)
    : QAbstractTableModel(parent),
      m_entries(std::make_shared<ArcEntryMap>()),
      m_folderIcon(ColourIcon("folder")),
      m_largeFolderIcon(ColourIcon("folder", true)) {
    // With one thread the sorts run one after the other.
    m_pool.setMaxThreadCount(1);
}

void EntryListModel::setArchive(const ArcFile& archive) {
    m_archive = archive;
    emit headerDataChanged(Qt::Horizontal, 0, ::columnCount - 1);
}

void EntryListModel::show(std::shared_ptr<const ArcEntryMap> entries, uint32_t folder) {
    // Must not be null, as the rows are read from it at once. A sort still running holds the
    // former entries by its own pointer.
    m_entries = std::move(entries);
    m_folder = folder;
    m_filterCategory.clear();
    refill();
}

void EntryListModel::setFilter(Column column, const QString& category) {
    m_filterColumn = column;
    m_filterCategory = category;
    refill();
}

void EntryListModel::refill() {
    beginResetModel();
    // Belongs to the former rows; a sort starting from it would bring them back.
    m_byName.reset();
    m_rows = m_column < 0 ? unsortedRows() : filteredRows();
    m_sorting = false;
    // Makes a sort still under way outdated, so its result is dropped on arrival.
    ++m_request;
    endResetModel();
    // After the reset has ended, as a short list is sorted at once and takeOrder announces a
    // layout change, which must not fall inside a reset.
    if (m_column >= 0) startSorting();
}

std::vector<uint32_t> EntryListModel::folderRows() const {
    const auto children = m_entries->size() ? m_entries->children(m_folder) : std::span<const uint32_t>();
    return {children.begin(), children.end()};
}

std::vector<uint32_t> EntryListModel::filteredRows() const {
    std::vector<uint32_t> rows = folderRows();
    if (!m_filterCategory.isEmpty()) {
        const EntryCategories categories(*m_entries, m_filterColumn, m_archive.type);
        std::erase_if(rows, [&](uint32_t row) { return categories.of(row) != m_filterCategory; });
    }
    // Stable, so that folders and files each keep the order they have in the archive.
    std::stable_partition(rows.begin(), rows.end(), [this](uint32_t row) { return IsFolder((*m_entries)[row]); });
    return rows;
}

std::vector<uint32_t> EntryListModel::unsortedRows() const {
    std::vector<uint32_t> rows = filteredRows();
    // Relies on filteredRows having put the folders first. They are then sorted by name and
    // written back to the same places, while the files stay in the archive's order.
    const auto files = std::ranges::partition_point(rows, [this](uint32_t row) { return m_entries->isFolder(row); });
    std::vector<uint32_t> folders(rows.begin(), files);
    SortByName(*m_entries, folders);
    std::ranges::copy(folders, rows.begin());
    return rows;
}

std::vector<QString> EntryListModel::filterCategories(Column column) const {
    // Asks the unfiltered rows, so the other categories can still be chosen while a filter is on.
    return EntryCategories(*m_entries, column, m_archive.type).among(folderRows());
}

bool EntryListModel::mayFilter(Column column) const {
    const EntryCategories categories(*m_entries, column, m_archive.type);
    return std::ranges::any_of(folderRows(), [&](uint32_t row) { return !categories.of(row).isEmpty(); });
}

// Pale when the entry is cut.
QIcon EntryListModel::icon(int row, bool large) const {
    const QIcon usual = kindIcon(row, large);
    // The mark is looked up by entry number, not by row, so it holds in whatever order the rows
    // are.
    if (!(m_entries->marks[entry(row)] & MarkCut)) return usual;
    constexpr int edge = 48;
    return QIcon(usual.pixmap(QSize(edge, edge), 1, QIcon::Disabled));
}

QIcon EntryListModel::kindIcon(int row, bool large) const {
    const uint32_t number = entry(row);
    const ArcEntry& facts = (*m_entries)[number];
    const QIcon& folder = large ? m_largeFolderIcon : m_folderIcon;
    if (IsFolder(facts)) return IsLink(facts) ? LinkIcon(folder) : folder;  // on a site a link may be a folder
    if (IsLink(facts))
        return LinkIcon(leadsToFolder(number) ? folder : FileTypeIcon(m_entries->linkTarget(number), large));
    const std::string_view name = m_entries->name(number);
    const QIcon icon = FileTypeIcon(name, large);
    const bool isShortcut = MatchAnyPattern(name, "*.lnk;*.url");
    return isShortcut && !icon.isNull() ? LinkIcon(icon) : icon;
}

// Only the archive's own entries tell; what lies on the disk has nothing to do with it.
bool EntryListModel::leadsToFolder(uint32_t link) const {
    if ((*m_entries)[link].kind & EntryFolderLink) return true;
    if (!(*m_entries)[link].linkAt) return false;
    // A link a/b/link to ../c becomes a/b/../c and then a/c, which is looked up among the entries.
    // A target that is not found counts as no folder.
    const std::filesystem::path above = std::filesystem::path(m_entries->path(link)).parent_path();
    const std::string target = (above / m_entries->linkTarget(link)).lexically_normal();
    const uint32_t found = m_entries->find(WithoutSlash(target));
    return found != ArcEntryMap::None && m_entries->isFolder(found);
}

int EntryListModel::rowOf(uint32_t entry) const {
    // Goes through the rows one by one; -1 means that the entry is not shown, for example because
    // of the filter.
    const auto found = std::find(m_rows.begin(), m_rows.end(), entry);
    return found == m_rows.end() ? -1 : static_cast<int>(found - m_rows.begin());
}

int EntryListModel::rowCount(const QModelIndex& parent) const {
    return parent.isValid() ? 0 : static_cast<int>(m_rows.size());
}

int EntryListModel::columnCount(const QModelIndex& parent) const {
    return parent.isValid() ? 0 : ::columnCount;
}

QVariant EntryListModel::data(const QModelIndex& index, int role) const {
    if (!index.isValid()) return {};  // views ask for the current entry without looking whether there is one
    const int row = index.row();
    const auto column = static_cast<Column>(index.column());
    if (role == Qt::DisplayRole) return isNumber(column) ? text(row, column) + numberMargin : text(row, column);
    if (role == Qt::TextAlignmentRole && isNumber(column)) return int(Qt::AlignRight | Qt::AlignVCenter);
    if (role == Qt::ForegroundRole) {
        // Comes before the entry's own colour, so a cut entry looks pale whatever its colour.
        if (m_entries->marks[entry(row)] & MarkCut) return QGuiApplication::palette().color(QPalette::PlaceholderText);
        const QColor colour = m_colours.textOf(*m_entries, entry(row));
        return colour.isValid() ? QVariant(colour) : QVariant();
    }
    if (role == Qt::ToolTipRole && !GetProfileInt({"Settings", "NotShowToolTip"})) {
        return PlainTip(EntryTip(*m_entries, entry(row), m_archive.type));
    }
    if (column != Column::Name) return {};
    if (role == Qt::SizeHintRole) return QSize(0, m_rowHeight);
    if (role == Qt::DecorationRole) return icon(row, false);
    return {};
}

QModelIndexList EntryListModel::match(const QModelIndex& start, int role, const QVariant& value, int hits,
                                      Qt::MatchFlags flags) const {
    // Typing in a view asks for a single hit by the shown text. That case is answered here without
    // making a whole QString of each name; other searches go the usual way.
    if (role != Qt::DisplayRole || hits != 1) return QAbstractTableModel::match(start, role, value, hits, flags);
    const QString typed = value.toString();
    const int count = rowCount();
    for (int i = 0; i < count; ++i) {
        // Wraps round at the end: from row 8 of 10 it tries 8, 9, 0, 1 and so on. An empty list
        // does not enter the loop, so nothing is divided by zero.
        const int row = (start.row() + i) % count;
        const std::string_view name = m_entries->name(entry(row));
        // Letters never take more than four bytes, so the start of a long name tells enough.
        if (ToQString(name.substr(0, static_cast<size_t>(typed.size()) * 4)).startsWith(typed, Qt::CaseInsensitive)) {
            return {index(row, start.column())};
        }
    }
    return {};
}

QVariant EntryListModel::headerData(int section, Qt::Orientation orientation, int role) const {
    if (orientation != Qt::Horizontal) return {};
    const auto column = static_cast<Column>(section);
    // The same margin as in the cells, so that titles of numbers end where the numbers do.
    if (role == Qt::DisplayRole) return isNumber(column) ? title(column) + numberMargin : title(column);
    if (role == Qt::TextAlignmentRole) {
        return int((isNumber(column) ? Qt::AlignRight : Qt::AlignLeft) | Qt::AlignVCenter);
    }
    // A click on another column keeps the direction; on the same one it goes up, down and back to the archive's order.
    if (role == Qt::InitialSortOrderRole && m_column >= 0 && section != m_column)
        return int(m_ascending ? Qt::AscendingOrder : Qt::DescendingOrder);
    return {};
}

void EntryListModel::sort(int column, Qt::SortOrder order) {
    m_column = column;
    m_ascending = order == Qt::AscendingOrder;
    // Raised before startSorting, which gives the new number to its sort. A negative column means
    // the archive's order, with the folders by name.
    ++m_request;
    m_sorting = false;
    if (column < 0)
        takeOrder(unsortedRows());
    else
        startSorting();
}

void EntryListModel::startSorting() {
    const auto column = static_cast<Column>(m_column);
    if (m_rows.size() <= sortedAtOnce) {
        SortedRows result = sortRows(*m_entries, filteredRows(), m_byName, column, m_ascending, m_archive.type);
        m_byName = result.byName;
        takeOrder(std::move(result.rows));
        return;
    }
    m_sorting = true;
    // The worker gets copies and a shared pointer to the entries, so it reads no member that may
    // change meanwhile. It uses the model as the target of invokeMethod, which runs the last part
    // in the model's own thread.
    m_pool.start([this, request = m_request, entries = m_entries, rows = filteredRows(), byName = m_byName, column,
                  ascending = m_ascending, type = m_archive.type]() mutable {
        auto result =
            std::make_shared<SortedRows>(sortRows(*entries, std::move(rows), byName, column, ascending, type));
        QMetaObject::invokeMethod(this, [this, request, result] {
            // If sort 5 is still running when another column is clicked, m_request becomes 6 and
            // the result of 5 is dropped here.
            if (request != m_request) return;
            m_sorting = false;
            m_byName = result->byName;
            takeOrder(std::move(result->rows));
        });
    });
}

// Selection and focus stay with their entries.
void EntryListModel::takeOrder(std::vector<uint32_t> rows) {
    emit reordering();
    emit layoutAboutToBeChanged({}, VerticalSortHint);
    // Read after layoutAboutToBeChanged, as views may make persistent indexes in answer to it.
    const QModelIndexList old = persistentIndexList();
    std::vector<uint32_t> places;
    if (!old.isEmpty()) {
        places.resize(m_entries->size());
        // Turns the order round, from entry number to new row: with rows 3, 7 the place of entry 7
        // is 1. Each index then finds its row without a search. The new rows must hold the same
        // entries as the old.
        for (size_t i = 0; i < rows.size(); ++i) places[rows[i]] = static_cast<uint32_t>(i);
    }
    QModelIndexList moved;
    moved.reserve(old.size());
    for (const QModelIndex& was : old) {
        moved.push_back(index(static_cast<int>(places[entry(was.row())]), was.column()));
    }
    // Not before the loop above, which still reads the old rows through entry.
    m_rows = std::move(rows);
    changePersistentIndexList(old, moved);
    emit layoutChanged({}, VerticalSortHint);
    emit sorted();
}
