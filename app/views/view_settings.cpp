// How CKAVOROView looks: view modes, pictures, font, colours and columns, and what of it is kept.

#include <QMenu>
#include <algorithm>
#include <iterator>
#include <utility>

#include "app/views/column_dialog.h"
#include "app/views/entry_view.h"
#include "app/views/item_box.h"
#include "app/views/list_font.h"
#include "common/look/look.h"
#include "common/look/run_menu.h"
#include "common/look/text.h"
#include "common/settings/profile.h"

namespace {

constexpr ViewMode viewModes[] = {ViewMode::LargeIcons, ViewMode::SmallIcons,  ViewMode::List,
                                  ViewMode::Details,    ViewMode::DetailsLine, ViewMode::Tiles};
constexpr int thumbnailSizes[] = {32, 48, 64, 96, 128, 192, 256};
constexpr int usualThumbnail = 96;
// Shares its setting with the bits that IsThumbnailKind reads, so whoever writes it must leave
// those as they are.
constexpr int thumbnailsOn = 0x10000;  // in Settings/AllIconBit
// What Option/SortType holds for each column, and for none.
constexpr int64_t sortNumbers[columnCount] = {32785, 32787, 32786, 32788, 32807, 32805, 32806, 32784, 32789, 32923};
constexpr int64_t unsorted = 32809;
constexpr size_t usualTileLines = 3;
constexpr int largeIcon = 48, smallIcon = 20;
constexpr int64_t detailsLineWithThumbnails = 1024;  // in Settings/IconStyle
constexpr int narrowestColumn = 10;
constexpr int smallestFont = 2, largestFont = 72;

// Places in the header, each once; whatever else the setting holds is taken out of it. A 0 at the end ends the list,
// also when the first column has a line.
std::string storedTileOrder() {
    // For example, "3123x0" becomes "3120": the second 3 and the x go, and the last 0 is the end
    // mark. In "1200" the first 0 is a place and only the second ends the list.
    const std::string stored = GetProfileString({"Column", "TileOrder"});
    const bool isEnded = stored.ends_with('0');
    std::string order;
    for (const char digit : stored.substr(0, stored.size() - isEnded)) {
        if (digit >= '0' && digit <= '9' && order.find(digit) == std::string::npos) order += digit;
    }
    if (isEnded || order.empty()) order += '0';
    if (order != stored) WriteProfileString({"Column", "TileOrder"}, order);
    return order;
}

}  // namespace

// Turns stored numbers into the mode, the thumbnail size and the sorting. Values that are not in
// the tables fall back: the mode to Tiles, the size to 96 and the sorting to none.
void CKAVOROView::readViewMode() {
    const int64_t stored = GetProfileInt({"Settings", "IconStyle"});
    const auto* known = std::ranges::find(viewModes, stored, [](ViewMode mode) { return static_cast<int64_t>(mode); });
    m_mode = known != std::end(viewModes)          ? *known
             : stored == detailsLineWithThumbnails ? ViewMode::DetailsLine
                                                   : ViewMode::Tiles;
    const auto size = static_cast<int>(GetProfileInt({"Option", "Thumbs"}));
    m_thumbnailSize = std::ranges::find(thumbnailSizes, size) != std::end(thumbnailSizes) ? size : usualThumbnail;
    m_thumbnails = GetProfileInt({"Option", "AllIconMenu"}) && GetProfileInt({"Settings", "AllIconBit"}) & thumbnailsOn;
    // Taken before the thumbnails force large icons, because setThumbnails(false) and saveSettings
    // return to it.
    m_modeBefore = m_mode;
    if (m_thumbnails) m_mode = ViewMode::LargeIcons;
    const auto* sort = std::ranges::find(sortNumbers, GetProfileInt({"Option", "SortType"}));
    const int64_t direction = GetProfileInt({"Option", "SortFlag"});
    // A SortFlag of 0 means descending, a positive one ascending and a negative one unsorted, just
    // as saveSettings writes it.
    const bool isSorted = !GetProfileInt({"Option", "NotSortList"}) && sort != std::end(sortNumbers) && direction >= 0;
    sortBy(isSorted ? static_cast<int>(sort - sortNumbers) : -1,
           direction == 0 ? Qt::DescendingOrder : Qt::AscendingOrder);
}

