/*
 * Connects the commands for selection, view mode, thumbnails and sorting with the list, and one
 * command with the folder tree. The choices come from small tables, and each is bound with an
 * action and a test that asks the list for its present state, so check marks follow the list and
 * are not stored here. Signals run the other way: a changed look refreshes the commands, and a
 * changed font goes to the tree. The handlers refer to the window's list and tree, so these have
 * to exist before binding and outlive the commands.
 */
#include "app/frame/list_commands.h"

#include "app/core/navigation_sound.h"
#include "app/frame/frame_commands.h"
#include "app/frame/main_frame.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "app/views/zoom_gesture.h"
#include "common/look/text.h"

namespace {

struct SortCommand {
    Cmd command;
    Column column;
};
// SortNone is absent because it has no column; it is bound separately. A command added here also
// has to join the exclusive group in frame_menus.cpp, or two columns could appear checked.
constexpr SortCommand sortCommands[] = {
    {Cmd::SortByName, Column::Name},
    {Cmd::SortBySize, Column::Size},
    {Cmd::SortByType, Column::Type},
    {Cmd::SortByModified, Column::Modified},
    {Cmd::SortByPackedSize, Column::PackedSize},
    {Cmd::SortByRatio, Column::Ratio},
    {Cmd::SortByMethod, Column::Method},
    {Cmd::SortByAttributes, Column::Attributes},
    {Cmd::SortByCrc, Column::Crc},
    {Cmd::SortByCreated, Column::Created},
};

struct ModeCommand {
    Cmd command;
    ViewMode mode;
};
// The same modes are listed as viewModes in frame_menus.cpp, so a new one has to be added in both
// places.
constexpr ModeCommand modeCommands[] = {
    {Cmd::ViewLargeIcons, ViewMode::LargeIcons},
    {Cmd::ViewSmallIcons, ViewMode::SmallIcons},
    {Cmd::ViewList, ViewMode::List},
    {Cmd::ViewDetails, ViewMode::Details},
    {Cmd::ViewDetailsFullRow, ViewMode::DetailsLine},
    {Cmd::ViewTiles, ViewMode::Tiles},
};

struct SizeCommand {
    Cmd command;
    int pixels;
};
constexpr SizeCommand sizeCommands[] = {
    {Cmd::Thumbnails32, 32},   {Cmd::Thumbnails48, 48},   {Cmd::Thumbnails64, 64},   {Cmd::Thumbnails96, 96},
    {Cmd::Thumbnails128, 128}, {Cmd::Thumbnails192, 192}, {Cmd::Thumbnails256, 256},
};

// One command opens everything below a folder or closes it, and says which.
void bindTreeBranch(CMainFrame& window) {
    CommandTable& commands = window.commands();
    CKAVOROTree& tree = window.tree();
    commands.bind(Cmd::ToggleTreeBranch, [&] { tree.toggleBranch(); });
    // The text depends on the current folder and on whether its branch is open, so it is set again
    // when a folder opens or closes and when the current one changes.
    const auto rename = [&] {
        commands.action(Cmd::ToggleTreeBranch)
            ->setText(Tr(tree.isBranchOpen() ? Str::CollapseMenu : Str::ExpandAllBelowMenu));
    };
    QObject::connect(&tree, &QTreeView::expanded, &window, rename);
    QObject::connect(&tree, &QTreeView::collapsed, &window, rename);
    // A view gets a new selection model when its model is set, so the tree must have its model by
    // now, or this connection would stay with the old one.
    QObject::connect(tree.selectionModel(), &QItemSelectionModel::currentChanged, &window, rename);
}

}  // namespace

// Has to run before MakeMenus, which expects bound commands.
void BindListCommands(CMainFrame& window) {
    CommandTable& commands = window.commands();
    CKAVOROView& list = window.list();
    CKAVOROTree& tree = window.tree();
    commands.bind(Cmd::SelectAll, [&] {
        // The focus moves first, so the keyboard goes on working in the list that shows the
        // selection.
        list.setFocus();
        list.selectAll();
    });
    commands.bind(Cmd::InvertSelection, [&] {
        list.setFocus();
        list.invertSelection();
    });
    bindTreeBranch(window);
    commands.bind(Cmd::ShowColumnSettings, [&] { list.showColumnSettings(); });

    for (const auto& [command, mode] : modeCommands) {
        // The mode is copied into both handlers, because they run long after this turn of the loop
        // has ended.
        commands.bindChecked(
            command, [&, wanted = mode] { list.setViewMode(wanted); },
            [&, wanted = mode] { return list.viewMode() == wanted; });
    }
    commands.bind(Cmd::NextViewMode, [&] { list.showNextViewMode(); });
    commands.bindChecked(
        Cmd::ToggleThumbnails, [&] { list.setThumbnails(!list.showsThumbnails()); },
        [&] { return list.showsThumbnails(); });
    for (const auto& [command, pixels] : sizeCommands) {
        commands.bindChecked(
            command, [&, wanted = pixels] { list.setThumbnailSize(wanted); },
            [&, wanted = pixels] { return list.thumbnailSize() == wanted; });
    }

    for (const auto& [command, column] : sortCommands) {
        const int number = static_cast<int>(column);
        // The direction is kept when the column changes: from name descending, choosing size gives
        // size descending.
        commands.bindChecked(
            command, [&, number] { list.sortBy(number, list.sortDirection()); },
            [&, number] { return list.sortColumn() == number; });
    }
    // A negative column means unsorted; -1 is what is set, but any negative number counts.
    commands.bindChecked(
        Cmd::SortNone, [&] { list.sortBy(-1, Qt::AscendingOrder); }, [&] { return list.sortColumn() < 0; });
    const std::pair<Cmd, Qt::SortOrder> directions[] = {{Cmd::SortAscending, Qt::AscendingOrder},
                                                        {Cmd::SortDescending, Qt::DescendingOrder}};
    for (const auto& [command, direction] : directions) {
        // Without a sorted column neither direction is checked. The direction must be copied,
        // since the array is local to this function.
        commands.bindChecked(
            command, [&, way = direction] { list.sortBy(list.sortColumn(), way); },
            [&, way = direction] { return list.sortColumn() >= 0 && list.sortDirection() == way; });
    }
    // While an operation runs, texts from the list are dropped, so they do not replace what is
    // shown about it.
    QObject::connect(&list, &CKAVOROView::statusTextWanted, &window, [&](const QString& text) {
        if (!window.document().operation()) window.showOutcome(text);
    });
    QObject::connect(&list, &CKAVOROView::lookChanged, &commands, &CommandTable::update);
    QObject::connect(&list, &CKAVOROView::listFontChanged, &tree, &QWidget::setFont);
    // Zooming over the tree is handed to the list. The tree's own font follows through
    // listFontChanged.
    new ZoomGesture(tree, [&](int direction) { return list.zoom(direction); });
    // The signal reports only later changes, so the font in use now is taken over once by hand.
    tree.setFont(list.font());
    QObject::connect(&tree, &CKAVOROTree::folderOpened, &window, PlayNavigateSound);
    QObject::connect(&list, &CKAVOROView::entryOpened, &window, [&](uint32_t entry) {
        // Files are reported here too, but the sound is for moving between folders.
        if (list.rows().entries().isFolder(entry)) PlayNavigateSound();
    });
    QObject::connect(&list, &CKAVOROView::upWanted, &window, [&] { GoFolderUp(window); });
    // Goes through the action, so the list takes the same way as the menu item.
    QObject::connect(&list, &CKAVOROView::propertiesWanted, commands.action(Cmd::ShowProperties), &QAction::trigger);
}
