/*
 * Gives the answers to the conditions that the rules of the command table name in words.
 * ConditionsOf() joins four groups into one map: those of the window, of the selection, of the
 * clipboard and dropped files, and a constant table of tests on the current tab. The answers are
 * functions that read the state when CommandTable::update() asks them, so nothing here has to be
 * told of a change. The words are the keys of the map and must match the table letter by letter;
 * the table tool gets this source too and refuses a rule it finds no answer for.
 */
#include "app/frame/conditions.h"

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

using Type = ArchiveTypeCode;

bool isOneOf(const TabData& tab, std::initializer_list<Type> types) {
    return std::find(types.begin(), types.end(), tab.type) != types.end();
}

bool hasArchive(const TabData& tab) {
    return !tab.path.empty();
}

bool hasEntries(const TabData& tab) {
    return tab.entries->size() > 0;
}

// A site has no local file to look at, so it passes before the path is checked. The error code is
// dropped because only the returned access counts.
bool hasChangeableFile(const TabData& tab) {
    std::error_code ignored;
    return tab.isSite() || CheckFileWritable(tab.path, ignored) == Access::Changeable;
}

// The file is looked at only when isWritable() holds, which spares a look at the disk for the
// other tabs.
bool isChangeable(const TabData& tab) {
    return isWritable(tab) && hasChangeableFile(tab);
}

// Plain function pointers are enough, as the tests get the tab as an argument and capture nothing;
// this lets the table be constexpr.
struct TabCondition {
    const char* words;
    bool (*holds)(const TabData& shown);
};
constexpr TabCondition tabConditions[] = {
    {"an archive is open", hasArchive},
    {"archive has entries", hasEntries},
    {"archive may be changed", [](const TabData& tab) { return hasArchive(tab) && isChangeable(tab); }},
    {"archive empty or may be changed", [](const TabData& tab) { return !hasArchive(tab) || isChangeable(tab); }},
    {"disc image with entries",
     [](const TabData& tab) {
         // A disc image can show in either of two ways, by the type of the tab or by the header
         // kind found in it.
         return hasEntries(tab) && (tab.type == Type::Iso || tab.headerKind == SevenZipFormatId::Iso);
     }},
    {"ZIP",
     [](const TabData& tab) {
         return isOneOf(tab, {Type::Zip, Type::ZipWrite});
     }},
    {"ZIP or CAB",
     [](const TabData& tab) {
         return isOneOf(tab, {Type::Zip, Type::ZipWrite, Type::Cab});
     }},
    {"LZH or ZIP",
     [](const TabData& tab) {
         return isOneOf(tab, {Type::Lzh, Type::Zip, Type::ZipWrite});
     }},
    {"LZH, ZIP, CAB, RAR or plain 7z",
     [](const TabData& tab) {
         // The type SevenZip alone is not enough, since other formats come under it too: with the
         // header kind Iso it fails here, but can count as a disc image above.
         return isOneOf(tab, {Type::Lzh, Type::Zip, Type::ZipWrite, Type::Cab, Type::Rar}) ||
                (tab.type == Type::SevenZip && tab.headerKind == SevenZipFormatId::SevenZip);
     }},
    {"no archive, or LZH, ZIP, RAR, 7z or FTP site",
     [](const TabData& tab) {
         // Without an archive the answer is yes at once. With one, both the type and isWritable()
         // must agree; hasChangeableFile() is not asked here.
         return !hasArchive(tab) ||
                (isOneOf(tab, {Type::Lzh, Type::Zip, Type::ZipWrite, Type::Rar, Type::SevenZip, Type::Ftp}) &&
                 isWritable(tab));
     }},
    {"not GCA, not on an FTP site",
     [](const TabData& tab) {
         return !isOneOf(tab, {Type::Gca, Type::Dgca, Type::Ftp});
     }},
    {"on an FTP site", [](const TabData& tab) { return tab.isSite(); }},
    {"not on an FTP site", [](const TabData& tab) { return !tab.isSite(); }},
    {"the site has a web address",
     [](const TabData& tab) {
         // The pointer is null when no open site is found for the path, and the answer is then no.
         const CMyFtp* site = FindOpenSite(tab.path);
         return site && !site->webUrl.empty();
     }},
    {"the site has a base folder and a local folder",
     [](const TabData& tab) {
         const CMyFtp* site = FindOpenSite(tab.path);
         return site && !site->baseDir.empty() && !site->localDir.empty();
     }},
    {"without the FTP add-on only with entries",
     [](const TabData& tab) { return hasEntries(tab) || FindArcLibrary("KavFTP.dll"); }},
    {"not in the top folder", [](const TabData& tab) { return !tab.currentFolder.empty(); }},
    {"selected folder has sub-folders",
     [](const TabData& tab) {
         // Looks only at the direct children of the shown folder; a folder without children gives
         // no.
         const auto children = tab.entries->children(tab.shownFolder());
         return std::any_of(children.begin(), children.end(),
                            [&](uint32_t entry) { return tab.entries->isFolder(entry); });
     }},
};

// Qt lists hidden top-level windows too, so a search window that exists but is not visible does
// not count as open.
bool isSearchWindowOpen() {
    return std::ranges::any_of(QApplication::topLevelWidgets(), [](const QWidget* window) {
        return window->isVisible() && dynamic_cast<const CLzhFind*>(window);
    });
}

