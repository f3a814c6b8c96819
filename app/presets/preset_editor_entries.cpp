// The entries of the job that is edited, and the base folder below which they lie.

#include <QCheckBox>
#include <QDropEvent>
#include <QLineEdit>
#include <QListWidget>
#include <QMimeData>
#include <QRadioButton>
#include <algorithm>

#include "app/core/file_urls.h"
#include "app/dialogs/file_picker.h"
#include "app/presets/preset_editor.h"
#include "app/presets/preset_sources.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/history.h"

namespace fs = std::filesystem;

namespace {

// The folder above, with "/" at its end; empty for a relative entry.
std::string DeriveBaseFolder(const std::string& entry) {
    // A path that ends in "/" has no filename, so the inner parent_path() only strips that slash:
    // "/home/u/docs" and "/home/u/docs/" both give "/home/u/". For "/" the result is "/" again,
    // which is where the climb in findBaseFolder ends at the latest.
    const fs::path path = entry;
    if (!path.is_absolute()) return {};
    return (path.has_filename() ? path : path.parent_path()).parent_path() / "";
}

// Asks for the new text of one entry. It checks nothing itself: OnEditEntry reads the field after
// OK and decides what becomes of the text.
class CTeikeiListEdit : public QDialog {
public:
    CTeikeiListEdit(QWidget* owner, const std::string& entry)
        : QDialog(owner), field(Numbered(new QLineEdit(ToQString(entry)), CTeikeiList::EntryField)) {
        setWindowTitle("圧縮ファイルリスト名の編集");
        auto* ok = Numbered(new QPushButton("&OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル(&C)", this), Button::Cancel);
        connect(ok, &QPushButton::clicked, this, &QDialog::accept);
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        auto* layout = new QVBoxLayout(this);
        layout->addWidget(field);
        layout->addWidget(new QLabel("※ ファイル名を \"*\" や \"?\" を含めたワイルドカードで指定する事もできます。"));
        layout->addLayout(ButtonRow({ok, cancel}));
        field->setFocus();
    }

    QLineEdit* const field;
};

// URLs for which LocalPath gives nothing are skipped, so a drag that holds only such ones yields
// an empty list and is not accepted.
std::vector<std::string> droppedPaths(const QMimeData* data) {
    std::vector<std::string> paths;
    for (const QUrl& url : data->urls()) {
        if (std::string path = LocalPath(url); !path.empty()) paths.push_back(std::move(path));
    }
    return paths;
}

}  // namespace

// Rebuilds the list from m_job.files in the same order. Row n is therefore files[n], on which
// editing and deleting rely; call this after each change of the entries.
void CTeikeiList::showEntries(int selectedRow) {
    m_entries->clear();
    for (const std::string& entry : m_job.files) m_entries->addItem(ToQString(entry));
    m_entries->setCurrentRow(selectedRow);
    m_count->setNum(m_entries->count());
    enableEntryButtons();
}

void CTeikeiList::enableEntryButtons() {
    const qsizetype selected = m_entries->selectedItems().size();
    m_edit->setEnabled(selected == 1);
    // A single entry can be deleted without being selected; OnDeleteEntries follows the same rule.
    m_delete->setEnabled(selected > 0 || m_job.files.size() == 1);
    m_relative->setEnabled(!m_job.files.empty());
    m_absolute->setEnabled(!m_job.files.empty());
    m_base->setText(m_job.baseFolder.empty() ? QString() : "基準: " + ToQString(m_job.baseFolder));
    // Qt would take markup in a tooltip as rich text, so a folder name with "<" in it has to be
    // escaped.
    m_base->setToolTip(m_base->text().toHtmlEscaped());
}

// Entries that were relative to the base folder must go on naming the same.
void CTeikeiList::useAbsolutePaths() {
    // Joining with an absolute path gives just that path, so absolute entries stay as they are,
    // while "docs/a.txt" below "/home/u/" becomes "/home/u/docs/a.txt". This has to come before
    // the base folder is cleared.
    for (std::string& entry : m_job.files) entry = fs::path(m_job.baseFolder) / entry;
    m_job.baseFolder.clear();
    m_absolute->setChecked(true);
    m_storesFolders->setChecked(true);
    showEntries(m_entries->currentRow());
}

