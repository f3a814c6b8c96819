// The parts of the commands' rules, as the command table words them.

#include <QApplication>

#include "app/core/application.h"
#include "app/document/work_archives.h"
#include "app/frame/address_bar.h"
#include "app/frame/archive_transfers.h"
#include "app/frame/main_frame.h"
#include "app/frame/notification_icon.h"
#include "app/frame/tool_bar.h"
#include "app/operations/transfer_data.h"
#include "app/search/search_window.h"
#include "app/sites/open_sites.h"
#include "app/views/entry_view.h"
#include "common/files/folders.h"
#include "common/look/text.h"
#include "common/modules/modules.h"

namespace {

bool isOneOf(ArchiveTypeCode type, std::initializer_list<ArchiveTypeCode> types) {
    return std::find(types.begin(), types.end(), type) != types.end();
}

bool isSearchWindowOpen() {
    return std::ranges::any_of(QApplication::topLevelWidgets(), [](const QWidget* window) {
        return window->isVisible() && dynamic_cast<const CLzhFind*>(window);
    });
}

bool hasChangeableFile(const TabData& tab) {
    std::error_code ignored;
    return tab.isSite() || CheckFileWritable(tab.path, ignored) == Access::Changeable;
}

}  // namespace

bool CMainFrame::isChangeable() const {
    const TabData& tab = m_document.current();
    return isWritable(tab) && hasChangeableFile(tab);
}

