/*
 * Suggests existing folders below a path field while the user types. An edit leads to search(),
 * which numbers the request and hands FindFolderCandidates() to LookUp(); the answer reaches
 * show() only if neither a newer search nor close() has changed the number since. While the list
 * is open, a filter on the whole application notices when the user goes elsewhere, and keys for
 * the field become steps through the rows. A chosen row or a dropped folder ends in take(), which
 * closes the list, fills the field and tells listeners.
 */
#include "app/widgets/incremental_list.h"

#include <QApplication>
#include <QCompleter>
#include <QKeyEvent>
#include <QLineEdit>
#include <QListView>
#include <QMenu>
#include <QStringListModel>
#include <QStyledItemDelegate>
#include <QWindow>
#include <algorithm>
#include <filesystem>

#include "app/core/desktop.h"
#include "app/core/file_urls.h"
#include "app/core/look_up.h"
#include "app/core/volumes.h"
#include "app/widgets/dropped_path.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/look/text.h"
#include "common/look/wayland.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace {

namespace fs = std::filesystem;

constexpr int mostRows = 16;

bool beginsWith(const std::string& text, const std::string& start) {
    return start.empty() || FoldCase(text).starts_with(FoldCase(start));
}

std::vector<std::string> networkShares(const std::string& typed) {
    std::vector<std::string> folders;
    if (GetProfileInt({"Option", "NotSearchUNC"})) return folders;
    for (const Volume& volume : MountedVolumes()) {
        // The device is compared and the root is offered: "//nas/mu" finds the share "//nas/music"
        // and yields the folder of its volume.
        if (volume.isNetwork && beginsWith(volume.device, typed)) folders.push_back(volume.root);
    }
    return folders;
}

bool isSwitchedOff() {
    return GetProfileInt({"Option", "NotUseIncSearch"}) != 0;
}

QString withSlash(const QString& folder) {
    return folder.endsWith('/') ? folder : folder + '/';
}

// The list never has the keyboard, and still shows which row the keys have reached.
class ActiveRows : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

protected:
    void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override {
        // The base call fills in the state, so the flag has to be added after it.
        QStyledItemDelegate::initStyleOption(option, index);
        option->state |= QStyle::State_Active;
    }
};

// A file manager shows and copies the folders of a server by addresses such as "sftp://office/letters". Empty: this is
// none, or the desktop has not mounted it.
std::string folderAtAddress(const std::string& typed) {
    const size_t colon = typed.find("://");
    const bool isAddress = colon != std::string::npos && typed.find('/') == colon + 1;
    return isAddress ? LocalPath(QUrl(ToQString(typed))) : std::string();
}

// The parent with its slash: "/a/b/" and "/a/b" both give "/a/". For "/" the result is empty, by
// which showMenu() knows that nothing lies above.
QString above(const QString& folder) {
    const QString path = folder.endsWith('/') ? folder.chopped(1) : folder;
    return path.left(path.lastIndexOf('/') + 1);
}

}  // namespace

std::vector<std::string> FindFolderCandidates(const std::string& typed) {
    if (typed.starts_with("//")) return networkShares(typed);
    std::string path = TypedFolder(typed);
    if (!path.starts_with('/')) return {};
    // TypedFolder() has removed the last slash, but here it matters: "/data/" asks for what is
    // inside that folder, "/data" for names in "/" that begin with "data".
    if (path != "/" && (typed.ends_with('/') || typed == "~")) path += '/';
    const size_t slash = path.rfind('/');
    // "/data/ou" is split into the folder "/data/" and the beginning "ou".
    const std::string folder = path.substr(0, slash + 1), name = path.substr(slash + 1);
    std::vector<std::pair<std::string, std::string>> keyed;  // made once for each, not for each comparison
    std::error_code trouble;
    // A folder that is missing or cannot be read ends the loop without an exception, and what was
    // found until then is still returned.
    for (fs::directory_iterator i(folder, trouble), end; !trouble && i != end; i.increment(trouble)) {
        const std::string child = i->path().filename();
        std::error_code gone;
        if (child.starts_with('.') && !name.starts_with('.')) continue;
        // The name is compared first, as is_directory() may have to ask the disk. It follows
        // links, so a link to a folder is offered too, and one that leads nowhere is not.
        if (beginsWith(child, name) && i->is_directory(gone)) keyed.emplace_back(LogicalSortKey(child), child);
    }
    // Pairs are ordered by key, and by the name itself where two keys are equal.
    std::ranges::sort(keyed);
    std::vector<std::string> found;
    for (const auto& [key, child] : keyed) found.push_back(folder + child);
    return found;
}