// The nearest folder above all absolute entries.
bool CTeikeiList::findBaseFolder() {
    std::string base;
    for (const std::string& entry : m_job.files) {
        if (!entry.starts_with('/')) continue;
        // The first absolute entry gives the start, and each later one makes the base climb until
        // it fits: "/home/u/a/x.txt" gives "/home/u/a/", then "/home/u/b/y.txt" lifts it to
        // "/home/u/". The "/" at the end keeps "/home/u/ab" from counting as below "/home/u/a/".
        if (base.empty()) base = DeriveBaseFolder(entry);
        while (!entry.starts_with(base)) base = DeriveBaseFolder(base);
    }
    // Without an absolute entry the base folder stays what it was.
    if (!base.empty()) m_job.baseFolder = base;
    return !m_job.baseFolder.empty();
}

void CTeikeiList::OnRelative() {
    if (m_job.baseFolder.empty() && !findBaseFolder()) {
        AppMessageBox(Str::NoBaseFolder, Box::Warning, this);
        // Puts the choice back to absolute. With no base folder the join leaves the text of the
        // entries unchanged.
        useAbsolutePaths();
    }
    enableEntryButtons();
}

bool CTeikeiList::ValidateJobEntry(const std::string& given) {
    // The base ends in "/" so that starts_with compares whole folder names: "/home/uwe/x" is not
    // below "/home/u/". When there is no base folder it is empty, and then every absolute entry
    // passes.
    const std::string entry = given, base = m_job.baseFolder.empty() ? "" : fs::path(m_job.baseFolder) / "";
    const auto refuse = [&](const QString& why) {
        AppMessageBox(why, Box::Warning, this);
        // An entry that is already in the list gets selected, so that the user sees which one was
        // meant; a new one is not found and the list stays.
        const auto found = std::ranges::find(m_job.files, entry);
        if (found != m_job.files.end()) showEntries(static_cast<int>(found - m_job.files.begin()));
        return false;
    };
    if (entry.starts_with('/')) {
        if (entry.starts_with(base)) return true;
        const QString question = ToQString("'" + entry + "'\n\n") + Tr(Str::RelativePathNotPossibleQuestion);
        if (AppMessageBox(question, Box::YesNo | Box::Question, this) != Button::Yes)
            return refuse(Tr(Str::FileCannotBeAdded));
        // Yes gives up the base folder for the whole job: the relative entries become absolute
        // too.
        useAbsolutePaths();
        return true;
    }
    if (base.empty()) return refuse(Tr(Str::FileCannotBeAdded));
    // A pattern may match nothing now and something when the job runs, so it is not looked up.
    if (IsPatternEntry(entry)) return true;
    if (!IsThere(base)) return refuse(Tr(Str::BaseFolderMissing));
    return IsThere(base + entry) || refuse(Tr(Str::NamedItemNotFound, entry));
}

bool CTeikeiList::isNewEntry(const std::string& entry) {
    if (std::ranges::count(m_job.files, entry) == 0) return true;
    AppMessageBox(Tr(Str::AlreadyInList, entry), Box::Warning, this);
    return false;
}