void CKAVOROView::readSettings() {
    m_upOnDoubleClick = GetProfileInt({"Settings", "UpDblclk"}) == 0;
    m_selectOnPoint = GetProfileInt({"Option", "PointClick"}) != 0;
    // Opening with a single click counts only if pointing selects as well.
    m_openOnClick = m_selectOnPoint && GetProfileInt({"Option", "OpenSingleClick"});
    m_autoFit = static_cast<AutoFit>(GetProfileInt({"Option", "ColumnAutoResize"}));
    m_background.read();
    const bool showsArrow = GetProfileInt({"Column", "NotShowBitmap"}) == 0;
    m_details->header().showArrow(showsArrow);
    m_grid->header().showArrow(showsArrow);
    m_grid->header().setVisible(WantsItemBoxes());
    applyColours();
    useFont(StoredListFont());
    // Last, because it places the grid's header, whose arrow and visibility are set above.
    applyLook();
}

// Columns keep their proportions.
void CKAVOROView::useFont(const QFont& wanted) {
    // Measured before the font changes, since scaleColumns needs the former width for its ratio.
    const int letter = LetterWidth(fontMetrics());
    setFont(wanted);
    if (LetterWidth(fontMetrics()) != letter) scaleColumns(letter);
    emit listFontChanged(font());
}

void CKAVOROView::applyColours() {
    const EntryColours colours = EntryColours::stored();
    m_rows.setColours(colours);
    m_details->setSortShade(colours.ascending, colours.descending);
}

void CKAVOROView::setViewMode(ViewMode mode) {
    m_mode = mode;
    applyLook();
}

// After the last mode the first one follows, so Tiles is followed by LargeIcons.
void CKAVOROView::showNextViewMode() {
    const auto* now = std::ranges::find(viewModes, m_mode);
    setViewMode(now + 1 < std::end(viewModes) ? now[1] : viewModes[0]);
}

void CKAVOROView::setThumbnails(bool on) {
    // Only when they were off; a second switching on would remember the large icons that the first
    // one brought.
    if (on && !m_thumbnails) m_modeBefore = m_mode;
    // Switching off goes back only if the large icons are still shown. From Details, on and off
    // ends in Details again; if the user chose List in between, List stays.
    if (on || m_mode == ViewMode::LargeIcons) m_mode = on ? ViewMode::LargeIcons : m_modeBefore;
    m_thumbnails = on;
    applyLook();
}

// Choosing a size also switches the thumbnails on. Tiles stay tiles at 48 pixels, which is the
// size of their icons anyway; any other size leads to large icons.
void CKAVOROView::setThumbnailSize(int pixels) {
    if (!m_thumbnails) m_modeBefore = m_mode;
    m_thumbnailSize = pixels;
    m_thumbnails = true;
    if (m_mode != ViewMode::Tiles || pixels != largeIcon) m_mode = ViewMode::LargeIcons;
    applyLook();
}

// Derives the grid's look from the mode and the thumbnails. Modes other than LargeIcons and Tiles
// keep the small icon of 20, and only LargeIcons follows the chosen thumbnail size.
GridLook CKAVOROView::gridLook() {
    GridLook look{.icon = smallIcon};
    if (m_mode == ViewMode::LargeIcons) {
        look.form = GridLook::IconAbove;
        look.icon = m_thumbnails ? m_thumbnailSize : largeIcon;
    } else if (m_mode == ViewMode::Tiles) {
        look.form = GridLook::Tile;
        look.icon = largeIcon;
        look.lines = tileColumns();
    }
    look.flowsDown = m_mode == ViewMode::List;
    // Otherwise the pointer stays null, and applyLook hands the same null to the details view.
    if (m_thumbnails) look.pictures = &m_pictures;
    return look;
}

// Brings both views in line with the mode, the thumbnails and the columns. Methods that change one
// of these set their members first and then call this.
void CKAVOROView::applyLook() {
    // Asked before the current widget changes, so that the focus can be given to the view that
    // replaces it.
    const bool hadFocus = view()->hasFocus();
    const bool isDetails = m_mode == ViewMode::Details || m_mode == ViewMode::DetailsLine;
    const GridLook look = gridLook();
    // In device pixels: an icon of 96 on a screen with the factor 1.5 needs 144. A changed size
    // throws all pictures away, an equal one does nothing.
    m_pictures.setSize(static_cast<int>(look.icon * devicePixelRatioF()));
    m_details->setWholeLines(m_mode == ViewMode::DetailsLine);
    m_details->setPictures(look.pictures);
    m_grid->setLook(look);
    // The details header is the one that holds the columns; the grid's header only follows it.
    m_grid->header().takeColumns(m_details->header());
    m_grid->placeHeader();
    setCurrentWidget(isDetails ? static_cast<QWidget*>(m_details) : m_grid);
    setFocusProxy(view());
    if (hadFocus) view()->setFocus();
    if (m_selection.currentIndex().isValid()) view()->scrollTo(m_selection.currentIndex());
    view()->viewport()->update();
    placeHint();
    // fitColumns does nothing while the grid is shown, so a switch to the details needs a fit of
    // its own.
    if (m_autoFit == AutoFit::Always) m_fitLater.start(0);
    emit lookChanged();
}

