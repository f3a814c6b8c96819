/*
 * Lets the user pick a folder on a remote site from a tree that is filled as it is opened. fill()
 * connects and opens the tree down to the start folder; later clicks and expansions reach fetch(),
 * which lists one folder and adds its subfolders. Both go through ask(), which runs the work on a
 * worker thread and closes the dialog when the site is lost or the user cancels. m_busy keeps a
 * second request out while one is running.
 */
#include "update/upload/folder_browser.h"

#include <QTimer>
#include <QTreeWidget>

#include "common/look/message_box.h"
#include "common/look/work_dialog.h"
#include "common/look/worker.h"
#include "common/text/names.h"
#include "ftp/client/site_visit.h"
#include "ftp/dialogs/window_user.h"

namespace {

// Each item carries its full remote path, and a mark that is set once its subfolders have been
// fetched.
constexpr int pathRole = Qt::UserRole, listedRole = Qt::UserRole + 1;

// The path comes from the item's data and not from its label, which WithoutTurns may have changed.
std::string pathOf(const QTreeWidgetItem* item) {
    return FromQString(item->data(0, pathRole).toString());
}

class FolderBrowser : public QDialog {
public:
    FolderBrowser(FtpSite& there, const std::string& start)
        : QDialog(static_cast<QWidget*>(there.owner)),
          m_there(there),
          m_start(start),
          m_user(this, WindowUser::Brief, {}) {
        setWindowTitle("ディレクトリの参照");
        m_tree->setHeaderHidden(true);
        m_tree->setUniformRowHeights(true);
        m_tree->setMinimumSize(LetterWidth(fontMetrics()) * 56, fontMetrics().lineSpacing() * 15);
        m_ok->setEnabled(false);
        auto* cancel = Numbered(new QPushButton("キャンセル(&C)", this), Button::Cancel);
        auto* layout = new QVBoxLayout(this);
        layout->addWidget(Numbered(new QLabel(Tr(Str::ChooseDefaultHostDirectory)), BrowserControl::Prompt));
        layout->addWidget(m_status);
        layout->addWidget(m_tree, 1);
        layout->addLayout(ButtonRow({m_ok, cancel}));
        connect(m_ok, &QPushButton::clicked, this, &QDialog::accept);
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        // The tree has done with its click before the listing begins.
        const auto listSoon = [this](QTreeWidgetItem* item) {
            // With `this` as context the call is dropped if the dialog is gone by then.
            QTimer::singleShot(0, this, [this, item] { fetch(item); });
        };
        // A single click can raise both signals for one item. The second call to fetch() does no
        // harm, since it stops at m_busy or at the listed mark.
        connect(m_tree, &QTreeWidget::itemExpanded, this, listSoon);
        connect(m_tree, &QTreeWidget::currentItemChanged, this, listSoon);
        // Waits for the event loop, because fetch() refuses to work while the dialog is not
        // visible.
        QTimer::singleShot(0, this, &FolderBrowser::fill);
    }

    // While nothing is selected, as when the start folder was not found, the answer is the folder
    // the dialog was opened with.
    std::string chosen() const {
        const QTreeWidgetItem* item = m_tree->currentItem();
        return !item || !item->isSelected() ? m_start : item->parent() ? pathOf(item) : "/";
    }

    // During a listing the dialog closes when that has stopped.
    void reject() override {
        // Closing at once would destroy members that the worker still uses. The flag makes the
        // work stop, and ask() then closes the dialog.
        if (m_busy)
            *m_user.stopFlag() = true;
        else
            QDialog::reject();
    }

private:
    // False when the site is lost or the user has cancelled: the dialog closes.
    bool ask(const QString& status, const std::function<SiteError()>& work) {
        // `work` runs on the worker thread and so must not touch widgets. Its results go into
        // variables of the caller, which stay alive because ask() returns only when the work is
        // done.
        m_busy = true;
        m_ok->setEnabled(false);
        m_status->setText(status);
        const SiteError error = RunOnWorker(
            [&] {
                const SiteVisit visit(m_site, m_there, m_user);
                return visit.error ? visit.error : work();
            },
            m_user.stopFlag());
        m_busy = false;
        m_ok->setEnabled(true);
        m_status->setText(ToQString(m_site.login().host));
        if (!error && !m_user.cancelled()) return true;
        // A cancelled listing may end with an error too, but the user asked for that and gets no
        // message.
        if (!m_user.cancelled()) AppMessageBox(ToQString(error.message()), Box::Error, this);
        // Calls the base class, since reject() of this class is meant for the user's request.
        QDialog::reject();
        return false;
    }

    QTreeWidgetItem* itemFor(const std::string& path, const std::string& name) const {
        auto* item = new QTreeWidgetItem({WithoutTurns(ToQString(name))});
        item->setData(0, pathRole, ToQString(path));
        item->setIcon(0, m_icon);
        // The arrow is shown before it is known whether there are subfolders; fetch() corrects
        // this after the listing.
        item->setChildIndicatorPolicy(QTreeWidgetItem::ShowIndicator);
        return item;
    }

