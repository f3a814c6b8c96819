// Commands that concern only list and tree: selection, order, view mode, pictures and open branches.

#include "app/core/navigation_sound.h"
#include "app/frame/main_frame.h"
#include "app/frame/status_bar.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "app/views/zoom_gesture.h"
#include "common/look/text.h"

namespace {

struct SortCommand {
    Cmd command;
    Column column;
};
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

}  // namespace

void CMainFrame::bindListCommands() {
    m_commands.bind(Cmd::SelectAll, [this] {
        m_list->setFocus();
        m_list->selectAll();
    });
    m_commands.bind(Cmd::InvertSelection, [this] {
        m_list->setFocus();
        m_list->invertSelection();
    });
    bindTreeBranch();
    m_commands.bind(Cmd::ShowColumnSettings, [this] { m_list->showColumnSettings(); });

    for (const auto& [command, mode] : modeCommands) {
        m_commands.bindChecked(
            command, [this, wanted = mode] { m_list->setViewMode(wanted); },
            [this, wanted = mode] { return m_list->viewMode() == wanted; });
    }
    m_commands.bind(Cmd::NextViewMode, [this] { m_list->showNextViewMode(); });
    m_commands.bindChecked(
        Cmd::ToggleThumbnails, [this] { m_list->setThumbnails(!m_list->showsThumbnails()); },
        [this] { return m_list->showsThumbnails(); });
    for (const auto& [command, pixels] : sizeCommands) {
        m_commands.bindChecked(
            command, [this, wanted = pixels] { m_list->setThumbnailSize(wanted); },
            [this, wanted = pixels] { return m_list->thumbnailSize() == wanted; });
    }

    for (const auto& [command, column] : sortCommands) {
        const int number = static_cast<int>(column);
        m_commands.bindChecked(
            command, [this, number] { m_list->sortBy(number, m_list->sortDirection()); },
            [this, number] { return m_list->sortColumn() == number; });
    }
    m_commands.bindChecked(
        Cmd::SortNone, [this] { m_list->sortBy(-1, Qt::AscendingOrder); }, [this] { return m_list->sortColumn() < 0; });
    const std::pair<Cmd, Qt::SortOrder> directions[] = {{Cmd::SortAscending, Qt::AscendingOrder},
                                                        {Cmd::SortDescending, Qt::DescendingOrder}};
    for (const auto& [command, direction] : directions) {
        m_commands.bindChecked(
            command, [this, way = direction] { m_list->sortBy(m_list->sortColumn(), way); },
            [this, way = direction] { return m_list->sortColumn() >= 0 && m_list->sortDirection() == way; });
    }
    connect(m_tree, &CKAVOROTree::statusTextWanted, m_status, &ArchiveStatusBar::showText);
    connect(m_list, &CKAVOROView::statusTextWanted, this, [this](const QString& text) {
        if (isIdle()) showOutcome(text);
    });
    connect(m_list, &CKAVOROView::lookChanged, &m_commands, &CommandTable::update);
    connect(m_list, &CKAVOROView::listFontChanged, m_tree, &QWidget::setFont);
    new ZoomGesture(*m_tree, [this](int direction) { return m_list->zoom(direction); });
    m_tree->setFont(m_list->font());
    connect(m_tree, &CKAVOROTree::folderOpened, this, PlayNavigateSound);
    connect(m_list, &CKAVOROView::entryOpened, this, [this](uint32_t entry) {
        if (m_list->rows().entries().isFolder(entry)) PlayNavigateSound();
    });
    connect(m_list, &CKAVOROView::upWanted, this, &CMainFrame::OnFolderUp);
    connect(m_list, &CKAVOROView::propertiesWanted, m_commands.action(Cmd::ShowProperties), &QAction::trigger);
}

// One command opens everything below a folder or closes it, and says which.
void CMainFrame::bindTreeBranch() {
    m_commands.bind(Cmd::ToggleTreeBranch, [this] { m_tree->toggleBranch(); });
    const auto rename = [this] {
        m_commands.action(Cmd::ToggleTreeBranch)
            ->setText(Tr(m_tree->isBranchOpen() ? Str::CollapseMenu : Str::ExpandAllBelowMenu));
    };
    connect(m_tree, &QTreeView::expanded, this, rename);
    connect(m_tree, &QTreeView::collapsed, this, rename);
    connect(m_tree->selectionModel(), &QItemSelectionModel::currentChanged, this, rename);
}