// Steps through the thumbnail sizes while large thumbnails are shown, and otherwise changes the
// list font by one point. The result is false when nothing changed, as at either end of the range.
bool CKAVOROView::zoom(int direction) {
    if (direction == 0) return false;
    if (m_thumbnails && m_mode == ViewMode::LargeIcons) {
        // An index in the table: 96 stands at 3, so one step up gives 4, which is 128. From 256
        // the step leads to 7, past the end.
        const auto next =
            std::ranges::find(thumbnailSizes, m_thumbnailSize) - thumbnailSizes + (direction > 0 ? 1 : -1);
        if (next < 0 || next >= std::ssize(thumbnailSizes)) return false;
        setThumbnailSize(thumbnailSizes[next]);
        return true;
    }
    QFont larger = font();
    // Asked of QFontInfo, because a font whose size was set in pixels has no point size of its
    // own.
    const int points = qRound(QFontInfo(larger).pointSizeF()) + (direction > 0 ? 1 : -1);
    if (points < smallestFont || points > largestFont) return false;
    larger.setPointSize(points);
    StoreListFont(larger);
    useFont(larger);
    return true;
}

// Takes the letter width that the present column widths were made for. If that was 8 and is now
// 10, a column of 100 becomes 125. Hidden columns are left out.
void CKAVOROView::scaleColumns(int letterBefore) {
    if (m_autoFit == AutoFit::Always) return fitColumns();
    endFit();  // it would not know its widths again
    EntryHeader& header = m_details->header();
    const double by = static_cast<double>(LetterWidth(fontMetrics())) / letterBefore;
    for (int column = 0; column < columnCount; ++column) {
        if (!header.isSectionHidden(column)) header.resizeSection(column, qRound(header.sectionSize(column) * by));
    }
    fitNameColumn();
}

void CKAVOROView::fitColumns() {
    if (m_rows.rowCount() == 0 || currentWidget() != m_details) return;
    // Otherwise the next fitNameColumn would undo the fitted width of the name.
    m_nameFollowsWindow = false;
    EntryHeader& header = m_details->header();
    for (int column = 0; column < columnCount; ++column) {
        if (!header.isSectionHidden(column)) m_details->resizeColumnToContents(column);
    }
}

// Whoever holds the mouse for a moment may not even have meant it: the next folder gets the former widths again.
void CKAVOROView::fitForNow() {
    // An earlier fit ends first, or its widths would be noted here as the former ones.
    endFit();
    const EntryHeader& header = m_details->header();
    std::vector<FittedColumn> columns;
    for (int column = 0; column < columnCount; ++column) columns.push_back({header.sectionSize(column), 0});
    // Before fitColumns, which clears the flag.
    m_nameFollowedBefore = m_nameFollowsWindow;
    fitColumns();
    for (int column = 0; column < columnCount; ++column)
        columns[static_cast<size_t>(column)].now = header.sectionSize(column);
    m_fitted = std::move(columns);
}

// A column to which the user has given another width since then keeps that.
void CKAVOROView::endFit() {
    EntryHeader& header = m_details->header();
    // Emptied at once, so that a second call finds nothing to undo.
    const std::vector<FittedColumn> columns = std::exchange(m_fitted, {});
    // Worked out before the loop, which may change the width of column 0.
    const bool nameFollows = !columns.empty() && m_nameFollowedBefore && columns[0].now == header.sectionSize(0);
    for (int column = 0; column < static_cast<int>(columns.size()); ++column) {
        const FittedColumn& fitted = columns[static_cast<size_t>(column)];
        // A column fitted from 100 to 160 goes back to 100 if it still has 160; if the user has
        // made it 200, it stays so.
        if (!header.isSectionHidden(column) && header.sectionSize(column) == fitted.now)
            header.resizeSection(column, fitted.before);
    }
    if (!nameFollows) return;
    m_nameFollowsWindow = true;
    fitNameColumn();
}