    // Connects, settles the top folder and the start folder, and then opens the tree level by
    // level.
    void fill() {
        std::string root = "/";
        const bool connected = ask(Tr(Str::ConnectingToHost, BareHost(m_there.login.host)), [&] {
            std::string real;
            const SiteError error = m_site.resolveFolder(root, real);
            // Some accounts may not enter "/"; the tree then begins at the home folder.
            if (error.concernsItem()) root = m_site.home();
            // Web hosts name a folder as it is seen after the login: "public_html".
            const std::string inHome = RemotePath(m_site.home() + "/" + m_start);
            // The start folder is tried as given, and below the home only if that fails for the
            // folder itself. With the home "/home/u" and the start "public_html", the second try
            // is RemotePath("/home/u/public_html"). If both fail, m_start stays.
            if (m_site.resolveFolder(m_start, real).concernsItem() && !m_site.resolveFolder(inHome, real))
                m_start = inHome;
            // An error about "/" alone was answered by taking the home folder, so it must not
            // close the dialog; other errors do.
            return error.concernsItem() ? SiteError{} : error;
        });
        if (!connected) return;
        // For the start "/a/b" the loop below fetches "/", "/a" and "/a/b". The fetch comes before
        // the comparison, so the start folder's own subfolders are listed too. `item` becomes null
        // when no child leads on, and then nothing is selected.
        QTreeWidgetItem* item = itemFor(root, root);
        m_tree->addTopLevelItem(item);
        while (item && fetch(item) && pathOf(item) != m_start) item = childTowardsStart(item);
        m_tree->setCurrentItem(item);
        if (item) m_tree->setFocus();
    }

    QTreeWidgetItem* childTowardsStart(QTreeWidgetItem* item) const {
        for (int row = 0; row < item->childCount(); ++row) {
            if (IsRemoteWithin(m_start, pathOf(item->child(row)))) return item->child(row);
        }
        return nullptr;
    }

    // A folder that cannot be listed has no subfolders, and one that is listed in part those that came.
    SiteError listFolders(const std::string& path, std::vector<std::string>& names) {
        const Site::Folder* entries = nullptr;
        const SiteError listing = m_site.list(path, entries);
        // An error about this folder alone counts as an empty listing; any other goes up to ask()
        // and closes the dialog.
        if (!entries) return listing.concernsItem() ? SiteError{} : listing;
        for (const auto& [name, entry] : *entries) {
            // Names that begin with a dot are left out unless the connection is SFTP.
            if (entry.item.kind == RemoteItem::File || (name.starts_with('.') && !m_site.login().sftp)) continue;
            std::string real;
            // A link does not tell whether it leads to a folder, so the server is asked. One that
            // does not resolve is left out, while a lost connection ends the listing.
            const SiteError error =
                entry.item.kind == RemoteItem::Link ? m_site.resolveFolder(RemoteChild(path, name), real) : SiteError{};
            if (error && !error.concernsItem()) return error;
            if (!error) names.push_back(name);
        }
        std::sort(names.begin(), names.end(),
                  [](const auto& a, const auto& b) { return ComparePathsLogical(a, b) < 0; });
        return {};
    }

    // True means that the item needs no more work, which includes no item at all and one already
    // listed. False means that nothing was fetched, and it ends the loop in fill().
    bool fetch(QTreeWidgetItem* item) {
        if (!item || item->data(0, listedRole).toBool()) return true;
        // Calls put off by listSoon may arrive during a listing or after the dialog was closed;
        // neither may start another visit.
        if (m_busy || !isVisible()) return false;
        const std::string path = pathOf(item);
        std::vector<std::string> names;
        if (!ask(Tr(Str::FetchingDirectoryInfo), [&] { return listFolders(path, names); })) return false;
        // Marked only after success, and before setExpanded below, whose signal leads back here
        // and must find the work done.
        item->setData(0, listedRole, true);
        item->setChildIndicatorPolicy(QTreeWidgetItem::DontShowIndicatorWhenChildless);
        QList<QTreeWidgetItem*> children;
        for (const std::string& name : names) children << itemFor(RemoteChild(path, name), name);
        item->addChildren(children);
        item->setExpanded(true);
        return true;
    }

    FtpSite& m_there;
    std::string m_start;
    const QIcon m_icon = QIcon::fromTheme("folder");
    // The status line and the tree are made without a parent; adding them to the layout gives them
    // to the dialog, which then deletes them.
    StatusLine* m_status = new StatusLine(BrowserControl::Status);
    QTreeWidget* m_tree = Numbered(new QTreeWidget, BrowserControl::Tree);
    QPushButton* m_ok = Numbered(new QPushButton("&OK", this), Button::Ok);
    WindowUser m_user;
    // One Site serves all listings of the dialog. The worker uses it during ask(), and m_busy sees
    // to it that only one listing does so at a time.
    Site m_site;
    bool m_busy = false;
};

}  // namespace

// Nothing is returned when the user cancels, and also when the dialog closed because the site was
// lost.
std::optional<std::string> BrowseRemoteFolders(FtpSite& there, const std::string& start) {
    const Shown<FolderBrowser> browser(there, start);
    return browser.ask(QDialog::Rejected) == QDialog::Accepted ? std::optional(browser->chosen()) : std::nullopt;
}
