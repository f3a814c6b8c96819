/*
 * Drives the entry list, the folder tree, the field for new names and the look of a row with live
 * Qt widgets. A test typically fills a table, finishes it, hands it to a view with showFolder or
 * showArchive, then calls the view or sends it events and reads back rows, selection or signals.
 * What a view puts off needs a running event loop, so letPass, WaitFor or processEvents come
 * before such checks. The settings profile, the application's font and its double-click interval
 * are shared by the whole process, so a value written for one view can reach the views made after
 * it.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <QAccessible>
#include <QApplication>
#include <QClipboard>
#include <QDialog>
#include <QEventLoop>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QMouseEvent>
#include <QScrollBar>
#include <QThread>
#include <QTimer>
#include <QTreeView>
#include <algorithm>

#include "app/views/control_numbers.h"
#include "app/views/entry_list_model.h"
#include "app/views/entry_texts.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "app/views/name_field.h"
#include "app/views/row_look.h"
#include "common/look/message_box.h"
#include "common/look/text.h"
#include "common/settings/profile.h"
#include "common/testing/qt_insides.h"
#include "common/testing/window_tests.h"

// What Qt's own tests press the mouse with: as if the window system had told of it, which moves the keyboard, too.
QT_BEGIN_NAMESPACE
Q_GUI_EXPORT void qt_handleMouseEvent(QWindow*, const QPointF& local, const QPointF& global, Qt::MouseButtons held,
                                      Qt::MouseButton button, QEvent::Type, Qt::KeyboardModifiers, int time);
QT_END_NAMESPACE

namespace {

// Builds an entry from sizes and kind alone. Both times are set to NoTime, because the zeros left
// by the initialiser would be a value of their own; a packed size of -1 stands for one that is not
// known.
ArcEntry facts(int64_t size, int64_t packed = -1, uint16_t kind = 0) {
    ArcEntry entry{};
    entry.size = size;
    entry.packedSize = packed;
    entry.kind = kind;
    entry.writeTime = entry.createTime = NoTime;
    return entry;
}

// Gives three files at the top and two folders that exist only through the paths of their files,
// so the top shows five rows. The folders differ only in case, and two files share the size 300,
// which exercises ties in sorting. Each call makes a new table, so a second call can play a new
// listing or another archive.
std::shared_ptr<ArcEntryMap> sampleTable() {
    auto table = std::make_shared<ArcEntryMap>();
    table->add("b10.txt", facts(300, 30), "Deflate");
    table->add("docs/deep/x", facts(5, 5));
    table->add("b9.txt", facts(300, 150), "Stored");
    table->add("A.png", facts(2000, 1000), "Deflate");
    table->add("Docs/y", facts(7, 7));
    table->finish();
    return table;
}

// Presses or lets go of the left button.
void sendButton(const QAbstractItemView& view, QEvent::Type type, const QPointF& place, quint64 time = 0) {
    // The last button argument is the state after the event, so a release reports no button held
    // while a press or double click reports the left one. The event goes straight to the viewport
    // and does not move the focus as a real click would.
    QMouseEvent event(type, place, view.viewport()->mapToGlobal(place), Qt::LeftButton,
                      type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton, Qt::NoModifier);
    event.setTimestamp(time);
    QApplication::sendEvent(view.viewport(), &event);
}

// The focus has to be set by hand, since sendEvent does not do it. A view that lacked the keyboard
// therefore gets it just before the press, which is what the tests on renaming depend on.
void clickAt(QAbstractItemView& view, const QPointF& place) {
    view.setFocus(Qt::MouseFocusReason);  // as a click has done when it arrives
    for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease})
        sendButton(view, type, place);
}

// Waits inside an event loop instead of sleeping, so that the timers of the views can fire
// meanwhile.
void letPass(int milliseconds) {
    QEventLoop loop;
    QTimer::singleShot(milliseconds, &loop, &QEventLoop::quit);
    loop.exec();
}

// Joins the names in the order of the rows, with a space after each one, so expected texts end in
// a space too.
std::string names(const EntryListModel& model) {
    std::string text;
    for (int row = 0; row < model.rowCount(); ++row) text += std::string(model.entries().name(model.entry(row))) + " ";
    return text;
}

// The connection keeps a reference to the vector, so the vector has to exist whenever the view
// reports a name.
void collectNames(const CKAVOROView& view, std::vector<QString>& entered) {
    QObject::connect(&view, &CKAVOROView::nameEntered, [&](uint32_t, const QString& name) { entered.push_back(name); });
}

// Starts each test with the sample's top folder on show and gathers the names the view reports.
class NamesInList : public testing::Test {
protected:
    NamesInList() {
        view.showFolder(table, ArcEntryMap::None);
        collectNames(view, entered);
    }

    // Members are destroyed in reverse order: the view goes first, while the vector its connection
    // writes to and the table are still there.
    const std::shared_ptr<ArcEntryMap> table = sampleTable();
    std::vector<QString> entered;
    CKAVOROView view;
};

}  // namespace

// By size, docs (5) comes before Docs (7), as a folder counts what is in it, and the two files of
// 300 bytes fall back on the name. By ratio, b10.txt has 30/300 = 10%, while A.png and b9.txt both
// have 50% and go by name. Names compare their digits as numbers, so b9 precedes b10. Descending
// order turns the whole list round and puts the folders last.
TEST(EntryList, OrdersByEveryColumnWithFoldersApart) {
    EntryListModel model;
    model.show(sampleTable(), ArcEntryMap::None);
    EXPECT_EQ(names(model), "Docs docs b10.txt b9.txt A.png ") << "folders as in the tree, then the archive's order";
    const struct {
        Column column;
        Qt::SortOrder order;
        const char* expected;
    } cases[] = {
        {Column::Name, Qt::AscendingOrder, "Docs docs A.png b9.txt b10.txt "},
        {Column::Name, Qt::DescendingOrder, "b10.txt b9.txt A.png docs Docs "},
        {Column::Size, Qt::AscendingOrder, "docs Docs b9.txt b10.txt A.png "},
        {Column::Ratio, Qt::AscendingOrder, "Docs docs b10.txt A.png b9.txt "},
        {Column::Method, Qt::AscendingOrder, "Docs docs A.png b10.txt b9.txt "},
    };
    for (const auto& one : cases) {
        model.sort(static_cast<int>(one.column), one.order);
        EXPECT_EQ(names(model), one.expected) << static_cast<int>(one.column);
    }
    // Column -1 means no sorting and has to bring back the order of the beginning.
    model.sort(-1, Qt::AscendingOrder);
    EXPECT_EQ(names(model), "Docs docs b10.txt b9.txt A.png ");
}

// Each case pairs an entry with a column and an archive type, because the same facts can read
// differently by type: the packed size of "stream" is blank for Tar but "0 KB" for SevenZip.
TEST(EntryList, ColumnsTellOnlyWhatIsKnown) {
    using enum ArchiveTypeCode;
    ArcEntry packedLink = facts(6);
    // This entry is a link only through its mode, while "junction" and "hard" are links through
    // their kind.
    packedLink.mode = S_IFLNK | 0777;
    ArcEntryMap table;
    table.add("junction", facts(0, 0, EntryFolderLink), {}, "C:/Users");
    // The link comes before "first", the entry it names, so its text must not depend on the order
    // of adding.
    table.add("hard", facts(0, 0, EntryHardLink), {}, "first");
    table.add("link", packedLink);
    // 500,000 packed bytes for 2 would be 25,000,000%, and the column stays empty. For "tiny", 36
    // for 6 gives 600.0%, which is still shown.
    table.add("first", facts(2, 500'000));
    table.add("tiny", facts(6, 36));
    // A folder with an entry of its own but no known sizes. The file in it has 5000 bytes and no
    // known packed size, so there is nothing to add up for the packed column.
    table.add("stream", facts(-1, -1, EntryFolder | EntryOwnFolder), "owner");
    table.add("stream/file", facts(5000));
    table.finish();
    const struct {
        const char* path;
        Column column;
        ArchiveTypeCode type;
        const char* expected;
    } cases[] = {
        {"junction", Column::Type, Rar, "Junction"}, {"junction", Column::Attributes, Rar, "J--W"},
        {"hard", Column::Attributes, Tar, "H--W"},   {"link", Column::Type, SevenZip, "シンボリックリンク"},
        {"first", Column::Ratio, SevenZip, ""},      {"tiny", Column::Ratio, Zip, "600.0%"},
        {"stream", Column::PackedSize, Tar, ""},     {"stream", Column::PackedSize, SevenZip, "0 KB"},
        {"stream", Column::Method, Ftp, "owner"},
    };
    for (const auto& one : cases)
        EXPECT_EQ(FromQString(ColumnText(table, table.find(one.path), one.column, one.type)), one.expected) << one.path;
    // On a site the tip must leave out sizes altogether instead of showing a made-up one.
    EXPECT_FALSE(EntryTip(table, table.find("stream"), Ftp).contains("KB"));
}

// The modes are 0755, 0600 and 0644 for a, b and c, so sorting by permissions gives b, c, a, which
// neither the names nor the order of adding would give.
TEST(EntryList, OnASiteTheAttributesArePermissions) {
    auto table = std::make_shared<ArcEntryMap>();
    for (const auto& [name, mode] : {std::pair("a", 0755), {"b", 0600}, {"c", 0644}}) {
        ArcEntry entry = facts(1);
        entry.mode = S_IFREG | mode;
        table->add(name, entry);
    }
    table->finish();
    EntryListModel model;
    // The type has to be set for the column to use permissions; the filter text below holds both
    // the letters and the octal number.
    model.setArchive({.type = ArchiveTypeCode::Ftp});
    model.show(table, ArcEntryMap::None);
    model.sort(static_cast<int>(Column::Attributes), Qt::AscendingOrder);
    EXPECT_EQ(names(model), "b c a ");
    model.setFilter(Column::Attributes, "-rw-r--r--  [644]");
    EXPECT_EQ(names(model), "c ");
    EXPECT_TRUE(model.mayFilter(Column::Attributes));
    // facts() leaves the packed size and the times unknown, and a column without values has
    // nothing to filter by.
    for (const Column empty : {Column::PackedSize, Column::Modified, Column::Crc}) EXPECT_FALSE(model.mayFilter(empty));
}

TEST(EntryList, SelectionStaysWithItsEntry) {
    CKAVOROView view;
    const auto table = sampleTable();
    view.showFolder(table, ArcEntryMap::None);
    view.selectEntry(table->find("b9.txt"));
    // Sorting moves the rows, so the selection has to follow the entry and not the row number.
    view.sortBy(0, Qt::DescendingOrder);
    EXPECT_EQ(view.selectedEntries(), std::vector{table->find("b9.txt")});
    view.invertSelection();
    // Five rows with one selected leave four after the inversion.
    EXPECT_EQ(view.selectedEntries().size(), 4u);
}

// The selection is kept as marks in the table. It therefore survives a visit to another folder of
// the same table, and takeMarks can carry it over to a new one.
TEST(EntryList, MarksComeBackWithTheirFolderAndANewListing) {
    CKAVOROView view;
    const auto table = sampleTable();
    view.showFolder(table, ArcEntryMap::None);
    view.selectEntry(table->find("b9.txt"));
    view.showFolder(table, table->find("docs"));
    EXPECT_TRUE(view.selectedEntries().empty());
    view.showFolder(table, ArcEntryMap::None);
    EXPECT_EQ(view.selectedEntries(), std::vector{table->find("b9.txt")});

    // Writes the selection on show into the marks of the table; takeMarks below reads only the
    // table and knows nothing of the view.
    view.storeSelection();
    const auto again = std::make_shared<ArcEntryMap>();
    // The new listing has another first entry, and b9.txt has lost its packed size and method, so
    // only the path can tell that it is the same entry.
    again->add("new.txt", facts(1));
    again->add("b9.txt", facts(300));
    again->finish();
    again->takeMarks(*table);
    view.showFolder(again, ArcEntryMap::None);
    EXPECT_EQ(view.selectedEntries(), std::vector{again->find("b9.txt")});
    EXPECT_EQ(view.currentEntry(), again->find("b9.txt"));
}

// The listing is longer than the window, so a jump would show in the scroll bar. The renamed entry
// keeps its place, as the rows follow the order of the archive.
TEST(EntryList, RowsStayInPlaceWhenAnEntryWasRenamed) {
    const auto exhibits = [](const std::string& renamed) {
        auto table = std::make_shared<ArcEntryMap>();
        for (int number = 100; number < 200; ++number)
            table->add(number == 150 ? renamed : "K" + std::to_string(number), facts(1));
        table->add("docs/x", facts(1));
        table->finish();
        return table;
    };
    CKAVOROView view;
    view.resize(600, 300);
    view.show();
    const auto table = exhibits("K150");
    view.showFolder(table, ArcEntryMap::None);
    view.selectPaths({"K150"});
    QScrollBar& bar = *view.findChild<EntryDetails*>()->verticalScrollBar();
    // Selecting has already scrolled to the entry. Half a page more makes sure that the old
    // position is not simply the one selecting would choose again.
    bar.setValue(bar.value() + bar.pageStep() / 2);
    const int before = bar.value();

    const auto again = exhibits("K250");
    again->takeMarks(*table);
    view.showFolder(again, ArcEntryMap::None);
    view.selectPaths({"K250"});
    EXPECT_EQ(bar.value(), before);

    // The archive is changed before its folder is shown, so that the view does not take the new
    // table for a new listing of the same archive.
    view.setArchive({.path = "/other.zip"});
    view.showFolder(exhibits("K150"), ArcEntryMap::None);
    EXPECT_EQ(bar.value(), 0) << "another archive begins at its top";
}

// The menu offers one action for each method among the entries on show, here Deflate and Stored.
// The folders have no method: they add no action and disappear under the filter.
TEST(EntryList, FilterShowsOneCategoryAndFindsTypedNames) {
    CKAVOROView view;
    const auto table = sampleTable();
    view.showFolder(table, ArcEntryMap::None);
    QMenu menu;
    view.fillFilterMenu(&menu, Column::Method);
    ASSERT_EQ(menu.actions().size(), 2);
    menu.actions().front()->trigger();
    EXPECT_EQ(names(view.rows()), "b10.txt A.png ");
    // The search starts at row 0 in column 3 with a small "a" and still has to find A.png in row
    // 1, so it compares names without regard to case, whatever column the index is in.
    EXPECT_EQ(view.rows().match(view.rows().index(0, 3), Qt::DisplayRole, "a", 1, {}).value(0).row(), 1);

    // The menu is filled anew, as its tick is set while filling; triggering the ticked action
    // removes the filter.
    QMenu again;
    view.fillFilterMenu(&again, Column::Method);
    EXPECT_TRUE(again.actions().front()->isChecked());
    again.actions().front()->trigger();
    EXPECT_EQ(view.rows().rowCount(), 5) << "choosing it once more takes it away";
}

// An edited entry may be put back before a command, which then works on the selection of the new listing.
TEST(EntryList, WhatAFilterHidesDoesNotComeBackSelected) {
    CKAVOROView view;
    const auto table = sampleTable();
    view.showFolder(table, ArcEntryMap::None);
    // Everything is selected first, so that the three rows the filter hides had been part of the
    // selection. A mark left on one of them would come back with the new listing.
    view.selectAll();
    QMenu menu;
    view.fillFilterMenu(&menu, Column::Method);
    menu.actions().front()->trigger();
    ASSERT_EQ(names(view.rows()), "b10.txt A.png ");
    view.selectEntry(table->find("A.png"));

    // Has to run before takeMarks, and it must also clear the marks of the hidden rows, not just
    // set the one of A.png.
    view.storeSelection();
    const auto again = sampleTable();
    again->takeMarks(*table);
    view.showFolder(again, ArcEntryMap::None);
    EXPECT_EQ(view.rows().rowCount(), 5);
    EXPECT_EQ(view.selectedEntries(), std::vector{again->find("A.png")});
}

// The window refuses a drag while an edit waits to be put into the archive.
TEST(EntryList, TheMouseSelectsNothingOnItsWayFromARefusedDrag) {
    CKAVOROView view;
    view.resize(600, 400);
    view.showFolder(sampleTable(), ArcEntryMap::None);
    view.show();
    auto& list = *qobject_cast<QAbstractItemView*>(view.currentWidget());
    int drags = 0;
    // Only counts the signal and starts no drag, as a window that refuses would do, so the moves
    // keep reaching the list with the button still held.
    QObject::connect(&view, &CKAVOROView::dragStarted, [&] { ++drags; });
    // A move carries no button of its own, only the ones held, while press and release name the
    // left one.
    const auto mouse = [&](QEvent::Type type, int row, Qt::MouseButtons held) {
        const QPoint place = list.visualRect(list.model()->index(row, 0)).center();
        QMouseEvent event(type, place, list.viewport()->mapToGlobal(place),
                          type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton, held, Qt::NoModifier);
        QApplication::sendEvent(list.viewport(), &event);
    };
    // The row is selected before the press, since a press on a selected entry is the one that may
    // become a drag.
    list.selectionModel()->select(list.model()->index(1, 0),
                                  QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows);
    const std::vector<uint32_t> selected = view.selectedEntries();
    mouse(QEvent::MouseButtonPress, 1, Qt::LeftButton);
    // The pointer crosses three more rows. The drag must be announced once and not for each move,
    // and the rows must not be picked up on the way.
    for (const int row : {2, 3, 4}) mouse(QEvent::MouseMove, row, Qt::LeftButton);
    EXPECT_EQ(drags, 1);
    EXPECT_EQ(view.selectedEntries(), selected);
    // The release lies on row 4; taken for a plain click, it would select that row alone.
    mouse(QEvent::MouseButtonRelease, 4, Qt::NoButton);
    EXPECT_EQ(view.selectedEntries(), selected);
}

// A plain click replaces the selection. A click into the box of a second entry has to leave the
// first one selected, without a modifier key.
TEST(EntryList, ABoxAddsItsEntryToTheSelection) {
    CKAVOROView view;
    view.resize(900, 600);
    view.show();
    const auto table = sampleTable();
    view.showFolder(table, ArcEntryMap::None);
    view.setViewMode(ViewMode::SmallIcons);
    // Lets the grid lay out its icons, so that the boxes asked for below have their final places.
    QApplication::processEvents();
    const auto* grid = view.findChild<EntryGrid*>();
    for (const char* name : {"b9.txt", "A.png"}) {
        // The box is looked up by the entry's row at this moment, as the first click could have
        // changed the view.
        const QPoint box = grid->boxOf(view.rows().index(view.rows().rowOf(table->find(name)), 0)).center();
        for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease})
            sendButton(*grid, type, box);
    }
    EXPECT_EQ(view.selectedEntries(), (std::vector{table->find("b9.txt"), table->find("A.png")}));
}

// Without a selection the Copy command is disabled and the key goes to the view.
TEST(EntryList, TheCopyKeyAloneLeavesTheClipboardAsItIs) {
    CKAVOROView list;
    CKAVOROTree tree;
    QGuiApplication::clipboard()->setText("kept");
    // Qt's item views answer the copy key by putting the text of the current item on the
    // clipboard, which both widgets have to suppress. The text is checked after each press.
    const auto press = [](QWidget* view) {
        QKeyEvent key(QEvent::KeyPress, Qt::Key_C, Qt::ControlModifier);
        QApplication::sendEvent(view, &key);
        EXPECT_EQ(QGuiApplication::clipboard()->text(), "kept");
    };
    const auto table = sampleTable();
    // The first round has no archive at all, the second has one open without anything selected.
    for (const bool isEmpty : {true, false}) {
        if (!isEmpty) list.showFolder(table, ArcEntryMap::None);
        if (!isEmpty) tree.showArchive(table, "sample.zip");
        press(list.currentWidget());
        press(&tree);
    }
}

// With single-click opening, the first click of a double click already opens the folder and
// changes the rows under the mouse. The second click then lies on something the user never aimed
// at and must do nothing.
TEST(EntryList, WhereOneClickOpensADoubleClickOpensOnce) {
    // The settings are read when the view is made, so they are written just before it and can be
    // deleted directly after it.
    WriteProfileInt({"Option", "PointClick"}, 1);
    WriteProfileInt({"Option", "OpenSingleClick"}, 1);
    WriteProfileInt({"Settings", "UpDblclk"}, 0);
    CKAVOROView view;
    DeleteProfileValue({"Settings", "UpDblclk"});
    DeleteProfileValue({"Option", "PointClick"});
    DeleteProfileValue({"Option", "OpenSingleClick"});
    view.setViewMode(ViewMode::Details);
    view.resize(900, 600);
    view.show();
    const auto table = sampleTable();
    view.showFolder(table, ArcEntryMap::None);
    std::vector<uint32_t> opened;
    // Shows the folder from within the signal, so the remaining events of the double click already
    // meet the new rows.
    QObject::connect(&view, &CKAVOROView::entryOpened, [&](uint32_t entry) {
        opened.push_back(entry);
        view.showFolder(table, entry);
    });
    const uint32_t first = view.rows().entry(0);
    auto* list = static_cast<QAbstractItemView*>(view.currentWidget());
    const QPointF firstRow = list->visualRect(view.rows().index(0, 0)).center();
    // Both places are measured while the top folder with its five rows is on show; afterwards the
    // last one lies below the only row of the folder.
    const QPointF lastRow = list->visualRect(view.rows().index(view.rows().rowCount() - 1, 0)).center();
    // Qt reports a double click as press, release, double click, release: the second press comes
    // as the double-click event and not as another press.
    const auto doubleClick = [list](const QPointF& place) {
        for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease,
                                        QEvent::MouseButtonDblClick, QEvent::MouseButtonRelease})
            sendButton(*list, type, place);
    };
    doubleClick(firstRow);
    EXPECT_EQ(opened, std::vector{first}) << "not also what lies in its place in the folder";

    // A double click on empty space asks to go up. That brings A.png under the mouse, and the rest
    // of the same double click must not open it.
    QObject::connect(&view, &CKAVOROView::upWanted, [&] { view.showFolder(table, ArcEntryMap::None); });
    doubleClick(lastRow);  // in this folder nothing lies there
    EXPECT_EQ(view.rows().folder(), ArcEntryMap::None);
    EXPECT_EQ(opened, std::vector{first}) << "nor what lies there in the folder above";
}

// Between the two clicks the table is replaced. In the first one b9.txt is in row 3, in the second
// it is in row 0 and d.txt lies under the mouse; the double click still belongs to b9.txt.
TEST(EntryList, ADoubleClickOpensAnEntryWhoseListIsReadAgainMeanwhile) {
    CKAVOROView view;
    view.setViewMode(ViewMode::Details);
    view.resize(900, 600);
    view.show();
    auto table = sampleTable();
    view.showFolder(table, ArcEntryMap::None);
    std::vector<std::string> opened;
    // Reads the path from the table current at that moment, as clickTwice replaces the variable
    // and an entry number counts only in its own table.
    QObject::connect(&view, &CKAVOROView::entryOpened, [&](uint32_t entry) { opened.push_back(table->path(entry)); });
    auto* list = static_cast<QAbstractItemView*>(view.currentWidget());
    const int row = view.rows().rowOf(table->find("b9.txt"));
    const QPointF place = list->visualRect(view.rows().index(row, 0)).center();
    // The arguments are the timestamps in milliseconds of the first click and of the double click.
    // The view has to judge by these, as the events themselves are sent without a pause.
    const auto clickTwice = [&](quint64 first, quint64 second) {
        sendButton(*list, QEvent::MouseButtonPress, place, first);
        sendButton(*list, QEvent::MouseButtonRelease, place, first);
        view.storeSelection();
        const auto again = std::make_shared<ArcEntryMap>();  // without those above
        for (const char* name : {"b9.txt", "A.png", "c.txt", "d.txt", "e.txt"}) again->add(name, facts(300));
        again->finish();
        again->takeMarks(*table);
        table = again;
        view.showFolder(table, ArcEntryMap::None);
        sendButton(*list, QEvent::MouseButtonDblClick, place, second);
        sendButton(*list, QEvent::MouseButtonRelease, place, second);
    };
    // 200 milliseconds between the clicks make one double click; the 4000 in the second call are
    // too many, so that one opens nothing.
    clickTwice(1000, 1200);
    EXPECT_EQ(opened, std::vector<std::string>{"b9.txt"});
    clickTwice(5000, 9000);
    EXPECT_EQ(opened.size(), 1u) << "the first click of the two was the answer to a question above the list";
}

// While a key is held, the window system sends pairs of release and press. Opening on each press
// would open the entry again and again.
TEST(EntryList, AnEnterThatIsHeldOpensOnce) {
    CKAVOROView view;
    view.showFolder(sampleTable(), ArcEntryMap::None);
    auto* list = static_cast<QAbstractItemView*>(view.currentWidget());
    list->setCurrentIndex(view.rows().index(0, 0));
    int opened = 0;
    QObject::connect(&view, &CKAVOROView::entryOpened, [&] { ++opened; });
    const auto send = [list](QEvent::Type type, quint64 time, bool isMarked = false) {
        QKeyEvent key(type, Qt::Key_Return, Qt::NoModifier, "\r", isMarked);
        key.setTimestamp(time);
        QApplication::sendEvent(list, &key);
    };
    send(QEvent::KeyPress, 1000);
    // The first pair is marked as a repeat. The second is not, and only the equal times of its
    // release and press, both 1700, give it away.
    for (const bool isMarked : {true, false}) {  // by Qt, which X11 does not always tell in time
        send(QEvent::KeyRelease, 1700, isMarked);
        send(QEvent::KeyPress, 1700, isMarked);
    }
    EXPECT_EQ(opened, 1);
    // 100 milliseconds between release and press mean that the key was really let go, so this
    // press counts again.
    send(QEvent::KeyRelease, 1800);
    send(QEvent::KeyPress, 1900);
    EXPECT_EQ(opened, 2);
}

// A click on the name of a selected entry begins a new name only when the list already had the
// keyboard. It then waits out the double-click interval, during which a command can still cancel
// it.
TEST(EntryList, AClickThatBringsTheKeyboardChangesNoName) {
    constexpr int interval = 20;  // milliseconds
    // A short interval keeps the waits short: after three times as long, a pending rename would
    // have been reported.
    QApplication::setDoubleClickInterval(interval);
    QWidget window;
    CKAVOROView view(&window);
    QLineEdit elsewhere(&window);
    view.resize(900, 600);
    window.show();
    QApplication::setActiveWindow(&window);
    // The keyboard starts in another field, so the first click below is the one that brings it to
    // the list.
    elsewhere.setFocus();
    const auto table = sampleTable();
    view.showFolder(table, ArcEntryMap::None);
    view.selectEntry(table->find("b9.txt"));
    int wanted = 0;
    QObject::connect(&view, &CKAVOROView::renameWanted, [&] { ++wanted; });
    auto* list = static_cast<QAbstractItemView*>(view.currentWidget());
    // Some pixels into the row, so that the click meets the name and not what stands before it.
    const QPoint name = list->visualRect(list->currentIndex()).topLeft() + QPoint(30, 5);
    ASSERT_TRUE(elsewhere.hasFocus());
    clickAt(*list, name);
    letPass(3 * interval);
    EXPECT_EQ(wanted, 0);
    clickAt(*list, name);
    // Qt sends this event ahead of a shortcut, so the list learns of the command before it runs
    // and can drop the pending rename.
    QKeyEvent command(QEvent::ShortcutOverride, Qt::Key_R, Qt::ControlModifier);
    QApplication::sendEvent(list, &command);
    letPass(3 * interval);
    EXPECT_EQ(wanted, 0) << "the user has gone on to a command";
    clickAt(*list, name);
    EXPECT_TRUE(WaitFor([&] { return wanted == 1; }));
}

// The row of docs is already the current one, so each click could be the second one on it. Only
// the click on the text itself may ask for a new name.
TEST(FolderTree, OnlyASecondClickOnTheNameChangesIt) {
    constexpr int interval = 20;  // milliseconds
    QApplication::setDoubleClickInterval(interval);
    CKAVOROTree tree;
    tree.resize(400, 300);
    tree.show();
    QApplication::setActiveWindow(&tree);
    tree.setFocus();
    const auto table = sampleTable();
    tree.showArchive(table, "sample.zip");
    tree.showFolder(table->find("docs"));
    // Lets anything still pending from showing the folder run out before the signals are counted.
    letPass(3 * interval);
    int wanted = 0;
    QObject::connect(&tree, &CKAVOROTree::renameWanted, [&] { ++wanted; });
    const QRect row = tree.visualRect(tree.currentIndex());
    for (const int x : {row.left() - 5, row.right() - 5}) {  // its arrow, and behind the name
        clickAt(tree, QPoint(x, row.center().y()));
        letPass(3 * interval);
        EXPECT_EQ(wanted, 0) << x;
    }
    clickAt(tree, QPoint(row.left() + 30, row.center().y()));
    EXPECT_TRUE(WaitFor([&] { return wanted == 1; }));
}

TEST(EntryList, ScreenReadersHearTheNameOfTheEntryInEveryView) {
    // Static because the update handler is a plain function pointer: the lambda below can become
    // one only without captures.
    static QStringList heard;
    const auto table = sampleTable();
    CKAVOROView view;
    view.showFolder(table, ArcEntryMap::None);
    view.show();
    // Qt sends accessibility updates only while a reader is active, so the platform's interface is
    // told that there is one.
    QPlatformAccessibility& readers = *QGuiApplicationPrivate::platform_integration->accessibility();
    readers.setActive(true);
    const auto before = QAccessible::installUpdateHandler([](QAccessibleEvent* event) {
        // A negative child means that the event is about the widget as a whole; only events about
        // a single item count here.
        if (event->type() != QAccessible::Focus || event->child() < 0) return;
        heard << event->accessibleInterface()->text(QAccessible::Name);
    });
    for (const ViewMode mode : {ViewMode::Details, ViewMode::List, ViewMode::Tiles, ViewMode::DetailsLine}) {
        view.setViewMode(mode);
        for (const char* name : {"b9.txt", "A.png"}) {
            heard.clear();
            view.selectEntry(table->find(name));
            // Joining what was heard also catches a name that is read twice or a neighbour that is
            // read along with it.
            EXPECT_EQ(heard.join(" ").toStdString(), name) << "view " << static_cast<int>(mode);
        }
    }
    // The handler and the active state hold for the whole process and would go on recording in
    // later tests.
    QAccessible::installUpdateHandler(before);
    readers.setActive(false);
}

// A reader asks a whole list for its focus, item by item.
TEST(EntryList, ScreenReadersFindOneItemForEachEntryInIcons) {
    const auto table = sampleTable();
    CKAVOROView view;
    view.setViewMode(ViewMode::LargeIcons);
    view.showFolder(table, ArcEntryMap::None);
    view.show();
    view.selectEntry(table->find("b9.txt"));
    QAccessibleInterface* const icons = QAccessible::queryAccessibleInterface(view.findChild<EntryGrid*>());
    EXPECT_EQ(icons->childCount(), 5);
    EXPECT_EQ(icons->role(), QAccessible::Tree);

    QAccessibleInterface* const entry = icons->focusChild();
    const int before = icons->indexOfChild(entry);
    // The reader holds on to its interface across the sorting: the same object has to remain in
    // focus and keep its name, with only its index changed.
    view.sortBy(0, Qt::DescendingOrder);
    ASSERT_TRUE(WaitFor([&] { return icons->indexOfChild(entry) != before; }));
    EXPECT_EQ(icons->focusChild(), entry) << "it moves with the entry";
    EXPECT_EQ(entry->text(QAccessible::Name), "b9.txt");
    EXPECT_TRUE(entry->state().selected);
    // Once another folder is on show, the children have to be its entries and not ones kept from
    // before.
    view.showFolder(table, table->find("Docs"));
    EXPECT_EQ(icons->child(0)->text(QAccessible::Name), "y");
}

// At the start nothing is current or selected. With a single entry the keys have nowhere else to
// go, so the first press already has to select it.
TEST(EntryList, KeysSelectTheOnlyEntry) {
    auto table = std::make_shared<ArcEntryMap>();
    table->add("one.txt", facts(1));
    table->finish();
    for (const ViewMode mode : {ViewMode::Details, ViewMode::LargeIcons}) {
        for (const int key : {Qt::Key_Down, Qt::Key_Home, Qt::Key_End}) {
            CKAVOROView view;
            view.setViewMode(mode);
            view.show();
            view.showFolder(table, ArcEntryMap::None);
            EXPECT_EQ(view.selectedCount(), 0);
            PressKey(view.currentWidget(), key);
            EXPECT_EQ(view.selectedCount(), 1) << key;
            // The rounds share one table, and the selection lives on in its marks. Without this,
            // the next view would begin with the entry selected.
            table->marks[0] = 0;
        }
    }
}

TEST(EntryList, TheFieldCoversBothLinesOfALongName) {
    auto table = std::make_shared<ArcEntryMap>();
    table->add("a name that takes two lines under its icon.txt", facts(1));
    table->finish();
    CKAVOROView view;
    view.setViewMode(ViewMode::LargeIcons);
    view.resize(900, 600);
    view.show();
    view.showFolder(table, ArcEntryMap::None);
    // The table holds one entry, which therefore has the number 0.
    view.editName(0);
    const auto* field = view.findChild<QLineEdit*>("name");
    ASSERT_TRUE(field);
    EXPECT_GE(field->height(), 2 * view.fontMetrics().height());
}

TEST(EntryList, ANameIsTypedInSightWhereverTheListWasScrolled) {
    CKAVOROView view;
    view.setViewMode(ViewMode::Details);
    view.resize(300, 200);
    view.show();
    view.showFolder(sampleTable(), ArcEntryMap::None);
    auto* list = qobject_cast<QAbstractItemView*>(view.currentWidget());
    QScrollBar* bar = list->horizontalScrollBar();
    // The width is known only after the layout. The list has to scroll by more than its 300
    // pixels, so that its right end leaves the name column out of sight.
    EXPECT_TRUE(WaitFor([&] { return bar->maximum() > 300; }));
    bar->setValue(bar->maximum());
    view.editName(view.rows().entry(0));
    // The place counts from the left edge of the field's parent, so a negative one would mean that
    // the name begins out of sight.
    EXPECT_GE(view.findChild<QLineEdit*>("name")->x(), 0);
}

// A quick hand clicks three times to open an entry: what is typed next is not meant as its name.
TEST(EntryList, OnlyASlowSecondClickBeginsANewName) {
    CKAVOROView view;
    view.resize(900, 600);
    view.show();
    view.activateWindow();
    const auto table = sampleTable();
    view.showFolder(table, ArcEntryMap::None);
    view.selectEntry(table->find("b9.txt"));
    auto* const list = static_cast<QAbstractItemView*>(view.currentWidget());
    // The keyboard has to be in the list beforehand, since a click that brings it never begins a
    // name and would make the check below pass for the wrong reason.
    list->setFocus();
    ASSERT_TRUE(WaitFor([&] { return list->hasFocus(); }));
    const QRect row = list->visualRect(list->currentIndex().siblingAtColumn(0));
    const QPointF name(row.left() + 40, row.center().y());
    const auto click = [&](QEvent::Type press) {
        for (const QEvent::Type type : {press, QEvent::MouseButtonRelease}) sendButton(*list, type, name);
    };
    // Waits twice the double-click interval, so that a rename still pending has been reported and
    // the next click no longer belongs to the former ones.
    const auto rest = [] {
        QElapsedTimer since;
        since.start();
        return WaitFor([&] { return since.hasExpired(2 * QApplication::doubleClickInterval()); });
    };
    int begun = 0;
    QObject::connect(&view, &CKAVOROView::renameWanted, &view, [&] { ++begun; });
    // The handler blocks for longer than the interval. By the clock the third click then looks
    // slow, though the user made it quickly, and it must still not begin a name.
    QObject::connect(list, &QAbstractItemView::doubleClicked, list,
                     [] { QThread::msleep(QApplication::doubleClickInterval() + 1); });  // a slow disk
    ASSERT_TRUE(rest());
    // Three quick clicks arrive as press, double click, press, each followed by its release.
    for (const QEvent::Type press : {QEvent::MouseButtonPress, QEvent::MouseButtonDblClick, QEvent::MouseButtonPress})
        click(press);
    ASSERT_TRUE(rest());
    EXPECT_EQ(begun, 0);
    click(QEvent::MouseButtonPress);
    EXPECT_TRUE(WaitFor([&] { return begun == 1; }));
}

TEST(EntryList, OnlyOneNameIsTypedAtATime) {
    CKAVOROView view;  // not in front, as after a refused name
    view.showFolder(sampleTable(), ArcEntryMap::None);
    view.editNewItem(true, "first");
    view.editNewItem(true, "second");
    // A field that is closed is only marked for deletion, and findChildren would still count it
    // until this event has run.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    const QList<QLineEdit*> fields = view.findChildren<QLineEdit*>("name");
    ASSERT_EQ(fields.size(), 1);
    EXPECT_EQ(fields.front()->text(), "second");
}

// After Return the name arrives through the event loop and not at once. If another table is shown
// in between, the entry number would mean something else, so the name has to be dropped.
TEST_F(NamesInList, ATypedNameIsForTheEntryThatWasThereThen) {
    const auto type = [&](const QString& name) {
        view.editName(table->find("b9.txt"), name);
        PressKey(view.findChild<QLineEdit*>("name"), Qt::Key_Return);
    };
    type("first");
    QCoreApplication::processEvents();
    type("second");
    // Equal content does not help: it is a new table that has not taken over anything from the old
    // one, so "second" must get lost.
    view.showFolder(sampleTable(), ArcEntryMap::None);  // another archive, before the name has arrived
    QCoreApplication::processEvents();
    EXPECT_EQ(entered, std::vector<QString>{"first"});
}

// When only the entry's own extension is left, as when composed letters are broken off, the old
// name stays: ".txt" for b9.txt reports "b9.txt". Other names that begin with a dot are meant as
// they stand, such as ".config".
TEST_F(NamesInList, ABareExtensionIsNotTakenAsTheName) {
    const auto leaveOnly = [&](const QString& name, bool isComposed, const QString& before = {}) {
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);  // the last field
        view.editName(table->find("b9.txt"), before);
        auto* const field = view.findChild<QLineEdit*>("name");
        // The first event shows a letter that is still being composed; the second is empty and
        // ends the composing without committing anything.
        QInputMethodEvent composing("か", {}), broken;
        for (QInputMethodEvent* event : {&composing, &broken}) {
            if (isComposed) QCoreApplication::sendEvent(field, event);
        }
        field->setText(name);
        return field;
    };
    for (const auto& [name, isComposed] : {std::pair(".txt", true), {".config", true}, {".txt", false}}) {
        leaveOnly(name, isComposed);
        EXPECT_TRUE(NameField::finishTyping());
    }
    // The field opens with "my.htaccess", but the entry is still b9.txt, so ".htaccess" is not its
    // extension and is taken as typed.
    leaveOnly(".htaccess", false, "my.htaccess");
    EXPECT_TRUE(NameField::finishTyping());
    // Return has to follow the same rule as finishTyping, but its name arrives only with the next
    // events.
    PressKey(leaveOnly(".txt", true), Qt::Key_Return);
    QCoreApplication::processEvents();
    EXPECT_EQ(entered, (std::vector<QString>{"b9.txt", ".config", "b9.txt", ".htaccess", "b9.txt"}));
}

// The field opens with the stem selected, so the insertion replaces "b9" and leaves ".txt"
// standing. The line break must go without cutting off what follows it.
TEST_F(NamesInList, ACopiedLineBecomesANameWithoutItsLineBreak) {
    view.editName(table->find("b9.txt"));
    view.findChild<QLineEdit*>("name")->insert("騎士\n");  // as pasted over the selected stem
    EXPECT_TRUE(NameField::finishTyping());
    EXPECT_EQ(entered, std::vector<QString>{"騎士.txt"});
}

TEST(FolderTree, TheFieldShowsAllOfWhatIsBeingComposed) {
    CKAVOROTree tree;
    tree.resize(900, 600);
    tree.show();
    const auto table = sampleTable();
    tree.showArchive(table, "sample.zip");
    tree.editName(table->find("docs"));
    auto* const field = tree.findChild<QLineEdit*>("name");
    ASSERT_TRUE(field);
    // Letters still being composed are not part of the field's text, so a width taken from the
    // text alone would be too small for these twenty.
    const QString reading(20, u'か');
    QInputMethodEvent composing(reading, {});
    QCoreApplication::sendEvent(field, &composing);
    EXPECT_GT(field->width(), field->fontMetrics().horizontalAdvance(reading));
}

// Under Wayland a key can arrive before the window has the keyboard back, and an archive may be read anew meanwhile.
TEST(EntryList, GetsTheKeyboardOfANameThatEndsBehindAnotherWindow) {
    QWidget window, other;
    // Stands in the same window as a second widget that could receive the keyboard when the field
    // disappears.
    QLineEdit address(&window);
    CKAVOROView view(&window);
    view.resize(900, 600);
    window.show();
    const auto table = sampleTable();
    view.showFolder(table, ArcEntryMap::None);
    view.editName(table->find("b9.txt"));
    QWidget* const field = view.findChild<QLineEdit*>("name");
    ASSERT_EQ(field, window.focusWidget());
    other.show();
    other.activateWindow();
    // From here on the field no longer has the active focus, yet Escape is still sent to it.
    ASSERT_TRUE(WaitFor([&] { return QApplication::activeWindow() == &other; }));
    QKeyEvent escape(QEvent::KeyPress, Qt::Key_Escape, Qt::NoModifier);
    QCoreApplication::sendEvent(field, &escape);
    EXPECT_EQ(view.currentWidget(), window.focusWidget());
}

// Under Wayland the click that brings a window back arrives before the window has the keyboard.
TEST(EntryList, ATypedNameCountsWhenTheUserComesBackFromAnotherWindowToAnotherEntry) {
    QWidget window, other;
    CKAVOROView view(&window);
    view.resize(900, 600);
    window.show();
    const auto table = sampleTable();
    view.showFolder(table, ArcEntryMap::None);
    // Waits until the window really is the active one, since activation is only a request to the
    // window system.
    const auto goTo = [](QWidget& wanted) {
        wanted.show();
        wanted.activateWindow();
        return WaitFor([&] { return QApplication::activeWindow() == &wanted; });
    };
    std::vector<QString> entered;
    collectNames(view, entered);
    ASSERT_TRUE(goTo(window));
    view.editName(table->find("b9.txt"), "new.txt");
    ASSERT_TRUE(view.findChild<QLineEdit*>("name")->hasFocus());
    ASSERT_TRUE(goTo(other));
    QCoreApplication::processEvents();
    // Going to another window is not yet the end of typing, so the name is neither reported nor
    // dropped.
    EXPECT_TRUE(entered.empty()) << "the user may come back to the name";

    // Makes b10.txt the current entry, so that its row gives the place to click; this alone is not
    // the user's click.
    view.selectEntry(table->find("b10.txt"));
    const auto* list = static_cast<QAbstractItemView*>(view.currentWidget());
    const QPoint place = list->visualRect(list->currentIndex()).center();
    // Goes through Qt's own handling of window events, because sendEvent would not move the focus.
    // The first place counts from the window, the second from the screen.
    const auto mouse = [&](Qt::MouseButtons held, QEvent::Type type) {
        const QWidget* rows = list->viewport();
        qt_handleMouseEvent(window.windowHandle(), rows->mapTo(&window, place), rows->mapToGlobal(place), held,
                            Qt::LeftButton, type, Qt::NoModifier, 1);
    };
    // The click arrives before the window is active again, and the name counts only once the
    // window has come back.
    mouse(Qt::LeftButton, QEvent::MouseButtonPress);
    mouse(Qt::NoButton, QEvent::MouseButtonRelease);
    ASSERT_TRUE(goTo(window));
    QCoreApplication::processEvents();
    EXPECT_EQ(entered, std::vector<QString>{"new.txt"});
}

TEST(EntryList, ZoomingKeepsTheProportionsOfTheColumns) {
    CKAVOROView view;
    view.setViewMode(ViewMode::Details);
    view.resize(900, 600);
    view.show();
    view.showFolder(sampleTable(), ArcEntryMap::None);
    const QHeaderView& header = *static_cast<QTreeView*>(view.currentWidget())->header();
    // The width of the date column in units of the size column. A zoom that widened each column by
    // the same number of pixels would change it.
    const auto proportion = [&] {
        return double(header.sectionSize(int(Column::Modified))) / header.sectionSize(int(Column::Size));
    };
    const double before = proportion();
    const int width = header.sectionSize(int(Column::Size));
    for (int step = 0; step < 5; ++step) EXPECT_TRUE(view.zoom(1));
    const int larger = header.sectionSize(int(Column::Size));
    EXPECT_GT(larger, width);
    // Widths are whole pixels, so the proportion can only be kept roughly.
    EXPECT_NEAR(proportion(), before, 0.1);

    // Twice the letters as they are now, so the columns have to grow beyond the width already
    // reached by zooming.
    WriteProfileInt({"Fonts", "FontPoint"}, 2 * view.font().pointSize());
    view.readSettings();  // as after a change in the options
    EXPECT_GT(header.sectionSize(int(Column::Size)), larger);
    // Views made later read their letters from this section.
    DeleteProfileSection("Fonts");
}

TEST(EntryList, ColumnsGrowWithTheLettersOfTheDesktop) {
    const QFont usual = QApplication::font();
    // Each call makes a new view and stores its settings, so the next call starts from the widths
    // saved by the one before. The second call shows that saving and reading do not change them.
    const auto sizeColumn = [] {
        CKAVOROView view;
        view.setViewMode(ViewMode::Details);
        const int width = static_cast<QTreeView*>(view.currentWidget())->header()->sectionSize(int(Column::Size));
        view.saveSettings();
        return width;
    };
    const int before = sizeColumn();
    EXPECT_EQ(sizeColumn(), before);
    QFont larger = usual;
    larger.setPointSize(2 * usual.pointSize());
    QApplication::setFont(larger);
    // The saved width belongs to smaller letters. With letters twice as large it has to be scaled,
    // and more than one and a half times is enough to show that.
    EXPECT_GT(sizeColumn(), before * 3 / 2);
    QApplication::setFont(usual);
    // Scaling up, saving and scaling down again each round to whole pixels, hence the margin of 5.
    EXPECT_NEAR(sizeColumn(), before, 5);
}

// Holding the button on the space below the rows fits the columns to their content after a while.
// If a dialog opens during the press, its release never reaches the list, and the time running out
// must not count as holding.
TEST(EntryList, APressThatBringsUpADialogIsNotALongOne) {
    CKAVOROView view;
    view.setViewMode(ViewMode::Details);
    view.resize(900, 600);
    view.show();
    const std::shared_ptr<ArcEntryMap> table = sampleTable();
    view.showFolder(table, ArcEntryMap::None);
    auto* list = static_cast<QTreeView*>(view.currentWidget());
    const auto width = [&] { return list->header()->sectionSize(int(Column::Name)); };
    const int before = width();
    const auto press = [&] {
        const QPointF below = list->viewport()->rect().bottomLeft();
        QMouseEvent event(QEvent::MouseButtonPress, below, list->viewport()->mapToGlobal(below), Qt::LeftButton,
                          Qt::LeftButton, Qt::NoModifier);
        QApplication::sendEvent(list->viewport(), &event);
    };
    QDialog dialog(&view);
    dialog.setModal(true);
    press();
    dialog.show();
    // The wait is a timer directly below the view. One has to be active first, or the later check
    // that none is would prove nothing.
    const QList<QTimer*> timers = view.findChildren<QTimer*>(Qt::FindDirectChildrenOnly);
    ASSERT_TRUE(std::ranges::any_of(timers, &QTimer::isActive));
    EXPECT_TRUE(WaitFor([&] { return std::ranges::none_of(timers, &QTimer::isActive); }));
    EXPECT_EQ(width(), before);
    dialog.hide();
    // The same press without a dialog does change the width, so the check above did not pass for
    // want of any effect.
    press();
    EXPECT_TRUE(WaitFor([&] { return width() != before; }));
    // A fitted width lasts only while the same folder of the same archive is on show. Another
    // archive or another folder brings the former width back; a new listing of the folder does
    // not.
    view.setArchive({.path = "/other.zip"});
    EXPECT_EQ(width(), before) << "for the next archive it would be too narrow";
    press();
    EXPECT_TRUE(WaitFor([&] { return width() != before; }));
    view.showFolder(table, ArcEntryMap::None);
    EXPECT_NE(width(), before) << "the same folder, read again";
    view.showFolder(table, table->find("docs"));
    EXPECT_EQ(width(), before) << "for the next folder, too";
    view.showFolder(table, ArcEntryMap::None);
    press();
    EXPECT_TRUE(WaitFor([&] { return width() != before; }));
    // One step up and one down lead back to the same letters, but the width kept for later is
    // scaled twice, so the last check allows 10 pixels for rounding.
    EXPECT_TRUE(view.zoom(1) && view.zoom(-1));
    view.setArchive({.path = "/third.zip"});
    EXPECT_NEAR(width(), before, 10) << "also after another size of letters";
    DeleteProfileSection("Fonts");
}

TEST(EntryList, AfterThePicturesTheFormerViewComesBack) {
    WriteProfileInt({"Option", "AllIconMenu"}, 1);
    {
        CKAVOROView view;
        view.setViewMode(ViewMode::Tiles);
        // Pictures need large icons, so this changes the view mode. The mode before it has to be
        // remembered and saved too, as a second view is the one that goes back to it.
        view.setThumbnails(true);
        EXPECT_EQ(view.viewMode(), ViewMode::LargeIcons);
        view.saveSettings();
    }
    CKAVOROView view;
    ASSERT_TRUE(view.showsThumbnails());
    view.setThumbnails(false);
    EXPECT_EQ(view.viewMode(), ViewMode::Tiles);
}

TEST(EntryList, LookComesBackAtTheNextStart) {
    {
        CKAVOROView view;
        // With this size set, a zoom step goes on to the next size of the pictures, from 64 to 96.
        view.setThumbnailSize(64);
        EXPECT_TRUE(view.zoom(1));
        EXPECT_EQ(view.thumbnailSize(), 96);
        view.setThumbnails(false);
        view.setViewMode(ViewMode::Tiles);
        view.sortBy(static_cast<int>(Column::Modified), Qt::DescendingOrder);
        view.saveSettings();
    }
    CKAVOROView view;
    EXPECT_EQ(view.viewMode(), ViewMode::Tiles);
    EXPECT_EQ(view.thumbnailSize(), 96);
    EXPECT_FALSE(view.showsThumbnails());
    EXPECT_EQ(view.sortColumn(), -1) << "the order only when the user wants it kept";
    // The order was saved in any case; this setting only decides whether a new view takes it up,
    // which is why it is written before the view is made and can go right after.
    WriteProfileInt({"Option", "NotSortList"}, 0);
    CKAVOROView sorted;
    DeleteProfileValue({"Option", "NotSortList"});
    EXPECT_EQ(sorted.sortColumn(), static_cast<int>(Column::Modified));
    EXPECT_EQ(sorted.sortDirection(), Qt::DescendingOrder);
}

TEST(EntryList, ColumnDialogShowsHidesAndOrders) {
    CKAVOROView view;
    // Has to be set up before the dialog is asked for, since the steps run while
    // showColumnSettings is waiting for it.
    WhenDialogOpens([](QWidget* dialog) {
        auto* columns = Control<QListWidget>(dialog, ColumnControl::Columns);
        columns->setCurrentRow(1);  // the size goes before the name
        Press(dialog, ColumnControl::Up);
        // Moving the size up has only swapped places 0 and 1, so the item in place 2 is still
        // column 2.
        columns->item(2)->setCheckState(Qt::Unchecked);
        auto* lines = Control<QListWidget>(dialog, ColumnControl::Lines);
        // Removes the lines from the end of the list's start, row 1 each time, until a single one
        // is left to be replaced.
        while (lines->count() > 1) {
            lines->setCurrentRow(1);
            Press(dialog, ColumnControl::RemoveLine);
        }
        columns->setCurrentRow(3);
        Press(dialog, ColumnControl::TakeLine);
        Press(dialog, Button::Ok);
    });
    view.showColumnSettings();
    view.saveSettings();
    // A new view shows what was really saved, not what the first one still holds.
    const CKAVOROView next;
    const QHeaderView& header = *next.findChild<QTreeView*>()->header();
    std::string order;
    for (int place = 0; place < header.count(); ++place) {
        const int column = header.logicalIndex(place);
        if (!header.isSectionHidden(column)) order += std::to_string(column);
    }
    // Column 1 now stands before column 0 and column 2 is hidden. Column 3 is thus in place 2
    // among the visible ones, counted from 0, which is the 2 in the tile order below.
    EXPECT_EQ(order, "10345678");
    EXPECT_EQ(GetProfileString({"Column", "TileOrder"}), "20") << "the third column on the only line";
}

TEST(EntryList, TilesShowTheChosenLines) {
    // Writes the order, makes a view that cleans it up, and returns the height of a tile. The
    // cleaned text has to be back in the profile, not just used.
    const auto tileHeight = [](const char* order, const char* cleaned) {
        WriteProfileString({"Column", "TileOrder"}, order);
        CKAVOROView view;
        view.setViewMode(ViewMode::Tiles);
        view.showFolder(sampleTable(), ArcEntryMap::None);
        EXPECT_EQ(GetProfileString({"Column", "TileOrder"}), cleaned);
        return static_cast<QAbstractItemView*>(view.currentWidget())->sizeHintForRow(0);
    };
    // Five lines are taller than the three or four that remain: "3314a9" loses its second 3 and
    // the letter. Zeros may repeat, as "3200" stays whole, though "0200" loses its first one.
    EXPECT_GT(tileHeight("134560", "134560"), tileHeight("3314a9", "3149"));
    tileHeight("0200", "020");
    tileHeight("3200", "3200");

    WriteProfileString({"Column", "TileOrder"}, "130");  // size and date
    CKAVOROView view;
    // The digits are places in the header, not fixed columns. Moving the size from place 1 to 4
    // shifts the date from 3 to 2, so "130" has to become "420" for the same two lines.
    view.findChild<QTreeView*>()->header()->moveSection(1, 4);
    EXPECT_EQ(GetProfileString({"Column", "TileOrder"}), "420") << "the same two, where they are now";
    DeleteProfileValue({"Column", "TileOrder"});
}

TEST(EntryList, SortsAMillionEntriesOnAWorker) {
    auto table = std::make_shared<ArcEntryMap>();
    constexpr uint32_t count = 1'000'000;
    for (uint32_t i = 0; i < count; ++i) {
        // 7919 is a prime that does not divide 1,000,000, so each number below count turns up
        // exactly once; for i = 127 the product 1,005,713 gives 5713. The product can exceed 32
        // bits, hence the 64-bit step.
        const uint32_t number = static_cast<uint32_t>(uint64_t(i) * 7919 % count);  // each once, mixed up
        // The sizes run against the numbers: the smallest size, 1, belongs to number 999,999.
        // Sorting by size must therefore turn the order by name round.
        table->add("file " + std::to_string(number) + ".txt", facts(count - number));
    }
    table->finish();
    CKAVOROView view;
    view.resize(900, 600);
    view.show();
    view.showFolder(table, ArcEntryMap::None);
    EntryListModel& rows = view.rows();
    const auto expectOrder = [&](auto numberAt) {
        // Checked directly after sortBy, while the worker is still busy. The loop then waits for
        // the signal that the new order is in place.
        EXPECT_TRUE(rows.isSorting()) << "the window must not wait";
        QEventLoop loop;
        QObject::connect(&rows, &EntryListModel::sorted, &loop, &QEventLoop::quit);
        loop.exec();
        // Looks at every 997th row, about a thousand in all, since comparing a million names would
        // take too long.
        for (uint32_t row = 0; row < count; row += 997) {
            ASSERT_EQ(table->name(rows.entry(static_cast<int>(row))), "file " + std::to_string(numberAt(row)) + ".txt");
        }
    };
    view.sortBy(0, Qt::AscendingOrder);
    expectOrder([](uint32_t row) { return row; });
    view.sortBy(static_cast<int>(Column::Size), Qt::AscendingOrder);
    expectOrder([](uint32_t row) { return count - 1 - row; });
}

// The archive itself is the single top node, with the folders below it and no files. The list and
// the tree follow each other, but only a choice made in the tree is reported.
TEST(FolderTree, ShowsFoldersAndFollowsTheList) {
    CKAVOROTree tree;
    const auto table = sampleTable();
    tree.showArchive(table, "sample.zip");
    const QAbstractItemModel& model = *tree.model();
    const QModelIndex top = model.index(0, 0);
    EXPECT_EQ(top.data().toString(), "sample.zip");
    ASSERT_EQ(model.rowCount(top), 2) << "names that differ in case are two folders";
    const QModelIndex docs = model.index(1, 0, top);
    EXPECT_EQ(docs.data().toString(), "docs");
    EXPECT_EQ(model.rowCount(docs), 1);
    EXPECT_EQ(model.parent(model.index(0, 0, docs)), docs);

    // Starts at 0, which differs from the number of docs, so that an unwanted signal from
    // showFolder would show.
    uint32_t opened = 0;
    QObject::connect(&tree, &CKAVOROTree::folderOpened, [&](uint32_t folder) { opened = folder; });
    tree.showFolder(table->find("docs/deep"));
    EXPECT_EQ(tree.currentIndex().data().toString(), "deep");
    EXPECT_EQ(opened, 0u) << "only the user's own choice is told";
    tree.setCurrentIndex(docs);
    EXPECT_EQ(opened, table->find("docs"));

    tree.toggleBranch();
    EXPECT_FALSE(tree.isExpanded(docs));
    tree.toggleBranch();
    EXPECT_TRUE(tree.isExpanded(docs));

    // A message comes up before the mouse is released.
    const QPoint place = tree.visualRect(top).center();
    QMouseEvent press(QEvent::MouseButtonPress, place, tree.viewport()->mapToGlobal(place), Qt::LeftButton,
                      Qt::LeftButton, Qt::NoModifier);
    QCoreApplication::sendEvent(tree.viewport(), &press);
    // The press alone has already moved the current node but reports nothing yet, since the folder
    // opens with the release.
    EXPECT_EQ(opened, table->find("docs"));
    // The message takes the keyboard and the release will not come, so losing the focus has to
    // report the folder; None is the top of the archive.
    QFocusEvent leave(QEvent::FocusOut, Qt::ActiveWindowFocusReason);
    QCoreApplication::sendEvent(&tree, &leave);
    EXPECT_EQ(opened, ArcEntryMap::None);
}

// Whoever types fast presses the next key before the arrow is up again.
TEST(FolderTree, ACommandMeansTheFolderThatAHeldArrowHasReached) {
    CKAVOROTree tree;
    const auto table = sampleTable();
    tree.showArchive(table, "sample.zip");
    tree.showFolder(table->find("Docs"));
    uint32_t opened = ArcEntryMap::None;
    QObject::connect(&tree, &CKAVOROTree::folderOpened, [&](uint32_t folder) { opened = folder; });
    // A press without its release is an arrow still held down: the current node moves on, but the
    // list is not told yet.
    QKeyEvent arrow(QEvent::KeyPress, Qt::Key_Down, Qt::NoModifier);
    QCoreApplication::sendEvent(&tree, &arrow);
    ASSERT_EQ(tree.currentIndex().data().toString(), "docs");
    EXPECT_EQ(opened, ArcEntryMap::None) << "the list waits while the user runs through the tree";
    // Qt offers a key to the focus widget in this way before running a shortcut. The tree has to
    // report the folder now, or the command would work on the one the list still shows.
    QKeyEvent offer(QEvent::ShortcutOverride, Qt::Key_Delete, Qt::NoModifier);
    QCoreApplication::sendEvent(&tree, &offer);
    EXPECT_EQ(opened, table->find("docs"));
}

TEST(FolderTree, ClosingAFolderMarksItInPlaceOfOneInIt) {
    const std::shared_ptr<ArcEntryMap> table = sampleTable();
    CKAVOROTree tree;
    std::vector<uint32_t> opened;
    QObject::connect(&tree, &CKAVOROTree::folderOpened, [&](uint32_t folder) { opened.push_back(folder); });
    tree.showArchive(table, "a.zip");
    const uint32_t docs = table->find("docs"), deep = table->find("docs/deep");
    tree.showFolder(deep);
    // The node of docs, one level above the current docs/deep.
    const QModelIndex node = tree.currentIndex().parent();
    // Collapsing hides the current node, so its folder becomes the current one and is reported
    // once.
    tree.collapse(node);
    EXPECT_EQ(tree.currentIndex(), node);
    EXPECT_EQ(opened, std::vector{docs}) << "the list shows it, too";
    // Now the current folder lies outside docs, so closing docs must neither move the mark nor
    // report anything.
    tree.showFolder(table->find("Docs"));
    tree.expand(node);
    tree.collapse(node);
    EXPECT_EQ(opened.size(), 1u) << "another one stays";
}

TEST(RowLook, TheSettingsHideTheSelectionAndUnderlineWhatTheMouseIsOn) {
    // The settings are written just before ApplyRowLook, which has to see them at once, without a
    // view being made anew.
    const auto look = [](int showsAlways, int points, int underlines) {
        WriteProfileInt({"Option", "ShowSelAlways"}, showsAlways);
        WriteProfileInt({"Option", "PointClick"}, points);
        WriteProfileInt({"Option", "UnderLineHot"}, underlines);
        QStyleOptionViewItem row;  // of a view without the focus
        // Selected and under the mouse, but neither focused nor in an active window, so the
        // setting alone decides whether the selection shows.
        row.state = QStyle::State_Selected | QStyle::State_MouseOver;
        ApplyRowLook(row);
        return std::pair(row.state.testFlag(QStyle::State_Selected), row.font.underline());
    };
    EXPECT_EQ(look(1, 1, 1), std::pair(true, true));
    // Underlining was asked for here too, but it takes effect only together with PointClick.
    EXPECT_EQ(look(0, 0, 1), std::pair(false, false));
    for (SettingName name : std::vector<SettingName>{"ShowSelAlways", "PointClick", "UnderLineHot"})
        DeleteProfileValue({"Option", name});
}
