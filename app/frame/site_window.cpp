/*
 * Gives the main window its behaviour on FTP sites: connecting, uploading, comparing, copying
 * addresses, and listing folders only when the user comes to them. BindSiteCommands must run
 * first, as it creates the SiteBrowsing object that FollowSiteFolder finds again by its object
 * name. That object holds a single wish for a folder, set by FollowSiteFolder or by an expanded
 * tree node, and carries it out once the document is idle. A failed listing leads back to the
 * folder shown before.
 */
#include "app/frame/site_window.h"

#include <QClipboard>
#include <QDesktopServices>
#include <QGuiApplication>
#include <QUrl>

#include "app/archiver/site_commands.h"
#include "app/document/running.h"
#include "app/frame/address_bar.h"
#include "app/frame/main_frame.h"
#include "app/frame/menu_texts.h"
#include "app/operations/extract_command.h"
#include "app/operations/save_as.h"
#include "app/operations/site_operations.h"
#include "app/sites/connect_dialog.h"
#include "app/sites/open_sites.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "common/archives/volumes.h"
#include "common/look/text.h"
#include "common/modules/modules.h"
#include "common/text/path_words.h"

namespace {

const CMyFtp* shownSite(CMainFrame& window) {
    return FindOpenSite(window.document().current().path);
}

// An entry "docs/a.bin" becomes "/docs/a.bin", and a folder "docs" becomes "/docs/".
std::string remotePathOf(const ArcEntryMap& entries, uint32_t entry) {
    return "/" + entries.path(entry) + (entries.isFolder(entry) ? "/" : "");
}

// The first selected entry, else the first of the list; in the tree its folder.
std::string GetSelectionFtpPath(CMainFrame& window) {
    const TabData& tab = window.document().current();
    const std::vector<uint32_t> selected = window.list().selectedEntries();
    // An empty list must be caught here, because the last line asks for row 0 when nothing is
    // selected.
    if (!window.document().listFocus() || window.list().rows().rowCount() == 0)
        return "/" + PathIn(tab.currentFolder, "");
    return remotePathOf(*tab.entries, selected.empty() ? window.list().rows().entry(0) : selected.front());
}

void openInBrowser(const std::string& url) {
    QDesktopServices::openUrl(QUrl(ToQString(url)));
}

// Lists folders as the user comes to them.
class SiteBrowsing : public QObject {
public:
    static constexpr char Name[] = "SiteBrowsing";

    explicit SiteBrowsing(CMainFrame& window) : QObject(&window), m_window(window), m_document(window.document()) {
        setObjectName(Name);
        connect(&window.tree(), &QTreeView::expanded, this, &SiteBrowsing::noteExpanded);
    }

    // The view that asked has done with its click or key before the listing begins.
    void want(const std::string& folder, bool isShown) {
        // A folder that the user has entered outranks one merely opened in the tree. Otherwise the
        // newer wish replaces the older.
        if (m_wish && m_wish->isShown && !isShown) return;
        m_wish = {m_document.current().path, folder, isShown};
        const auto whenIdle = [this] { m_document.whenIdle([this] { goOn(); }); };
        QMetaObject::invokeMethod(this, whenIdle, Qt::QueuedConnection);
    }
    // A wish from the tree survives this, as it does not move the window.
    void dropWish() {
        if (m_wish && m_wish->isShown) m_wish.reset();
    }

private:
    struct Wish {
        std::string site, folder;
        bool isShown;  // else only opened in the tree
    };

    // The folders on the way to the shown one are opened by the tree itself, and may not be listable.
    void noteExpanded(const QModelIndex& index) {
        const TabData& tab = m_document.current();
        // The number may lie outside the entries, so it is compared with their size before path()
        // is asked.
        const uint32_t entry = static_cast<const FolderTreeModel*>(index.model())->folder(index);
        if (!tab.isSite() || entry >= tab.entries->size()) return;
        const std::string folder = tab.entries->path(entry);
        if (!IsWithin(tab.currentFolder, folder) && !IsSiteFolderListed(tab.path, folder)) want(folder, false);
    }

