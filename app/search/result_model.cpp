/*
 * Keeps the hits in the order of their arrival and shows them through a list of numbers, one for
 * each row, that point to their places. Sorting and removing change only these numbers, so a hit
 * keeps its place until the model is cleared. Texts, icons and tips are made from the hit when a
 * view asks for them. To sort, a column is first turned into one integer for each hit, and the row
 * numbers are then ordered by these integers.
 */
#include "app/search/result_model.h"

#include <QColor>
#include <algorithm>
#include <unordered_map>

#include "app/views/columns.h"
#include "app/views/entry_texts.h"
#include "app/widgets/file_types.h"
#include "common/look/text.h"
#include "common/process/parallel.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "common/text/sizes.h"

namespace {

// For each text its rank in natural order; equal texts share one. Hits repeat their names, archives and types a lot, so
// each text is looked at once.
std::vector<int64_t> ranksOf(const std::vector<std::string_view>& texts) {
    std::unordered_map<std::string_view, uint32_t> numbers;
    std::vector<std::string_view> distinct;
    std::vector<int64_t> ranks;
    numbers.reserve(texts.size());
    for (const std::string_view text : texts) {
        // First each text gets the number of its first appearance: b10, b2, b10 become 0, 1, 0.
        // Sorting puts b2 before b10, so number 1 has rank 0 and number 0 has rank 1, and the
        // result is 1, 0, 1.
        const auto [known, isNew] = numbers.try_emplace(text, static_cast<uint32_t>(distinct.size()));
        if (isNew) distinct.push_back(text);
        ranks.push_back(known->second);
    }
    // Sized beforehand, so that each portion writes only to its own elements and needs no lock.
    std::vector<std::pair<std::string, uint32_t>> keys(distinct.size());
    RunInPortions(keys.size(), [&](size_t from, size_t to) {
        for (size_t i = from; i < to; ++i) keys[i] = {LogicalSortKey(distinct[i]), static_cast<uint32_t>(i)};
        return true;
    });
    // The number decides between different texts with equal sort keys, so the one that came first
    // ranks first.
    std::ranges::sort(keys);
    std::vector<int64_t> rankOfNumber(keys.size());
    for (size_t rank = 0; rank < keys.size(); ++rank) rankOfNumber[keys[rank].second] = static_cast<int64_t>(rank);
    for (int64_t& rank : ranks) rank = rankOfNumber[static_cast<size_t>(rank)];
    return ranks;
}

}  // namespace

QString SearchResultModel::text(int row, int column) const {
    const CData& found = hit(row);
    switch (column) {
        case Name:
            return OneLine(WithoutTurns(ToQString(found.name)));
        case Archive:
            return OneLine(WithoutTurns(ToQString(found.archive->path)));
        case Size:
            // A negative size means that it is not known.
            return found.size < 0 ? "???"
                                  : ToQString(FormatSizeText(static_cast<uint64_t>(found.size), SizeForm::Column));
        case Type:
            return FileTypeText(LastPart(found.name));
        case Modified:
            return TimeText(found.writeTime);
        default:
            return found.archive->format;
    }
}

QVariant SearchResultModel::data(const QModelIndex& index, int role) const {
    if (!index.isValid()) return {};  // Ctrl+C in a list without a current row
    if (role == Qt::DisplayRole) return text(index.row(), index.column());
    if (role == Qt::DecorationRole && index.column() == Name) return FileTypeIcon(LastPart(hit(index.row()).name));
    if (role == Qt::TextAlignmentRole && index.column() == Size)
        return QVariant::fromValue(Qt::AlignRight | Qt::AlignVCenter);
    if (role == Qt::ToolTipRole && index.column() <= Archive && !GetProfileInt({"Settings", "NotShowToolTip"}))
        return PlainTip(text(index.row(), index.column()));
    // The column is not checked, so the whole row turns red, not just the name.
    if (role == Qt::ForegroundRole && ContainsRtlOverride(hit(index.row()).name)) return QColor(Qt::red);
    return {};
}