CommandTable::Conditions CMainFrame::conditions() {
    using Type = ArchiveTypeCode;
    const auto tab = [this]() -> const TabData& { return m_document.current(); };
    const auto type = [this](std::initializer_list<Type> types) { return isOneOf(m_document.current().type, types); };
    const auto site = [this] { return FindOpenSite(m_document.current().path); };
    const auto tabs = [this] { return m_document.tabs().size(); };
    const auto selected = [this] { return m_list->selectedCount(); };
    CommandTable::Conditions conditions = {
        {"always", [] { return true; }},
        {"never", [] { return false; }},  // submenus, and what stands in a menu when there is nothing else
        {"not busy", [this] { return isIdle(); }},
        {"no listing running", [this] { return isIdle() || m_document.operation()->kind != OperationKind::List; }},
        {"no thumbnail being fetched",
         [this] { return isIdle() || m_document.operation()->kind != OperationKind::Thumbnails; }},
    };
    conditions.merge(CommandTable::Conditions{
        // the archive
        {"an archive is open", [this] { return hasArchive(); }},
        {"archive has entries", [this] { return hasEntries(); }},
        {"archive may be changed", [this] { return hasArchive() && isChangeable(); }},
        {"archive empty or may be changed", [this] { return !hasArchive() || isChangeable(); }},
        {"archive file not read-only",
         [=, this] {
             // At the top of the tree stands the file itself, which gets another name whatever its format. One
             // from inside another archive keeps its name, by which its changes find their way back.
             const bool isFile = !m_document.listFocus() && tab().currentFolder.empty();
             return isFile ? hasArchive() && !IsWorkCopy(tab().path) && !tab().isSite() && hasChangeableFile(tab())
                           : hasArchive() && isChangeable();
         }},
        {"disc image with entries",
         [=, this] { return hasEntries() && (type({Type::Iso}) || tab().headerKind == SevenZipFormatId::Iso); }},
        {"ZIP",
         [=] {
             return type({Type::Zip, Type::ZipWrite});
         }},
        {"ZIP or CAB",
         [=] {
             return type({Type::Zip, Type::ZipWrite, Type::Cab});
         }},
        {"LZH or ZIP",
         [=] {
             return type({Type::Lzh, Type::Zip, Type::ZipWrite});
         }},
        {"LZH, ZIP, CAB, RAR or plain 7z",
         [=] {
             return type({Type::Lzh, Type::Zip, Type::ZipWrite, Type::Cab, Type::Rar}) ||
                    (type({Type::SevenZip}) && tab().headerKind == SevenZipFormatId::SevenZip);
         }},
        {"no archive, or LZH, ZIP, RAR, 7z or FTP site",
         [=, this] {
             return !hasArchive() ||
                    (type({Type::Lzh, Type::Zip, Type::ZipWrite, Type::Rar, Type::SevenZip, Type::Ftp}) &&
                     isWritable(tab()));
         }},
        {"not GCA, not on an FTP site",
         [=] {
             return !type({Type::Gca, Type::Dgca, Type::Ftp});
         }},
        {"on an FTP site", [=] { return tab().isSite(); }},
        {"not on an FTP site", [=] { return !tab().isSite(); }},
        {"the site has a web address", [=] { return site() && !site()->webUrl.empty(); }},
        {"the site has a base folder and a local folder",
         [=] { return site() && !site()->baseDir.empty() && !site()->localDir.empty(); }},
        {"without the FTP add-on only with entries", [this] { return hasEntries() || FindArcLibrary("KavFTP.dll"); }},
    });
    conditions.merge(CommandTable::Conditions{
        // place and selection
        {"list active", [this] { return m_document.listFocus(); }},
        {"not in the top folder", [=] { return !tab().currentFolder.empty(); }},
        {"a file selected in the list",
         [=, this] {
             const ArcEntryMap& entries = *tab().entries;
             return std::ranges::any_of(m_list->selectedEntries(),
                                        [&](uint32_t one) { return !entries.isFolder(one); });
         }},
        {"exactly one entry selected", [=] { return selected() == 1; }},
        {"in the list exactly one entry selected", [=, this] { return !m_document.listFocus() || selected() == 1; }},
        {"not everything selected yet", [=, this] { return !m_list->isAllSelected(); }},
        {"something selected, in the tree not the top",
         [=, this] { return m_document.listFocus() ? selected() > 0 : !tab().currentFolder.empty(); }},
        {"first selected name ends with \"_\"",
         [=, this] { return selected() > 0 && tab().entries->name(m_list->selectedEntries().front()).ends_with('_'); }},
        {"selected folder has sub-folders",
         [=, this] {
             const auto children = tab().entries->children(currentFolder());
             return std::any_of(children.begin(), children.end(),
                                [&](uint32_t entry) { return tab().entries->isFolder(entry); });
         }},
        {"the list is sorted", [this] { return m_list->sortColumn() >= 0; }},
        {"the clipboard holds files", [this] { return m_transfers->clipboardFormats().contains("text/uri-list"); }},
        {"the clipboard holds text", [this] { return m_transfers->clipboardFormats().contains("text/plain"); }},
        {"the clipboard holds what can be dropped", [this] { return AreOfTransfer(m_transfers->clipboardFormats()); }},
        {"files were dropped where they can be stored",
         [this] {
             const Transfer& dropped = m_transfers->dropped();
             return !dropped.files.empty() && (dropped.target.tab->isFree() || isWritable(*dropped.target.tab));
         }},
        {"one archive was dropped",
         [this] { return m_transfers->dropped().files.size() == 1 && m_transfers->droppedArchives().size() == 1; }},
        {"several archives were dropped", [this] { return m_transfers->droppedArchives().size() > 1; }},
        // the window
        {"archives have tabs", [this] { return m_tabMode; }},
        {"two or more tabs", [=] { return tabs() > 1; }},
        {"not on a single empty tab", [=] { return tabs() > 1 || !tab().isFree(); }},
        {"not busy and an archive is open, or more than one tab",
         [=, this] { return (isIdle() && !tab().isFree()) || tabs() > 1; }},
        {"the tool bar is shown", [this] { return !m_toolBar->isHidden(); }},
        {"address bar shown", [this] { return !m_addressBar->isHidden(); }},
        {"the notification icon is shown", [this] { return m_notification->isVisible(); }},
        {"no search window open", [] { return !isSearchWindowOpen(); }},
        {"recent archives are kept", [this] { return m_application.recentFiles().most() > 0; }},
    });
    return conditions;
}
