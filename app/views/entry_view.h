#pragma once

#include <QStackedWidget>
#include <QTimer>
#include <functional>

#include "app/views/entry_details.h"
#include "app/views/entry_grid.h"
#include "app/views/entry_list_model.h"
#include "app/views/thumbnails.h"
#include "common/look/held_key.h"

class DropTaker;
class QLabel;
class QMenu;

// The numbers are stored.
enum class ViewMode { LargeIcons = 0, Details = 1, SmallIcons = 2, List = 3, Tiles = 4, DetailsLine = 32 };

// The list: entries of the open folder, as columns or side by side. Selection and focus are kept as marks of the
// entries, so they are there again after sorting, a new listing, another folder or another tab.
class CKAVOROView : public QStackedWidget {
    Q_OBJECT

public:
    explicit CKAVOROView(QWidget* parent = nullptr);
    ~CKAVOROView() override;

    // contents
    EntryListModel& rows() { return m_rows; }
    void setArchive(const ArcFile& archive);  // before its first folder is shown
    void showFolder(std::shared_ptr<ArcEntryMap> entries, uint32_t folder);
    void setPlaceholder(const QString& text);  // shown while there are no rows

    // selection
    void storeSelection();  // as marks; call it before the archive is listed again
    void selectEntry(uint32_t entry);
    bool selectPaths(const std::vector<std::string>& paths);  // of those, what is in this folder; false: nothing
    void selectAll();
    void invertSelection();
    std::vector<uint32_t> selectedEntries() const;
    int selectedCount() const;
    bool isAllSelected() const { return selectedCount() == m_rows.rowCount(); }
    uint32_t currentEntry() const;  // with the focus; ArcEntryMap::None when there is none
    QPoint placeForMenu();          // on that entry, which comes into view

    // names typed in their place
    void editName(uint32_t entry, const QString& typed = {});  // starts with what was typed before
    void editNewItem(bool isFolder, const QString& name);      // behind the last entry, which it is not yet

    void takeDrops(DropTaker& taker);

    // order and filter
    void sortBy(int column, Qt::SortOrder order);  // -1: the archive's own order
    int sortColumn() const;
    Qt::SortOrder sortDirection() const;
    void fillFilterMenu(QMenu* menu, Column column);  // its items do their work themselves
    void showFilterMenu(Column column, const QPoint& place);

    // look
    void setViewMode(ViewMode mode);
    ViewMode viewMode() const { return m_mode; }
    void showNextViewMode();
    void setThumbnails(bool on);
    bool showsThumbnails() const { return m_thumbnails; }
    void setThumbnailSize(int pixels);                    // shows them, too
    bool stopThumbnails() { return m_pictures.abort(); }  // false: none is being made
    int thumbnailSize() const { return m_thumbnailSize; }
    bool zoom(int direction);  // false at the end of the scale
    void showColumnMenu(const QPoint& place);
    void showColumnSettings();
    void fitColumns();    // to what is in view
    void readSettings();  // after a change in the options
    void saveSettings();

signals:
    void entryOpened(uint32_t entry);
    void dragStarted();   // with the selected entries
    void renameWanted();  // of the selected entry
    void nameEntered(uint32_t entry, const QString& name);
    void newItemEntered(bool isFolder, const QString& name);
    void propertiesWanted();
    void upWanted();
    void selectionTextChanged(const QString& text);
    void statusTextWanted(const QString& text);  // empty: there is nothing to tell any more
    void lookChanged();                          // view mode, pictures, order or columns
    void listFontChanged(const QFont& font);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void changeEvent(QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    enum class AutoFit { OnLongPress = -1, Never = 0, Always = 1 };  // Option/ColumnAutoResize

    QRect nameRect(const QModelIndex& index) const;
    QRect newItemRect() const;
    QRect handleOf(const QModelIndex& index) const;
    void makeHint();
    void connectRows();
    void connectView(QAbstractItemView* view);
    void connectHeader(EntryHeader& header);
    void openRow(const QModelIndex& index);
    void selectSoon(uint32_t entry);
    QAbstractItemView* view() const;
    void restoreSelection();
    void selectRanges(const QItemSelection& selection);
    template <typename Wanted>
    QItemSelection rowsThat(Wanted wanted) const;
    void tellSelection();
    void filter(Column column, const QString& category);

    bool takeKey(const QKeyEvent& key, bool isHeld);
    bool takeDoubleClick(const QMouseEvent& click);
    bool pressBox(const QMouseEvent& click);
    void readViewMode();
    void applyLook();
    void applyColours();
    GridLook gridLook();
    std::vector<Column> tileColumns(const std::function<int(int)>& placeOf = std::identity(),
                                    bool alsoHidden = false) const;
    void storeTileColumns(const std::vector<Column>& columns) const;
    void columnMoved(int from, int to);
    bool hasColumn(Column column) const { return !m_details->header().isSectionHidden(static_cast<int>(column)); }
    void showColumn(Column column, bool show);
    void placeColumns();
    void fitForNow();
    void endFit();
    void placeHint();
    void fitNameColumn();
    void useFont(const QFont& font);
    void scaleColumns(int letterBefore);
    int defaultWidth(Column column) const;

    std::shared_ptr<ArcEntryMap> m_entries;
    ArcFile m_archive;
    std::string m_place;  // the archive and the folder whose entries are shown
    EntryListModel m_rows;
    RowSelection m_selection;
    ListBackground m_background;
    Thumbnails m_pictures;
    EntryDetails* m_details;
    EntryGrid* m_grid;
    QWidget* m_hint;
    QLabel* m_hintText;
    QTimer m_fitLater{this}, m_selectLater{this};
    ViewMode m_mode = ViewMode::Details;
    ViewMode m_modeBefore = ViewMode::Details;  // to which the end of the pictures leads back
    bool m_thumbnails = false;
    int m_thumbnailSize = 96;
    HeldKey m_key;
    bool m_keepsRelease = false;      // a press was taken from the view, which must not get its end either
    bool m_isPressForgotten = false;  // by the view, since the list was read again
    quint64 m_pressedAt = 0;          // as the events of the mouse tell it
    bool m_filling = false;           // rows change without the user's doing
    bool m_nameFollowsWindow;         // until the user gives the name column a width
    struct FittedColumn {
        int before, now;
    };
    std::vector<FittedColumn> m_fitted;  // by a long press; empty: none in this folder
    bool m_nameFollowedBefore = false;
    bool m_upOnDoubleClick = false, m_openOnClick = false, m_selectOnPoint = false;
    AutoFit m_autoFit = AutoFit::OnLongPress;
};