QVariant SearchResultModel::headerData(int column, Qt::Orientation orientation, int role) const {
    // In the order of Column. A new column needs its title here, its width in the list and its
    // case in text().
    constexpr Str titles[ColumnCount] = {Str::ColumnName,     Str::ColumnArchivePath, Str::ColumnSize,
                                         Str::ColumnFileType, Str::ColumnModified,    Str::ColumnArchiveFormat};
    if (orientation != Qt::Horizontal) return {};
    if (role == Qt::TextAlignmentRole)
        return QVariant::fromValue((column == Size ? Qt::AlignRight : Qt::AlignLeft) | Qt::AlignVCenter);
    return role == Qt::DisplayRole ? Tr(titles[column]) : QVariant();
}

void SearchResultModel::append(std::vector<CData> hits) {
    // Qt does not accept an insertion whose last row lies before its first. With 5 rows and 3
    // hits, the new rows are 5 to 7.
    if (hits.empty()) return;
    beginInsertRows({}, rowCount(), rowCount() + static_cast<int>(hits.size()) - 1);
    for (CData& one : hits) {
        // The place in m_hits, not the row: after removals there are more hits than rows. With 10
        // hits of which 2 were removed, the next one is row 8 but place 10.
        m_order.push_back(static_cast<uint32_t>(m_hits.size()));
        m_hits.push_back(std::move(one));
    }
    endInsertRows();
}

void SearchResultModel::clear() {
    beginResetModel();
    m_order = {};
    m_hits = {};
    endResetModel();
}

void SearchResultModel::removeDeleted(int row) {
    beginRemoveRows({}, row, row);
    // The hit itself stays in m_hits, because erasing it would shift the places that other rows
    // point to.
    m_order.erase(m_order.begin() + row);
    endRemoveRows();
}

// One number for each of m_hits, which orders them like the column.
std::vector<int64_t> SearchResultModel::sortKeys(int column) const {
    if (column == Size || column == Modified) {
        std::vector<int64_t> keys;
        // Unknown sizes are negative and so come first in ascending order.
        for (const CData& one : m_hits) keys.push_back(column == Size ? one.size : one.writeTime);
        return keys;
    }
    std::vector<std::string_view> texts;
    // Owns the type texts that `texts` only views, so it must live until ranksOf returns. The map
    // may grow meanwhile, as its elements do not move in memory.
    std::unordered_map<QString, std::string> types;
    for (const CData& one : m_hits) {
        if (column == Type) {
            const auto [type, isNew] = types.try_emplace(FileTypeText(LastPart(one.name)));
            if (isNew) type->second = FromQString(type->first);
            texts.push_back(type->second);
        } else if (column == Format) {
            texts.push_back(one.archive->format);
        } else {
            texts.push_back(column == Name ? one.name : one.archive->path);
        }
    }
    return ranksOf(texts);
}

std::vector<uint32_t> SearchResultModel::sortedOrder(int column, Qt::SortOrder direction) const {
    const std::vector<int64_t> keys = sortKeys(column);
    // Starting from the present order, the stable sort keeps it among equal keys: sorted by name
    // and then by type, the names stay in order within each type. Descending swaps the comparison
    // instead of reversing the result, so this holds both ways.
    std::vector<uint32_t> order = m_order;
    std::ranges::stable_sort(order, [&](uint32_t a, uint32_t b) {
        return direction == Qt::AscendingOrder ? keys[a] < keys[b] : keys[b] < keys[a];
    });
    return order;
}

// A reset, because a view's header would look at each of a million rows after a change of layout.
void SearchResultModel::setOrder(std::vector<uint32_t> order) {
    beginResetModel();
    // The order must stem from the rows as they are now; a row added since sortedOrder would
    // vanish, and a removed one would return.
    m_order = std::move(order);
    endResetModel();
}