// What the conditions keep lives as long as the window.
CommandTable::Conditions selectionConditions(const CKAVORODoc& document, const CKAVOROView& list) {
    // The parameters are references, so the captures refer to the document and the list themselves
    // and stay valid after this function has returned.
    return {
        {"list active", [&] { return document.listFocus(); }},
        {"the list is sorted", [&] { return list.sortColumn() >= 0; }},
        {"a file selected in the list",
         [&] {
             // The entries are fetched at each call, because the numbers of the selection mean
             // something only in the map of the tab that is current then. An empty selection gives
             // no.
             const ArcEntryMap& entries = *document.current().entries;
             return std::ranges::any_of(list.selectedEntries(), [&](uint32_t one) { return !entries.isFolder(one); });
         }},
        {"exactly one entry selected", [&] { return list.selectedCount() == 1; }},
        {"in the list exactly one entry selected", [&] { return !document.listFocus() || list.selectedCount() == 1; }},
        {"not everything selected yet", [&] { return !list.isAllSelected(); }},
        {"something selected, in the tree not the top",
         [&] { return document.listFocus() ? list.selectedCount() > 0 : !document.current().currentFolder.empty(); }},
        {"first selected name ends with \"_\"",
         [&] {
             // front() must not be called on an empty selection, so that is tested first.
             const std::vector<uint32_t> selected = list.selectedEntries();
             return !selected.empty() && document.current().entries->name(selected.front()).ends_with('_');
         }},
        {"archive file not read-only",
         [&] {
             // At the top of the tree stands the file itself, which gets another name whatever its format. One
             // from inside another archive keeps its name, by which its changes find their way back.
             const TabData& tab = document.current();
             // In the list, or on a folder such as "docs" in the tree, this is false and
             // isChangeable() decides about the entry.
             const bool isFile = !document.listFocus() && tab.currentFolder.empty();
             return hasArchive(tab) &&
                    (isFile ? !IsWorkCopy(tab.path) && !tab.isSite() && hasChangeableFile(tab) : isChangeable(tab));
         }},
    };
}

CommandTable::Conditions transferConditions(ArchiveTransfers& transfers) {
    return {
        {"the clipboard holds files", [&] { return transfers.clipboardFormats().contains("text/uri-list"); }},
        {"the clipboard holds text", [&] { return transfers.clipboardFormats().contains("text/plain"); }},
        {"the clipboard holds what can be dropped", [&] { return AreOfTransfer(transfers.clipboardFormats()); }},
        {"files were dropped where they can be stored",
         [&] {
             // The target tab is followed only when files were dropped. A free tab will do as well
             // as a writable archive.
             const Transfer& dropped = transfers.dropped();
             return !dropped.files.empty() && (dropped.target.tab->isFree() || isWritable(*dropped.target.tab));
         }},
        {"one archive was dropped",
         [&] { return transfers.dropped().files.size() == 1 && transfers.droppedArchives().size() == 1; }},
        {"several archives were dropped", [&] { return transfers.droppedArchives().size() > 1; }},
    };
}

CommandTable::Conditions windowConditions(CMainFrame& window, const CKAVORODoc& document) {
    // The conditions below take a copy of this, since the local itself is gone by the time they
    // are asked. Without a running operation it answers false.
    const auto isBusyWith = [&document](OperationKind kind) {
        return document.operation() && document.operation()->kind == kind;
    };
    // The bars are asked isHidden() because isVisible() would also be false while the window
    // around them is not shown. As for a single empty tab: one free tab gives no, two free tabs or
    // one tab with an archive give yes.
    return {
        {"always", [] { return true; }},
        {"never", [] { return false; }},  // submenus, and what stands in a menu when there is nothing else
        {"not busy", [&] { return !document.operation(); }},
        {"no listing running", [isBusyWith] { return !isBusyWith(OperationKind::List); }},
        {"no thumbnail being fetched", [isBusyWith] { return !isBusyWith(OperationKind::Thumbnails); }},
        {"archives have tabs", [&] { return window.hasTabs(); }},
        {"two or more tabs", [&] { return document.tabs().size() > 1; }},
        {"not on a single empty tab", [&] { return document.tabs().size() > 1 || !document.current().isFree(); }},
        {"not busy and an archive is open, or more than one tab",
         [&] { return (!document.operation() && !document.current().isFree()) || document.tabs().size() > 1; }},
        {"the tool bar is shown", [&] { return !window.toolBar().isHidden(); }},
        {"address bar shown", [&] { return !window.addressBar().isHidden(); }},
        {"the notification icon is shown", [&] { return window.notification().isVisible(); }},
        {"no search window open", [] { return !isSearchWindowOpen(); }},
        {"recent archives are kept", [&] { return window.application().recentFiles().most() > 0; }},
    };
}

}  // namespace

CommandTable::Conditions ConditionsOf(CMainFrame& window) {
    const CKAVORODoc& document = window.document();
    // Neither merge() nor emplace() replaces a key that is already there, so if two groups used
    // the same words, the earlier group would win without a sign.
    CommandTable::Conditions conditions = windowConditions(window, document);
    conditions.merge(selectionConditions(document, window.list()));
    conditions.merge(transferConditions(window.transfers()));
    // Only the pointer to the test is copied; the current tab is looked up at each call, so the
    // answers follow a change of tabs.
    for (const TabCondition& one : tabConditions)
        conditions.emplace(one.words, [&document, holds = one.holds] { return holds(document.current()); });
    return conditions;
}