std::string TypedFolder(const std::string& typed, const std::string& base) {
    constexpr std::string_view location = "file://";  // as many file managers and browsers copy a folder
    fs::path path = typed;
    if (typed.starts_with(location) && typed.substr(location.size()).starts_with('/')) {
        path = QByteArray::fromPercentEncoding(typed.substr(location.size()).c_str()).toStdString();
    } else if (const std::string shared = folderAtAddress(typed); !shared.empty()) {
        path = shared;
    } else if (typed == "~" || typed.starts_with("~/")) {
        // For "~" and "~/" an empty part is joined; the slash that this leaves at the end is
        // removed below.
        path = UserFolder(UserPlace::Home) / (typed.size() > 2 ? typed.substr(2) : std::string());
    } else if (!typed.empty() && !typed.starts_with('/') && !base.empty()) {
        path = fs::path(base) / typed;
    }
    std::string result;
    for (const char letter : path.native()) {
        // Drops each slash that follows another, so "/x//y" becomes "/x/y".
        if (letter != '/' || !result.ends_with('/')) result += letter;
    }
    // The size is checked so that the root keeps its only slash.
    if (result.size() > 1 && result.ends_with('/')) result.pop_back();
    return result;
}

void NormalizeFolderEdit(QLineEdit* field) {
    const std::string typed = FromQString(field->text());
    // An empty field stays empty; withSlash() would make the root folder of it.
    if (!typed.empty()) field->setText(withSlash(ToQString(TypedFolder(typed))));
}

CMyIncSerchListBox::CMyIncSerchListBox(QLineEdit* field)
    : QObject(field),
      m_field(field),
      m_typedInto(field->focusProxy() ? field->focusProxy() : field),
      m_folders(new QStringListModel(this)),
      m_list(new QListView),
      m_completer(new QCompleter(m_folders, this)) {
    // The rows already fit what was typed, letter case aside. A filter of the completer's own
    // would compare them again by its own rules.
    m_completer->setCompletionMode(QCompleter::UnfilteredPopupCompletion);
    m_completer->setMaxVisibleItems(mostRows);
    // The completer owns the list from here on. setPopup() also makes it a popup window, so the
    // flags below must be set after this call.
    m_completer->setPopup(m_list);
    // A popup would take the keyboard, and with it an input method's unfinished word. This one lets the field keep it.
    m_list->setWindowFlags(Qt::ToolTip);
    m_list->setAttribute(Qt::WA_ShowWithoutActivating);
    m_list->setItemDelegate(new ActiveRows(m_list));
    m_completer->setWidget(field);
    m_list->setObjectName("1000");
    m_list->setUniformItemSizes(true);
    m_list->setTextElideMode(Qt::ElideMiddle);
    // Without tracking, entered() would not come while no button is held, and the row under the
    // mouse would not become the current one.
    m_list->setMouseTracking(true);
    m_list->setContextMenuPolicy(Qt::CustomContextMenu);
    field->installEventFilter(this);
    // For a plain field both are the same object; Qt then keeps the filter once.
    m_typedInto->installEventFilter(this);
    connect(m_list, &QListView::entered, m_list, &QListView::setCurrentIndex);
    connect(m_list, &QWidget::customContextMenuRequested, this, &CMyIncSerchListBox::showMenu);
    connect(m_completer, qOverload<const QString&>(&QCompleter::activated), this, &CMyIncSerchListBox::take);
    // textEdited() comes from the user's editing and not from setText(), so step() and take() can
    // fill the field without starting a search.
    connect(field, &QLineEdit::textEdited, this, &CMyIncSerchListBox::search);
    TakeDroppedPath(field, PathKind::Folder, [this](const QString& folder) { take(withSlash(folder)); });
}