    void goOn() {
        // Each want() queues a call of its own, so several may arrive for one wish. The first
        // takes it and the others end here.
        if (!m_wish) return;
        // The wish is taken out before the listing starts, so that one made meanwhile is not wiped
        // out afterwards.
        const Wish wish = *std::exchange(m_wish, std::nullopt);
        TabData& tab = m_document.current();
        // The user may have turned to another tab between the wish and the idle moment.
        if (tab.path != wish.site) return;
        if (wish.isShown) return enter(tab, wish.folder);
        if (const uint32_t entry = tab.entries->find(wish.folder); entry != ArcEntryMap::None) {
            MarkSiteFolder(tab.path, wish.folder);
            // After a failure the entry loses its MarkOpened bit alone; its other marks stay.
            if (!m_document.refresh(tab)) tab.entries->marks[entry] &= static_cast<uint8_t>(~MarkOpened);
        }
    }

    // When the folder cannot be listed, the window goes back to where it was.
    void enter(TabData& tab, const std::string& folder) {
        const std::string before = ShownSiteFolder(tab.path);
        // This is set ahead of the refresh, which is handed the tab and no folder.
        tab.currentFolder = folder;
        if (!IsSiteFolderListed(tab.path, folder)) {
            if (m_document.refresh(tab)) return;
            // If the former folder is not listed either, the tab stays at the new one.
            tab.currentFolder = IsSiteFolderListed(tab.path, before) ? before : folder;
        }
        // Another tab may have become current during the refresh, and its view must not be turned.
        if (&tab != &m_document.current()) return;
        m_window.openFolder(tab.shownFolder());
        // Turning the window can lead to FollowSiteFolder, which wants an unlisted folder once
        // more. Dropping that wish keeps a folder that fails from being tried over and over.
        dropWish();
    }

    CMainFrame& m_window;
    CKAVORODoc& m_document;
    std::optional<Wish> m_wish;
};

// The site may be open in a tab, too.
void showUploaded(CKAVORODoc& document, const CMyFtp& site, RunningOperation& running) {
    TabData* const open = document.findTab(site.path());
    const std::string folder = InnerSiteFolder(site.uploadDir);
    // A folder that the tab has not listed yet needs no refresh: it is listed when the user enters
    // it.
    if (!open || !IsSiteFolderListed(open->path, folder)) return;
    MarkSiteFolder(open->path, folder);
    document.RefreshAfterChange(*open, running);
}

void uploadArchive(CMainFrame& window, const CMyFtp& site) {
    TabData* const saved = SaveArchiveIfNew(window.document(), &window);
    if (!saved) return;
    RunningOperation running(window.document(), OperationKind::Other);
    if (!running) return;
    running.tab = saved;
    const bool isDone = StartFtpUpload(&window, site, FilesOfSet(*saved), {}, running);
    // The count is read first, because the refresh below is handed the same running operation.
    const auto count = running.result.files;
    // This is done after a failure as well, since some of the files may have arrived.
    showUploaded(window.document(), site, running);
    if (isDone) window.showOutcome(Tr(Str::FilesUploadedCount, count));
}

void OnFtpUpload(CMainFrame& window) {
    CKAVORODoc& document = window.document();
    const TabData& tab = document.current();
    const bool hasFile = tab.hadFile();
    std::optional<SiteChoice> choice;
    {
        // The inner block ends this operation before uploadArchive() begins its own.
        RunningOperation running(document, OperationKind::Other);
        if (!running) return;
        choice =
            ShowFtpConnectDialog(&window, {.connect = FindArcLibrary("KavFTP.dll").has_value(), .upload = hasFile});
    }
    // Uploading and connecting can both be chosen. The upload goes first, and its failure does not
    // hold back the connection.
    if (choice && choice->use.upload) uploadArchive(window, choice->site);
    if (!choice || !choice->use.connect) return;
    // A tab that shows the site already begins anew: its record may be another one now.
    if (TabData* open = document.findTab(choice->site.path()); open && !document.closeTab(*open)) return;
    GetArc().SetCurrentFtpSite(choice->site);
    window.openArchives({choice->site.path()});
}

// Four commands are called otherwise on a site. Each keeps its access letter.
void renameOnSites(CMainFrame& window, Cmd command, const QString& menuText, const QString& buttonText) {
    QAction* action = window.commands().action(command);
    // The wording for archives is captured once, at binding, so that leaving a site restores it
    // exactly.
    const auto show = [&window, action, menuText, buttonText, text = action->text(), button = action->iconText(),
                       tip = action->toolTip()] {
        const bool isSite = window.document().current().isSite();
        action->setText(isSite ? WithAccessLetter(menuText, AccessLetterOf(text)) : text);
        action->setIconText(isSite ? buttonText : button);
        action->setToolTip(isSite ? QString(tip).replace(button, buttonText) : tip);
    };
    QObject::connect(&window.document(), &CKAVORODoc::currentChanged, action, show);
    QObject::connect(&window.document(), &CKAVORODoc::listingChanged, action, show);
}

}  // namespace

