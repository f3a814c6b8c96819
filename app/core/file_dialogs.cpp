#include "app/core/file_dialogs.h"

#include <QComboBox>
#include <QFileDialog>
#include <QFileIconProvider>
#include <QHeaderView>
#include <QIconEngine>
#include <QListView>
#include <QMimeDatabase>
#include <QPainter>
#include <QScreen>
#include <QTreeView>
#include <algorithm>
#include <filesystem>

#include "app/core/user_places.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/history.h"

namespace {

QString nearestFolder(std::filesystem::path start) {
    std::error_code ignored;
    while (start.has_relative_path() && !std::filesystem::is_directory(start, ignored)) start = start.parent_path();
    return ToQString(start.has_relative_path() ? start : UserFolder(UserPlace::Home));
}

// The theme's large picture for small places too: its small ones have a single colour, and an archive looks like a
// text.
class LargePicture : public QIconEngine {
public:
    explicit LargePicture(const QIcon& icon) : icon(icon) {}
    void paint(QPainter* painter, const QRect& place, QIcon::Mode, QIcon::State) override {
        constexpr int large = 64;
        painter->setRenderHint(QPainter::SmoothPixmapTransform);
        painter->drawPixmap(place, icon.pixmap(QSize(large, large), 1.0));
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
    QIcon icon;
};

// Qt's translations lack the word for a folder.
class FileLook : public QFileIconProvider {
public:
    using QFileIconProvider::icon;
    // Qt's own answer for an archive is the picture of a text.
    QIcon icon(const QFileInfo& file) const override {
        const QMimeType type = QMimeDatabase().mimeTypeForFile(file.fileName(), QMimeDatabase::MatchExtension);
        QIcon found = QFileIconProvider::icon(file);
        if (!file.isDir() && !type.isDefault())
            found = QIcon::fromTheme(type.iconName(), QIcon::fromTheme(type.genericIconName(), found));
        return QIcon(new LargePicture(found));
    }
    QString type(const QFileInfo& file) const override {
        return file.isDir() ? "フォルダ" : QFileIconProvider::type(file);
    }
};

std::vector<std::string> run(QFileDialog& dialog) {
    FurnishFileDialog(dialog);
    std::vector<std::string> chosen;
    if (dialog.exec() != QDialog::Accepted) return chosen;
    for (const QString& path : dialog.selectedFiles()) chosen.push_back(FromQString(path));
    return chosen;
}

QString filterText(const QString& description, const QString& patterns) {
    // Parentheses in a description would be taken for the patterns.
    return QString(description).replace('(', "[").replace(')', "]") + " (" + (patterns == "*.*" ? "*" : patterns) + ")";
}

// What the name ends with among the choices' extensions: "tar.gz" before "gz".
QString knownExtension(const QString& name, const std::vector<FormatChoice>& choices) {
    QString longest;
    for (const FormatChoice& choice : choices) {
        if (choice.extension.size() > longest.size() && name.endsWith("." + choice.extension, Qt::CaseInsensitive)) {
            longest = choice.extension;
        }
    }
    return longest;
}

// The types of the dialog are the choices; the name follows them.
void offerChoices(QFileDialog& dialog, const FileRequest& request, const QStringList& filters) {
    dialog.selectNameFilter(filters.value(request.choice));
    QObject::connect(&dialog, &QFileDialog::filterSelected, &dialog,
                     [&dialog, &request, filters](const QString& filter) {
                         const qsizetype chosen = filters.indexOf(filter);
                         const QStringList selected = dialog.selectedFiles();
                         if (chosen < 0 || selected.isEmpty()) return;
                         const QString& extension = request.choices[static_cast<size_t>(chosen)].extension;
                         QString name = selected.first().section('/', -1);
                         // Qt has put the last part of "tar.gz" there already.
                         QString old = knownExtension(name, request.choices);
                         if (old.isEmpty() && name.endsWith("." + extension.section('.', -1)))
                             old = extension.section('.', -1);
                         if (name.isEmpty() || extension.isEmpty()) return;
                         if (!old.isEmpty()) name.chop(old.size() + 1);
                         if (const QString tar = ".tar"; name.endsWith(tar, Qt::CaseInsensitive)) name.chop(tar.size());
                         dialog.selectFile(name + "." + extension);
                     });
}

// The first extension that the chosen type accepts, for a name without one.
QString defaultSuffix(const FileRequest& request) {
    if (!request.choices.empty()) return request.choices[static_cast<size_t>(request.choice)].extension;
    if (request.types.empty()) return {};
    const QString first = request.types.front().second.section(' ', 0, 0);
    return first.startsWith("*.") && !first.endsWith('*') ? first.mid(2) : QString();
}

}  // namespace

void FurnishFileDialog(QFileDialog& dialog) {
    constexpr int lettersWide = 130, linesHigh = 32;
    auto* list = dialog.findChild<QTreeView*>();
    if (!list) return;
    static FileLook* const look = new FileLook;  // the dialog's thread may use it until the program ends
    dialog.setIconProvider(look);
    OfferUserPlaces(dialog);
    const QSize usual(LetterWidth(dialog.fontMetrics()) * lettersWide, dialog.fontMetrics().height() * linesHigh);
    dialog.resize(dialog.size().expandedTo(usual).boundedTo(dialog.screen()->availableSize() * 0.9));
    list->header()->setStretchLastSection(false);
    list->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
    list->header()->setSectionResizeMode(0, QHeaderView::Stretch);  // the names
    // Qt makes room for the first of the places, in the font of an earlier day.
    if (auto* places = dialog.findChild<QListView*>("sidebar"))
        places->setMinimumWidth(std::min(places->sizeHintForColumn(0) + 2 * places->frameWidth(), usual.width() / 3));
}

std::vector<std::string> ShowFileDialog(FileRequest& request) {
    QFileDialog dialog(request.owner, request.title, nearestFolder(request.start));
    QStringList filters;
    for (const auto& [description, patterns] : request.types) filters << filterText(description, patterns);
    if (!request.choices.empty()) {
        filters.clear();
        for (const FormatChoice& choice : request.choices) {
            filters << filterText(choice.description, choice.extension.isEmpty() ? "*" : "*." + choice.extension);
        }
    }
    if (!filters.isEmpty()) dialog.setNameFilters(filters);
    // A long list of patterns would make the dialog as wide as the screen.
    constexpr qsizetype longestShownFilter = 80;
    dialog.setOption(QFileDialog::HideNameFilterDetails,
                     request.choices.empty() && filters.value(0).size() > longestShownFilter);
    if (request.mode == FileRequest::Save) {
        dialog.setAcceptMode(QFileDialog::AcceptSave);
        dialog.setFileMode(QFileDialog::AnyFile);
        dialog.setOption(QFileDialog::DontConfirmOverwrite, !request.askOverwrite);
        dialog.setDefaultSuffix(defaultSuffix(request));
        if (!request.name.empty()) dialog.selectFile(ToQString(request.name));
    } else {
        const bool many = request.mode == FileRequest::OpenMany;
        dialog.setFileMode(many ? QFileDialog::ExistingFiles : QFileDialog::ExistingFile);
    }
    if (!request.choices.empty()) {
        offerChoices(dialog, request, filters);
        QObject::connect(&dialog, &QFileDialog::filterSelected, &dialog, [&](const QString& filter) {
            request.choice = std::max(0, static_cast<int>(filters.indexOf(filter)));
            dialog.setDefaultSuffix(defaultSuffix(request));
        });
    }
    const std::vector<std::string> chosen = run(dialog);
    if (!request.choices.empty()) {
        request.choice = std::max(0, static_cast<int>(filters.indexOf(dialog.selectedNameFilter())));
    }
    return chosen;
}

std::string BrowseForFolder(QWidget* owner, const QString& title, const std::string& start) {
    QFileDialog dialog(owner, title, nearestFolder(start));
    dialog.setFileMode(QFileDialog::Directory);
    dialog.setOption(QFileDialog::ShowDirsOnly);
    const std::vector<std::string> chosen = run(dialog);
    return chosen.empty() ? std::string() : chosen.front();
}

bool OfferToMakeFolder(QWidget* owner, const std::string& folder, Str failure) {
    std::error_code trouble;
    if (std::filesystem::is_directory(folder, trouble)) return true;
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