bool CMyIncSerchListBox::isOpen() const {
    return m_list->isVisible();
}

void CMyIncSerchListBox::close() {
    // Makes the answer of a running search outdated, or it would open the list again after it was
    // closed.
    ++m_search;
    m_list->hide();
    qApp->removeEventFilter(this);
}

void CMyIncSerchListBox::search() {
    const int search = ++m_search;
    if (isSwitchedOff() || m_field->text().isEmpty()) return close();
    // The text is copied here, so the search itself does not touch the field.
    LookUp(
        this, [typed = FromQString(m_field->text())] { return FindFolderCandidates(typed); },
        [this, search](const std::vector<std::string>& folders) {
            if (search == m_search) show(folders);
        });
}

void CMyIncSerchListBox::show(const std::vector<std::string>& folders) {
    QStringList texts;
    for (const std::string& folder : folders) texts << ToQString(folder);
    // The only folder is the typed one: nothing is left to offer.
    if (texts.isEmpty() || texts == QStringList(m_field->text()) || !m_field->isVisible()) return close();
    m_folders->setStringList(texts);
    m_list->winId();                                                                // makes its window
    m_list->windowHandle()->setTransientParent(m_field->window()->windowHandle());  // else a dialog keeps the mouse off
    m_completer->complete();
    // Begins without a current row, so Enter takes nothing before a key or the mouse has reached
    // one.
    m_list->setCurrentIndex({});
    qApp->installEventFilter(this);  // while it is open: the user may go anywhere
}

// Also asked while the list is closed, for events of the field and of the widget that is typed
// into. The close() that follows then cancels a search still under way.
bool CMyIncSerchListBox::isLeftBy(const QObject* watched, const QEvent& event) const {
    const auto* widget = qobject_cast<const QWidget*>(watched);
    if (!widget || QApplication::activePopupWidget()) return false;  // a menu of the list or the field
    switch (event.type()) {
        case QEvent::MouseButtonPress:
        case QEvent::Wheel:
            return widget->window() != m_list;
        case QEvent::Move:
        case QEvent::Resize:
            // The list is a window of its own and would stay behind when the field's window moves.
            return widget == m_field->window();
        case QEvent::FocusOut:
        case QEvent::Hide:
            return widget == m_typedInto;
        default:
            return false;
    }
}

void CMyIncSerchListBox::step(int row) {
    const QModelIndex index = m_folders->index(row);
    // The view shows the completer's own model, so its index must come from there and not from
    // m_folders. Unfiltered completion keeps the row numbers of both alike.
    m_list->setCurrentIndex(m_completer->popup()->model()->index(row, 0));
    m_field->setText(index.data().toString());
}

bool CMyIncSerchListBox::pressKey(int key, bool shift) {
    // Without a current row, -1 makes Down begin at row 0 and Up at the last one. Of three rows,
    // last is 2, and Down from row 2 leads back to 0.
    const int last = m_folders->rowCount() - 1,
              row = m_list->currentIndex().isValid() ? m_list->currentIndex().row() : -1;
    if (key == Qt::Key_Tab) key = shift ? Qt::Key_Up : Qt::Key_Down;
    switch (key) {
        case Qt::Key_Down:
            step(row < last ? row + 1 : 0);
            return true;
        case Qt::Key_Up:
        case Qt::Key_Backtab:
            step(row > 0 ? row - 1 : last);
            return true;
        case Qt::Key_PageDown:
            step(last);
            return true;
        case Qt::Key_PageUp:
            step(0);
            return true;
        case Qt::Key_Return:
        case Qt::Key_Enter:
            // Without a current row Enter only closes the list. It is still reported as handled,
            // so the field does not see it.
            if (row >= 0) take(m_list->currentIndex().data().toString());
            close();
            return true;
        case Qt::Key_Escape:
            close();
            return true;
        default:
            // Other keys go on to the field, where an edit starts the next search.
            return false;
    }
}

