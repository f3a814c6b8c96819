/*
 * Runs the editable field for the extraction folder and builds the tree of its drop-down list anew
 * at each opening. showPopup closes the offered matches and calls FillDropDown, which gathers
 * folders from the history, the typed text, the desktop and the usual folder and hangs them below
 * the mounted volume that holds them. An item's text is its full path, so a choice can go straight
 * into the field, while the delegate draws short name, icon and indentation from item roles.
 * Typing, a chosen item and a taken match all end in folderChanged, which also starts the typing
 * state that Enter or the loss of focus ends.
 */
#include "app/frame/address_combo.h"

#include <QAbstractItemView>
#include <QKeyEvent>
#include <QLineEdit>
#include <QStyledItemDelegate>
#include <algorithm>
#include <filesystem>
#include <set>

#include "app/core/application.h"
#include "app/core/volumes.h"
#include "app/widgets/incremental_list.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/look/text.h"
#include "common/settings/history.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace {

// Written by FillDropDown and read by FolderDelegate. They start at Qt::UserRole so that they do
// not collide with Qt's own roles.
constexpr int nameRole = Qt::UserRole, depthRole = Qt::UserRole + 1, iconRole = Qt::UserRole + 2;

// An item's text is its whole path, for the field; the list shows picture and name below those of the folder above.
class FolderDelegate : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

protected:
    void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override {
        QStyledItemDelegate::initStyleOption(option, index);
        option->text = index.data(nameRole).toString();
        option->icon = index.data(iconRole).value<QIcon>();
        option->features |= QStyleOptionViewItem::HasDecoration;
        // One icon width per level: with icons 16 pixels wide a folder at depth 2 starts 32 pixels
        // further right.
        option->rect.setLeft(option->rect.left() + index.data(depthRole).toInt() * option->decorationSize.width());
    }
};

// Order of the set in FillDropDown. Paths that compare as equal are one there, so a folder that
// several history entries share is listed once.
struct ByPath {
    bool operator()(const std::string& a, const std::string& b) const { return ComparePathsLogical(a, b) < 0; }
};

// The typed folder and those used before, as far as they are still there; shares are not asked.
std::vector<std::string> knownFolders(const std::vector<Volume>& volumes, const std::string& typed) {
    std::vector<std::string> texts = ReadHistory({"DirHistory", "File%d"}), folders;
    texts.push_back(typed);
    for (const std::string& text : texts) {
        const std::string folder = TypedFolder(text);
        // The list can hang only absolute paths below a volume; an empty or relative text is
        // dropped here.
        if (!folder.starts_with('/')) continue;
        // The network test has to stand first: the || then skips the look at the disk, which can
        // block for long on a share that does not answer.
        if (VolumeOf(volumes, folder).isNetwork || IsThere(folder)) folders.push_back(folder);
    }
    return folders;
}

}  // namespace

CAddressComboBar::CAddressComboBar(QWidget* parent) : QComboBox(parent) {
    setEditable(true);
    // An editable QComboBox brings a completer of its own, which would compete with m_candidates.
    setCompleter(nullptr);
    setInsertPolicy(NoInsert);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    constexpr int leastLetters = 6;  // in a narrow window the field gives way to the buttons
    setMinimumContentsLength(leastLetters);
    setSizeAdjustPolicy(AdjustToMinimumContentsLengthWithIcon);
    setMaxVisibleItems(20);
    view()->setItemDelegate(new FolderDelegate(view()));
    view()->installEventFilter(this);
    m_candidates = new CMyIncSerchListBox(lineEdit());
    connect(m_candidates, &CMyIncSerchListBox::taken, this, &CAddressComboBar::folderChanged);
    // The first change with the focus in the field starts the typing state; later ones leave the
    // running AtWork as it is.
    connect(this, &CAddressComboBar::folderChanged, this, [this] {
        if (!m_typing && hasFocus()) m_typing.emplace(AtWork::User);
    });
    // The listeners of entered() run while isTyping() is still true; the state may end only after
    // they have done their work.
    connect(lineEdit(), &QLineEdit::returnPressed, this, [this] {
        emit entered();
        m_typing.reset();
    });
    // textEdited comes from the user alone, so a folder that the program sets does not pass as his
    // change. The tool tip has to follow both and therefore hangs on textChanged.
    connect(lineEdit(), &QLineEdit::textEdited, this, &CAddressComboBar::folderChanged);
    connect(lineEdit(), &QLineEdit::textChanged, this, &CAddressComboBar::updateToolTips);
    if (CKAVOROApp* application = CKAVOROApp::current())
        connect(application, &CKAVOROApp::settingsApplied, this, &CAddressComboBar::updateToolTips);
    connect(this, &QComboBox::activated, this, &CAddressComboBar::folderChanged);
    updateToolTips();
}

void CAddressComboBar::showPopup() {
    m_candidates->close();
    FillDropDown();
    QComboBox::showPopup();
}