// Digits are places in the header; the name stands on the first line anyway.
std::vector<Column> CKAVOROView::tileColumns(const std::function<int(int)>& placeOf, bool alsoHidden) const {
    std::vector<Column> columns;
    const EntryHeader& header = m_details->header();
    std::string order = storedTileOrder();
    if (order.ends_with('0')) order.pop_back();  // it ends the list, whatever column stands first
    for (char digit : order) {
        // The stored digit is a place, which placeOf may first translate; the header then tells
        // which column stands there now.
        const auto column = static_cast<Column>(header.logicalIndex(placeOf(digit - '0')));
        if (column != Column::Name && (alsoHidden || hasColumn(column))) columns.push_back(column);
    }
    // Until the user has chosen lines, only those that fit beside the icon.
    if (!HasProfileValue({"Column", "TileOrder"}) && columns.size() > usualTileLines) columns.resize(usualTileLines);
    return columns;
}

// Each place must be a single digit, so this works for ten columns at most. Columns at the places
// 3 and 1 are stored as "310".
void CKAVOROView::storeTileColumns(const std::vector<Column>& columns) const {
    std::string order;
    for (Column column : columns) order += std::to_string(m_details->header().visualIndex(static_cast<int>(column)));
    WriteProfileString({"Column", "TileOrder"}, order + "0");
}

// What is stored are places in the header, and a column that is dragged elsewhere keeps its line.
void CKAVOROView::columnMoved(int from, int to) {
    // The header has already moved the column, while the stored digits still mean the places
    // before that. After a move from 2 to 5, place 2 becomes 5, and 3, 4 and 5 become 2, 3 and 4.
    // A move from 5 to 2 shifts 2, 3 and 4 up by one instead.
    const auto placeOf = [=](int before) {
        if (before == from) return to;
        return before > from && before <= to ? before - 1 : before < from && before >= to ? before + 1 : before;
    };
    // If the user has chosen lines, hidden columns are written back too; leaving them out would
    // lose their lines for good.
    storeTileColumns(tileColumns(placeOf, HasProfileValue({"Column", "TileOrder"})));
}

void CKAVOROView::showColumnMenu(const QPoint& place) {
    QMenu menu(this);
    const EntryHeader& header = m_details->header();
    const auto add = [&](Column column, bool isShown) {
        QAction* item = menu.addAction(m_rows.title(column));
        item->setCheckable(true);
        item->setChecked(isShown);
        // The name cannot be hidden.
        item->setEnabled(column != Column::Name);
        connect(item, &QAction::triggered, this, [this, column](bool show) { showColumn(column, show); });
    };
    // Shown columns first, then the hidden ones, both in the order of the header.
    for (bool isShown : {true, false}) {
        for (int at = 0; at < columnCount; ++at) {
            const auto column = static_cast<Column>(header.logicalIndex(at));
            if (hasColumn(column) == isShown) add(column, isShown);
        }
    }
    menu.addSeparator();
    menu.addAction(Tr(Str::ColumnDetailsMenu), this, &CKAVOROView::showColumnSettings);
    RunMenu(menu, place);
}

void CKAVOROView::showColumn(Column column, bool show) {
    EntryHeader& header = m_details->header();
    const int number = static_cast<int>(column);
    header.setSectionHidden(number, !show);
    // Hidden ones stand behind the shown ones, so that a place in the header is one that the user sees.
    const auto shown = static_cast<int>(columnCount - header.hiddenSectionCount());
    header.moveSection(header.visualIndex(number), show ? shown - 1 : columnCount - 1);
    // A column may come back with hardly any width and would be as good as invisible.
    if (show && header.sectionSize(number) < narrowestColumn) header.resizeSection(number, defaultWidth(column));
    fitNameColumn();
    applyLook();
}

