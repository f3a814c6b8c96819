#include "app/core/file_dialogs.h"

#include <QComboBox>
#include <QFileDialog>
#include <QFileIconProvider>
#include <QHeaderView>
#include <QIconEngine>
#include <QListView>
#include <QMimeDatabase>
#include <QPainter>
#include <QRegularExpression>
#include <QScreen>
#include <QTreeView>
#include <algorithm>
#include <filesystem>
#include <map>

#include "app/core/look_up.h"
#include "app/core/save_dialog.h"
#include "app/core/user_places.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/history.h"

namespace {

// The theme's large picture for small places too: its small ones have a single colour, and an archive looks like a
// text.
class LargePicture : public QIconEngine {
public:
    explicit LargePicture(const QIcon& icon) : m_icon(icon) {}
    void paint(QPainter* painter, const QRect& place, QIcon::Mode, QIcon::State) override {
        constexpr int large = 64;
        painter->setRenderHint(QPainter::SmoothPixmapTransform);
        painter->drawPixmap(place, m_icon.pixmap(QSize(large, large), 1.0));
    }
    QPixmap pixmap(const QSize& size, QIcon::Mode mode, QIcon::State state) override {
        QPixmap picture(size);
        picture.fill(Qt::transparent);
        QPainter painter(&picture);
        paint(&painter, picture.rect(), mode, state);
        return picture;
    }
    QIconEngine* clone() const override { return new LargePicture(*this); }

private:
    QIcon m_icon;
};

class FileLook : public QFileIconProvider {
public:
    using QFileIconProvider::icon;
    // One picture for all files of a type. To find that a theme has none for a type, Qt searches the theme's hundreds
    // of folders, and it would do so for each file: a thousand photos could stop the window for half a minute. Folders
    // may have pictures of their own, as the user's home.
    QIcon icon(const QFileInfo& file) const override {
        if (file.isDir()) return QIcon(new LargePicture(QFileIconProvider::icon(file)));
        const QMimeType type = typeOfFile(file);
        QIcon& known = m_known[type.name()];
        if (known.isNull()) known = QIcon(new LargePicture(pictureOf(type)));
        return known;
    }
    // Qt's translations lack the words for a folder and a file.
    QString type(const QFileInfo& file) const override {
        if (file.isDir()) return "フォルダ";
        const QMimeType type = typeOfFile(file);
        if (!type.isDefault()) return type.comment();
        const QString word = Tr(Str::FileTypeWord);
        return file.suffix().isEmpty() ? word : file.suffix() + " " + word;
    }

private:
    QIcon pictureOf(const QMimeType& type) const {
        return QIcon::fromTheme(type.iconName(), QIcon::fromTheme(type.genericIconName(), icon(File)));
    }

    // Told by the name's ending alone. Qt would open each file in the window's thread, and a thousand photos on a share
    // or a sleeping disk stopped the window for a minute. To compare tens of thousands of names with all known patterns
    // takes its time, too.
    QMimeType typeOfFile(const QFileInfo& file) const {
        const QString name = file.fileName();
        const qsizetype dot = name.indexOf('.', 1);
        const QString ending = dot < 0 ? name : "x" + name.mid(dot);
        QMimeType& type = m_types[ending];
        if (!type.isValid()) type = QMimeDatabase().mimeTypeForFile(ending, QMimeDatabase::MatchExtension);
        return type;
    }

    mutable std::map<QString, QMimeType> m_types;
    mutable std::map<QString, QIcon> m_known;
};

QString filterText(const QString& description, const QString& patterns) {
    // Parentheses in a description would be taken for the patterns.
    return QString(description).replace('(', "[").replace(')', "]") + " (" + (patterns == "*.*" ? "*" : patterns) + ")";
}

// One that the desktop brings has no widgets.
bool isDesktops(const QFileDialog& dialog) {
    return !dialog.findChild<QTreeView*>();
}

// The desktops' dialogs take "*.zip" literally: "[zZ]" finds UPPER.ZIP, too.
QString inEitherCase(const QString& filter) {
    const qsizetype patterns = filter.lastIndexOf('(');
    QString found = filter.left(patterns);
    for (const QChar letter : filter.mid(patterns))
        found += letter.isLetter() ? QString("[%1%2]").arg(letter.toLower(), letter.toUpper()) : QString(letter);
    return found;
}

std::vector<std::string> ask(const Shown<QFileDialog>& dialog) {
    FurnishFileDialog(*dialog.operator->());
    std::vector<std::string> chosen;
    if (dialog.ask(QDialog::Rejected) != QDialog::Accepted) return chosen;
    for (const QString& path : dialog->selectedFiles()) chosen.push_back(FromQString(path));
    return chosen;
}

std::string nearestFolder(const std::string& start, decltype(WaitForDisk)* wait = nullptr) {
    const auto found = LookUpAtOnce([start] { return FolderThatIsThere(start); }, wait);
    return found && found->has_relative_path() ? *found : UserFolder(UserPlace::Home);
}

}  // namespace

std::string NearestFolder(const std::string& start) {
    return nearestFolder(start, WaitForDisk);
}