void CMyIncSerchListBox::take(const QString& folder) {
    close();
    m_field->setText(folder);
    // Comes last, so that listeners find the list closed and the field filled.
    emit taken(folder);
}

// Serves the filters on the application, the field and the widget that has the keyboard. While the
// list is open an event may pass here twice, first for the application and then for the widget;
// returning true ends it at once.
bool CMyIncSerchListBox::eventFilter(QObject* watched, QEvent* event) {
    if (isLeftBy(watched, *event)) close();
    if (watched == m_typedInto && event->type() == QEvent::ShortcutOverride && isOpen()) {
        const auto* press = static_cast<QKeyEvent*>(event);
        // Alt pressed by itself leaves the list open; only a further key with it closes it.
        if (press->modifiers() & Qt::AltModifier && press->key() != Qt::Key_Alt) {
            close();  // Alt and a letter lead to another control, and the letter is no text
            return false;
        }
        // An accepted override comes back as an ordinary KeyPress, which pressKey() gets below.
        event->accept();  // the window would take Esc and Enter for its own
        return true;
    }
    if (watched == m_field && event->type() == QEvent::MouseButtonDblClick && !isSwitchedOff()) {
        NormalizeFolderEdit(m_field);
        search();
        // A press before this time runs out counts as the third click.
        m_thirdClick.setRemainingTime(QApplication::doubleClickInterval());
        return true;
    }
    // The field has not seen the double click, and would put the cursor into the text that is to be replaced.
    if (watched == m_field && event->type() == QEvent::MouseButtonPress && !m_thirdClick.hasExpired()) {
        m_field->selectAll();
        return true;
    }
    if (watched == m_typedInto && event->type() == QEvent::KeyPress && isOpen()) {
        const auto* press = static_cast<QKeyEvent*>(event);
        return pressKey(press->key(), press->modifiers() & Qt::ShiftModifier);
    }
    return false;
}

void CMyIncSerchListBox::showMenu(const QPoint& place) {
    const QString folder = m_list->indexAt(place).data().toString();
    // Rows lie one level below the folder that is listed, so going up from "/a/b/out" takes two
    // steps, to "/a/". Beside the rows the field's text counts, and "/a/b/" needs just one.
    const QString upper = above(folder.isEmpty() ? m_field->text() : above(folder));
    const QPoint onScreen = m_list->viewport()->mapToGlobal(place);
    const auto list = [this](const QString& of) {
        m_field->setText(withSlash(of));
        // setText() starts no search by itself.
        search();
    };
    QMenu menu(m_field);  // Wayland allows none above a window that is no popup
    menu.addAction(Tr(Str::OneFolderUp) + "(&U)", [&] { list(upper); })->setEnabled(!upper.isEmpty());
    menu.addSeparator();
    if (!folder.isEmpty()) {
        const QString fitting = m_list->fontMetrics().elidedText(folder, Qt::ElideMiddle, m_field->width() / 2);
        // A single "&" in a menu text would mark a shortcut letter and vanish from the name.
        const QString name = WithoutTurns(fitting).replace("&", "&&");
        menu.addAction("'" + name + "' を開く(&O)...", [&] {
            close();
            OpenFolderWindow(FromQString(folder));
        });
        menu.addAction("'" + name + "' をサーチ(&S)", [&] { list(folder); });
        menu.addSeparator();
    }
    const QAction* const cancel = menu.addAction(Tr(Str::CancelMenu));
    // Hidden without close(), so that the list can be shown again below with its rows and filter
    // in place.
    if (IsWayland()) m_list->hide();  // some desktops would draw it above the menu
    const QAction* const chosen = menu.exec(onScreen);
    // Without a choice the list returns, unless the field has gone meanwhile. The other actions
    // have closed it or begun a new search.
    if ((!chosen || chosen == cancel) && m_field->isVisible()) m_list->show();
}