void CTeikeiList::addEntries(const std::vector<std::string>& paths) {
    if (paths.empty()) return;
    // The base folder moves up to the new entries' own folder when all others lie below that one too.
    const std::string above = DeriveBaseFolder(paths.front());
    // A relative entry never starts with an absolute folder, so one in the list keeps the base
    // folder where it is; otherwise it would name something else. An empty list passes, and the
    // first entries set the base.
    const auto liesBelow = [&](const std::string& entry) { return entry.starts_with(above); };
    const bool movesUp = m_job.baseFolder.empty() || liesBelow(m_job.baseFolder);
    if (m_relative->isChecked() && movesUp && std::ranges::all_of(m_job.files, liesBelow)) m_job.baseFolder = above;
    for (const std::string& path : paths) {
        std::error_code ignored;
        // Folders get their "/" before the comparison with the list, so the same folder is
        // recognised whether or not the path came with one.
        const std::string entry = fs::is_directory(path, ignored) ? (fs::path(path) / "").string() : path;
        if (!IsThere(path) || !isNewEntry(entry)) continue;
        // A refusal ends the whole round, so that the user is not asked again for each remaining
        // path. Entries added before it stay.
        if (!ValidateJobEntry(entry)) break;
        m_job.files.push_back(entry);
    }
    showEntries(0);
}

void CTeikeiList::removeEntries(const std::vector<int>& rows) {
    // Goes from the last row to the first, because erasing moves all later entries down: of rows 1
    // and 3, row 3 must go first. The rows have to be in ascending order.
    for (auto row = rows.rbegin(); row != rows.rend(); ++row) m_job.files.erase(m_job.files.begin() + *row);
    // An empty list starts over: with relative paths chosen and no base folder, the next
    // addEntries derives a new one.
    if (m_job.files.empty()) {
        m_job.baseFolder.clear();
        m_relative->setChecked(true);
    }
    showEntries(0);
}

void CTeikeiList::OnAdd() {
    // The dialog starts in the base folder, else in the folder typed for the archive, else in the
    // first one of the history.
    std::string start = m_job.baseFolder.empty() ? typedFolder() : m_job.baseFolder;
    const std::vector<std::string> recent = ReadHistory({"CompressDirHistory", "Dir%d"});
    if (start.empty() && !recent.empty()) start = recent.front();
    addEntries(PickFilesAndFolders(this, Tr(Str::ChooseFilesToCompressTitle), start, PickFor::List).paths);
}

void CTeikeiList::OnEditEntry() {
    if (m_entries->selectedItems().size() != 1) return;
    const int row = m_entries->row(m_entries->selectedItems().front());
    // The reference stays valid through ValidateJobEntry, since useAbsolutePaths rewrites the
    // strings in place and does not resize the vector.
    std::string& entry = m_job.files[static_cast<size_t>(row)];
    const Shown<CTeikeiListEdit> dialog(this, entry);
    if (!dialog.ask(0)) return;
    const std::string typed = FromQString(dialog->field->text());
    // Clearing the text removes the entry, without the question that OnDeleteEntries asks.
    if (typed.empty()) return removeEntries({row});
    // The unchanged text is sorted out first, since isNewEntry would report it as a duplicate of
    // itself.
    if (typed == entry || !isNewEntry(typed) || !ValidateJobEntry(typed)) return;
    entry = typed;
    showEntries(row);
}

void CTeikeiList::OnDeleteEntries() {
    std::vector<int> rows;
    for (int row = 0; row < m_entries->count(); ++row) {
        if (m_entries->item(row)->isSelected() || m_entries->count() == 1) rows.push_back(row);
    }
    if (!rows.empty() && AppMessageBox(Str::DeleteSelectedQuestion, Box::YesNo | Box::Question, this) == Button::Yes)
        removeEntries(rows);
}

void CTeikeiList::dragEnterEvent(QDragEnterEvent* event) {
    if (droppedPaths(event->mimeData()).empty()) return;
    // Copying is forced because after a move the source of the drag may delete its files.
    event->setDropAction(Qt::CopyAction);
    event->accept();
}

// Questions wait until the drop is over: the file manager is blocked until then.
void CTeikeiList::dropEvent(QDropEvent* event) {
    event->setDropAction(Qt::CopyAction);
    event->accept();
    // The paths are taken out now and captured by value, since the event's data need not exist any
    // more when the queued call runs.
    const auto add = [this, paths = droppedPaths(event->mimeData())] {
        activateWindow();
        addEntries(paths);
    };
    QMetaObject::invokeMethod(this, add, Qt::QueuedConnection);
}