void FurnishFileDialog(QFileDialog& dialog) {
    constexpr int lettersWide = 130, linesHigh = 32;
    if (isDesktops(dialog)) return;
    auto* list = dialog.findChild<QTreeView*>();
    static FileLook* const look = new FileLook;  // the dialog's thread may use it until the program ends
    dialog.setIconProvider(look);
    OfferUserPlaces(dialog);
    const QSize usual(LetterWidth(dialog.fontMetrics()) * lettersWide, dialog.fontMetrics().height() * linesHigh);
    dialog.resize(dialog.size().expandedTo(usual).boundedTo(dialog.screen()->availableSize() * 0.9));
    list->header()->setStretchLastSection(false);
    list->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
    list->header()->setSectionResizeMode(0, QHeaderView::Stretch);  // the names
    constexpr int kinds = 2;  // also told by the icons; on a small screen the names need the room
    list->setColumnHidden(kinds, dialog.width() < usual.width());
    // Qt makes room for the first of the places, in the font of an earlier day.
    if (auto* places = dialog.findChild<QListView*>("sidebar"))
        places->setMinimumWidth(std::min(places->sizeHintForColumn(0) + 2 * places->frameWidth(), usual.width() / 3));
}

QStringList FileFilters(const FileRequest& request) {
    QStringList filters;
    for (const auto& [description, patterns] : request.types) filters << filterText(description, patterns);
    for (const FormatChoice& choice : request.choices)
        filters << filterText(choice.description, choice.extension.isEmpty() ? "*" : "*." + choice.extension);
    return filters;
}

std::vector<std::string> ShowFileDialog(FileRequest& request) {
    if (request.mode == FileRequest::Save) return ShowSaveDialog(request, ToQString(NearestFolder(request.start)));
    const Shown<QFileDialog> dialog(request.owner, request.title, ToQString(nearestFolder(request.start)));
    QStringList filters = FileFilters(request);
    if (isDesktops(*dialog.operator->())) std::ranges::transform(filters, filters.begin(), inEitherCase);
    if (!filters.isEmpty()) dialog->setNameFilters(filters);
    // A long list of patterns would make the dialog as wide as the screen.
    constexpr qsizetype longestShownFilter = 80;
    dialog->setOption(QFileDialog::HideNameFilterDetails, filters.value(0).size() > longestShownFilter);
    dialog->setFileMode(request.mode == FileRequest::OpenMany ? QFileDialog::ExistingFiles : QFileDialog::ExistingFile);
    return ask(dialog);
}

std::string BrowseForFolder(QWidget* owner, const QString& title, const std::string& start) {
    const Shown<QFileDialog> dialog(owner, title, ToQString(nearestFolder(start)));
    dialog->setFileMode(QFileDialog::Directory);
    dialog->setOption(QFileDialog::ShowDirsOnly);
    const std::vector<std::string> chosen = ask(dialog);
    return chosen.empty() ? std::string() : chosen.front();
}

bool IsForeignPath(const std::string& folder) {
    static const QRegularExpression start(
        R"((^|/)([A-Za-z]:([\\/]|$)|\\\\|(afp|davs?|fish|ftps?|https?|nfs|sftp|smb|ssh|webdavs?):/))");
    const auto isTyped = [](const std::string& path) { return start.match(ToQString(path)).hasMatch(); };
    return isTyped(folder) && isTyped(folder.substr(FolderThatIsThere(folder).native().size()));
}

bool OfferToMakeFolder(QWidget* owner, const std::string& folder, Str failure) {
    std::error_code trouble;
    if (std::filesystem::is_directory(folder, trouble)) return true;
    if (IsForeignPath(folder)) {
        AppMessageBox(Str::InvalidPathName, Box::Warning, owner);
        return false;
    }
    const QString question = Tr(Str::FolderMissingCreateQuestion, folder);
    if (AppMessageBox(question, Box::YesNo | Box::Question, owner) != Button::Yes) return false;
    if (MakeFolderTree(folder, trouble)) return true;
    ShowSystemErrorBox(trouble, Tr(failure), owner);
    return false;
}

bool AskToReplace(QWidget* owner, const std::vector<std::string>& names) {
    constexpr size_t mostNamed = 6;
    std::string list = names.front();
    for (size_t i = 1; i < names.size(); ++i) {
        if (names.size() <= mostNamed || i + 3 >= names.size())
            list += "', '" + names[i];
        else if (i == 1)
            list += "', '...";
    }
    const int flags = Box::YesNo | Box::Question | Box::SecondDefault;
    return AppMessageBox(Tr(Str::ExistsOverwriteQuestion, list), flags, owner) == Button::Yes;
}

namespace {
std::string asEntry(std::string text, bool folders) {
    if (folders && !text.empty() && !text.ends_with('/')) text += '/';
    return text;
}
}  // namespace

void LoadHistoryCombo(QComboBox* box, const Setting& list, bool folders) {
    for (const std::string& text : ReadHistory(list)) {
        const QString shown = ToQString(asEntry(text, folders));
        if (box->findText(shown, Qt::MatchExactly | Qt::MatchCaseSensitive) < 0) box->addItem(shown);
    }
}

void SaveHistoryCombo(QComboBox* box, const std::string& text, const Setting& list, size_t most, bool folders) {
    const std::string entry = asEntry(text, folders);
    if (!entry.empty()) {
        const QString shown = ToQString(entry);
        const int twin = box->findText(shown, Qt::MatchExactly | Qt::MatchCaseSensitive);
        if (twin >= 0) box->removeItem(twin);
        box->insertItem(0, shown);
        box->setCurrentIndex(0);
    }
    while (box->count() > static_cast<int>(most)) box->removeItem(box->count() - 1);
    std::vector<std::string> texts;
    for (int i = 0; i < box->count(); ++i) texts.push_back(FromQString(box->itemText(i)));
    WriteHistory(list, texts, most);
}