void CAddressComboBar::FillDropDown() {
    // Kept before clear(), which empties the field too.
    const QString typed = currentText();
    const QSignalBlocker quiet(this);
    clear();
    const std::vector<Volume> volumes = MountedVolumes();
    std::vector<std::string> folders = knownFolders(volumes, FromQString(typed));
    folders.insert(folders.end(), {UserFolder(UserPlace::Desktop), TypedFolder(m_usual)});
    const std::string desktop = UserFolder(UserPlace::Desktop);
    for (const Volume& volume : volumes) {
        const bool isRoot = volume.root == "/";
        const char* icon = volume.isNetwork ? "folder-remote" : isRoot ? "drive-harddisk" : "drive-removable-media";
        const auto add = [&](const std::string& folder, const std::string& name, int depth, const char* picture) {
            addItem(ToQString(WithSlash(folder)));
            setItemData(count() - 1, QIcon::fromTheme(picture), iconRole);
            setItemData(count() - 1, ToQString(name), nameRole);
            setItemData(count() - 1, depth, depthRole);
        };
        add(volume.root, volume.name(), 0, icon);
        std::set<std::string, ByPath> below;
        for (const std::string& folder : folders) {
            // A folder belongs to the volume that VolumeOf finds for it, so one on a mounted stick
            // appears below the stick and not below "/" as well.
            if (!folder.starts_with('/') || VolumeOf(volumes, folder).root != volume.root) continue;
            // Adds the folder and those above it up to the volume: "/home/user/zip" on "/" gives
            // itself, "/home/user" and "/home". The check above lets in only folders of this
            // volume, so the climb meets its root.
            for (std::string one = folder; one != volume.root; one = std::filesystem::path(one).parent_path())
                below.insert(one);
        }
        const auto depthOf = [](const std::string& path) { return std::ranges::count(path, '/'); };
        for (const std::string& folder : below) {
            // The depth is the number of slashes below the volume: "/media/stick/a" on
            // "/media/stick" has 3 - 2 = 1, "/home/user" on "/" has 2. The slash of "/" itself is
            // not taken off, or "/home" would stand at 0 beside its volume.
            const auto depth = depthOf(folder) - (isRoot ? 0 : depthOf(volume.root));
            add(folder, LastPart(folder), static_cast<int>(depth), folder == desktop ? "user-desktop" : "folder");
        }
    }
    // Items end with a slash, so one is added for the comparison. Without a match the index is -1
    // and nothing is selected.
    setCurrentIndex(findText(typed.endsWith('/') ? typed : typed + "/", Qt::MatchExactly | Qt::MatchCaseSensitive));
    // Has to come last, since the change of the index writes the item's text into the field.
    setEditText(typed);
}

void CAddressComboBar::updateToolTips() {
    const bool isOff = GetProfileInt({"Option", "NotUseIncSearch"}) != 0;
    const QString hint = Tr(isOff ? Str::SearchBoxOff : Str::SearchBoxHint);
    const bool tips = !GetProfileInt({"Settings", "NotShowToolTip"});
    setToolTip(tips ? currentText() : QString());
    lineEdit()->setToolTip(!tips ? QString() : currentText().isEmpty() ? hint : currentText() + "\n\n" + hint);
}

// Ctrl+E extracts into the folder that was just typed. The field would take it for "end of line".
bool CAddressComboBar::event(QEvent* event) {
    // The offer is swallowed without being accepted. The line edit, to which QComboBox would pass
    // it, cannot claim the key, and the window's shortcut gets it.
    const bool isExtractKey = event->type() == QEvent::ShortcutOverride &&
                              static_cast<QKeyEvent*>(event)->keyCombination() == (Qt::ControlModifier | Qt::Key_E);
    return isExtractKey || QComboBox::event(event);
}

// Without the list the arrows and the wheel would change the folder unseen; Alt+Down opens it.
void CAddressComboBar::keyPressEvent(QKeyEvent* event) {
    const int key = event->key();
    const bool isStep = key == Qt::Key_Up || key == Qt::Key_Down || key == Qt::Key_PageUp || key == Qt::Key_PageDown;
    if (!isStep || event->modifiers() & Qt::AltModifier) QComboBox::keyPressEvent(event);
}

void CAddressComboBar::focusOutEvent(QFocusEvent* event) {
    QComboBox::focusOutEvent(event);
    // The opening of a popup also takes the focus away, but the user is still busy with the field
    // then.
    if (event->reason() != Qt::PopupFocusReason) m_typing.reset();
}

void CAddressComboBar::wheelEvent(QWheelEvent* event) {
    event->ignore();
}

// The list would close as soon as Esc is offered as a shortcut, and the window would take the key for its own.
bool CAddressComboBar::eventFilter(QObject* watched, QEvent* event) {
    const bool isOffer = event->type() == QEvent::ShortcutOverride;
    if (watched != view() || (!isOffer && event->type() != QEvent::KeyPress)) return false;
    if (static_cast<QKeyEvent*>(event)->key() != Qt::Key_Escape) return false;
    // Accepting the offer makes Esc arrive as an ordinary key press; only that second event closes
    // the list.
    isOffer ? event->accept() : hidePopup();
    return true;
}

void CAddressComboBar::showCandidates() {
    m_candidates->search();
}