void BindSiteCommands(CMainFrame& window) {
    // The window owns the object as its Qt parent.
    new SiteBrowsing(window);
    CommandTable& commands = window.commands();
    const auto copy = [](const std::string& text) { QGuiApplication::clipboard()->setText(ToQString(text)); };
    const auto webUrl = [&window] { return shownSite(window)->webUrlOf(GetSelectionFtpPath(window)); };
    commands.bind(Cmd::FtpUpload, [&window] { OnFtpUpload(window); });
    commands.bind(Cmd::OpenFtpSiteInBrowser, [webUrl] { openInBrowser(webUrl()); });
    commands.bind(Cmd::CopyWebAddress, [copy, webUrl] { copy(webUrl()); });
    commands.bind(Cmd::CopyFtpPath, [copy, &window] { copy(GetSelectionFtpPath(window)); });
    commands.bind(Cmd::CompareWithLocalFiles, [&window] { CompareSiteSelection(window); });
    // Only the part of the menu text before its first tab character is used.
    if (FindArcLibrary("KavFTP.dll"))
        commands.action(Cmd::FtpUpload)->setText(Tr(Str::FtpConnectMenu).section('\t', 0, 0));
    renameOnSites(window, Cmd::Extract, "ダウンロード(&E)...", Tr(Str::DownloadPromptAndTip).section('\n', 1));
    renameOnSites(window, Cmd::AddFiles, "アップロード(&P)...", Tr(Str::UploadPromptAndTip).section('\n', 1));
    renameOnSites(window, Cmd::ShowProperties, Tr(Str::ChangePermissionsMenu), Tr(Str::ColumnPermissions));
    renameOnSites(window, Cmd::TestArchive, Tr(Str::CompareFilesMenu), "比較");
}

void FollowSiteFolder(CMainFrame& window) {
    // The cast relies on no other direct child of the window bearing this name.
    auto* browsing =
        static_cast<SiteBrowsing*>(window.findChild<QObject*>(SiteBrowsing::Name, Qt::FindDirectChildrenOnly));
    const TabData& tab = window.document().current();
    if (!browsing || !tab.isSite()) return;
    const uint32_t entry = tab.shownFolder();
    const std::string_view target = entry == ArcEntryMap::None ? "" : tab.entries->linkTarget(entry);
    // A target "/docs/inner" loses its slash to match the form of entry paths. Any other target
    // leaves the current folder.
    const std::string folder = target.starts_with('/') ? std::string(target.substr(1)) : tab.currentFolder;
    if (folder != tab.currentFolder || !IsSiteFolderListed(tab.path, folder)) return browsing->want(folder, true);
    // The folder is listed already, so an earlier wish for another one would only pull the user
    // away from it.
    browsing->dropWish();
    SyncFtpRemoteDir(tab.path, folder);
    window.addressBar().showDefault(tab);
}

bool OpenInSiteBrowser(CMainFrame& window, uint32_t entry) {
    const CMyFtp* site = shownSite(window);
    const ArcEntryMap& entries = *window.document().current().entries;
    // The entry must be a file below the site's base folder, because webUrlOf() is to give an
    // address that leads to it.
    if (!site || !site->browser || site->webUrl.empty() || entries.isFolder(entry) ||
        !site->isInBaseDir(entries.path(entry)))
        return false;
    openInBrowser(site->webUrlOf(entries.path(entry)));
    return true;
}

void CompareSiteSelection(CMainFrame& window) {
    CKAVORODoc& document = window.document();
    // When the list has no focus, its selection does not count and an empty one is passed on.
    const std::vector<uint32_t> selected =
        document.listFocus() ? window.list().selectedEntries() : std::vector<uint32_t>();
    CompareWithLocalFiles(document, &window, MakeExtractList(*document.current().entries, selected).names);
}

void AddSiteItems(CMainFrame& window, QMenu& menu) {
    if (!shownSite(window)) return;
    for (const int command : CommandTable::commandsIn(CommandMenu::Site)) {
        if (QAction* action = window.commands().find(command); action->isEnabled()) menu.addAction(action);
    }
    menu.addSeparator();
    // The browser flag that makes this the default item is the one that OpenInSiteBrowser() asks
    // for.
    if (QAction* browse = window.commands().action(Cmd::OpenFtpSiteInBrowser);
        browse->isEnabled() && shownSite(window)->browser)
        menu.setDefaultAction(browse);
}