void CKAVOROView::showColumnSettings() {
    EntryHeader& header = m_details->header();
    ColumnChoice choice;
    for (int at = 0; at < columnCount; ++at) {
        const auto column = static_cast<Column>(header.logicalIndex(at));
        if (hasColumn(column)) choice.shown.push_back(column);
    }
    // Read before the dialog, while the stored places still match the header; a cancelled dialog
    // leaves the header as it was.
    choice.tileLines = tileColumns();
    if (!AskColumns(window(), m_archive, choice)) return;

    // From 1, since the name in column 0 always stays visible. All others are hidden first, and
    // those chosen are then shown and moved to the front in their order.
    for (int column = 1; column < columnCount; ++column) header.setSectionHidden(column, true);
    int at = 0;
    for (Column column : choice.shown) {
        const int number = static_cast<int>(column);
        header.setSectionHidden(number, false);
        if (header.sectionSize(number) < narrowestColumn) header.resizeSection(number, defaultWidth(column));
        header.moveSection(header.visualIndex(number), at++);
    }
    // After the moves, because it stores the places that the columns have now.
    storeTileColumns(choice.tileLines);
    fitNameColumn();
    applyLook();
}

// What the column's title and a usual value need.
int CKAVOROView::defaultWidth(Column column) const {
    static constexpr const char* samples[columnCount] = {
        "MMMMMMMMMMMMMM", "9,999,999 KB", "MMMMMMMMMMMMMM", "2026/12/28 23:59:59", "9,999,999 KB", "100.0%",
        "Deflate:Normal", "-SHRG",        "DDDDDDDD",       "2026/12/28 23:59:59"};
    const auto number = static_cast<int>(column);
    const int value = fontMetrics().horizontalAdvance(samples[number]) + 2 * LetterWidth(fontMetrics()) + 12;
    return std::max(m_details->header().titleWidth(number), value);
}

// Takes the stored header if it can be restored. Otherwise each column gets its default width, and
// only Created is hidden.
void CKAVOROView::placeColumns() {
    EntryHeader& header = m_details->header();
    if (header.restoreState(QByteArray::fromStdString(GetProfileBinary({"Column", "State"})))) {
        // The desktop may have got larger letters since, and sizes and dates would be cut.
        const auto letter = static_cast<int>(GetProfileInt({"Column", "LetterWidth"}));
        // The stored widths belong to the letter width saved with them, so they are scaled only if
        // that differs. Without a stored one, 0 or less, they stay.
        if (letter > 0 && letter != LetterWidth(fontMetrics())) scaleColumns(letter);
        return;
    }
    for (int column = 0; column < columnCount; ++column) {
        header.resizeSection(column, defaultWidth(static_cast<Column>(column)));
    }
    header.setSectionHidden(static_cast<int>(Column::Created), true);
}

void CKAVOROView::fitNameColumn() {
    if (!m_nameFollowsWindow) return;
    EntryHeader& header = m_details->header();
    // The length of the header includes the name, so this is what the other shown columns take.
    const int others = header.length() - header.sectionSize(0);
    const int character = fontMetrics().horizontalAdvance("0");
    // The name gets the rest of the window, within 28 to 70 digits. With digits of 8 pixels that
    // is 224 to 560: a window of 1000 with 500 for the others gives 500, and with 900 for the
    // others it gives 224.
    header.resizeSection(0, std::clamp(m_details->viewport()->width() - others, 28 * character, 70 * character));
}

void CKAVOROView::saveSettings() {
    // First, so that the widths of a passing fit are not stored as the user's own.
    endFit();
    WriteProfileBinary({"Column", "State"}, m_details->header().saveState().toStdString());
    WriteProfileInt({"Column", "LetterWidth"}, LetterWidth(fontMetrics()));
    WriteProfileInt({"Column", "NameFollowsWindow"}, m_nameFollowsWindow);

    const bool showsPictures = m_thumbnails && m_mode == ViewMode::LargeIcons;
    // Large icons that are shown for the thumbnails are not a chosen mode. The one before them is
    // stored, and readViewMode brings the large icons back through the thumbnailsOn bit.
    WriteProfileInt({"Settings", "IconStyle"}, static_cast<int>(showsPictures ? m_modeBefore : m_mode));
    WriteProfileInt({"Option", "Thumbs"}, m_thumbnailSize);
    // Only the one bit is replaced; the rest of the setting is kept.
    const int64_t kinds = GetProfileInt({"Settings", "AllIconBit"}) & ~thumbnailsOn;
    WriteProfileInt({"Settings", "AllIconBit"}, m_thumbnails ? kinds | thumbnailsOn : kinds);
    WriteProfileInt({"Option", "SortType"}, sortColumn() < 0 ? unsorted : sortNumbers[sortColumn()]);
    // Written as -1 for unsorted, 1 for ascending and 0 for descending, which readViewMode
    // expects.
    WriteProfileInt({"Option", "SortFlag"}, sortColumn() < 0 ? -1 : sortDirection() == Qt::AscendingOrder);
}
