/*
 * Lets the user say what to look for and where, and turns that into a SearchRequest. The
 * constructor fills the fields from stored histories and settings; takeRequest reads them back,
 * refuses a missing folder or an empty choice of formats, and stores what was typed. One check box
 * switches between a folder and the open archive: while it is on, the folder field only shows a
 * text about the archive and the typed folder waits in m_typedFolder. setShownArchive brings the
 * archive's path, open folder and entries, and showMode has to run after a change of these so that
 * the enabled controls fit.
 */
#include "app/search/search_form.h"

#include <QCheckBox>
#include <QComboBox>
#include <QCompleter>
#include <QGridLayout>
#include <QGroupBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <filesystem>
#include <utility>

#include "app/archiver/tab.h"
#include "app/core/file_dialogs.h"
#include "app/core/look_up.h"
#include "app/dialogs/entry_chooser.h"
#include "app/widgets/incremental_list.h"
#include "app/widgets/name_list_dialog.h"
#include "app/widgets/parts.h"
#include "common/base/places.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

// These numbers are the handles by which controls are found from outside; the tests reach the
// patterns field by 1105. The check boxes of the formats take theirs from SearchFormats() instead.
enum ControlNumber {
    Patterns = 1105,
    Folder = 1109,
    SubFolders = 1083,
    InArchive = 1649,
    InnerFolder = 2010,
    Text = 1274,
    MatchCase = 1511,
    SkippedExtensions = 1986,
    BrowseFolder = 1101,
    Formats = 1650,
    CheckAll = 1635,
    Target = 1632,
};

constexpr int longestText = 126, longestHistory = 20;
// The three histories share one section, so deleting "FindDirHist" in saveSettings removes them
// together.
constexpr Setting folderHistory("FindDirHist", "Dir%d"), patternHistory("FindDirHist", "File%d"),
    textHistory("FindDirHist", "Str%d");
constexpr Setting skippedSetting("FindFileHist", "NotSearchExt");

// Push buttons in a QDialog are auto-default, and Enter could then press one of these rather than
// the dialog's own default button.
QPushButton* button(int number, const QString& text) {
    auto* made = Numbered(new QPushButton(text), number);
    made->setAutoDefault(false);
    return made;
}

QCheckBox* box(int number, const char* text, bool checked) {
    auto* made = Numbered(new QCheckBox(text), number);
    made->setChecked(checked);
    return made;
}

std::string skippedExtensions() {
    // The value is read again after the deletion, so the caller gets what the profile gives for an
    // absent value. Clearing the list in editSkippedExtensions therefore brings back the usual
    // list and doesn't switch skipping off.
    if (GetProfileString(skippedSetting).empty())
        DeleteProfileValue(skippedSetting);  // an empty list means the usual one
    return GetProfileString(skippedSetting);
}

// The text is read before saving and put back afterwards, so the field shows the same text
// whatever saving does to its list. Empty text is not stored.
void remember(QComboBox* field, const Setting& history, bool folders = false) {
    const QString text = field->currentText();
    if (!text.isEmpty()) SaveHistoryCombo(field, FromQString(text), history, longestHistory, folders);
    field->setEditText(text);
}

}  // namespace

SearchForm::SearchForm(const std::string& folder)
    : m_subFolders(box(SubFolders, "サブフォルダも検索(&U)", GetProfileInt({"Settings", "FindSubDir"}))),
      m_inArchive(box(InArchive, "今開いている書庫の中を検索(&O)", false)),
      m_matchCase(box(MatchCase, "大文字と小文字を区別(&M)", GetProfileInt({"Option", "fFindStrCmp"}))),
      m_browse(button(BrowseFolder, "参照(&W)...")),
      m_innerFolder(button(InnerFolder, "検索ディレクトリ")) {
    auto* grid = new QGridLayout(this);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->setColumnStretch(1, 1);
    m_patterns = addField(*grid, Patterns, "検索ファイル(&F):");
    // addField has just appended a row, so rowCount() - 1 is that row and the button lands beside
    // its field.
    grid->addWidget(m_innerFolder, grid->rowCount() - 1, 2);
    m_folder = addField(*grid, Folder, "探す場所(&D):");
    grid->addWidget(m_browse, grid->rowCount() - 1, 2);
    grid->addWidget(Row({m_subFolders, m_inArchive}), grid->rowCount(), 1, 1, 2);
    m_text = addField(*grid, Text, "検索文字列(&S):");
    QPushButton* skipped = button(SkippedExtensions, "文字列検索をしない拡張子を指定(&E)");
    grid->addWidget(Row({m_matchCase, skipped}), grid->rowCount(), 1, 1, 2);
    grid->addWidget(makeFormats(), grid->rowCount(), 0, 1, 3);
    setFocusProxy(m_patterns);

    LoadHistoryCombo(m_patterns, patternHistory);
    LoadHistoryCombo(m_folder, folderHistory, true);
    LoadHistoryCombo(m_text, textHistory);
    // Index -1 empties the edit field while the history stays in the drop-down list; without it
    // the newest entry would stand there as if typed, and the placeholder would not show.
    m_patterns->setCurrentIndex(-1);
    m_patterns->lineEdit()->setPlaceholderText("*.txt;*.doc");
    m_text->setCurrentIndex(-1);
    m_text->lineEdit()->setMaxLength(longestText);
    // The folder field is not in this loop: it loses its completer below, so there is no selected
    // completion that Enter would have to get past.
    for (QComboBox* field : {m_patterns, m_text}) {
        DropLineBreaks(field->lineEdit());
        field->installEventFilter(this);
    }
    // Appending an empty path adds a closing slash: "/home/a" becomes "/home/a/", and a path that
    // already ends in one stays as it is. This comes after the history is loaded, so the given
    // folder wins over the newest entry.
    m_folder->setEditText(ToQString(std::filesystem::path(folder) / ""));
    m_folder->setCompleter(nullptr);
    new CMyIncSerchListBox(m_folder->lineEdit());

    connect(m_inArchive, &QCheckBox::toggled, this, [this](bool on) {
        if (on) {
            m_typedFolder = m_folder->currentText();
        } else {
            m_folder->setEditText(m_typedFolder);
            if (m_patterns->currentText() == m_folderPatterns) m_patterns->setEditText(m_typedPatterns);
        }
        showMode();
    });
    connect(m_browse, &QPushButton::clicked, this, &SearchForm::chooseFolder);
    connect(m_innerFolder, &QPushButton::clicked, this, &SearchForm::chooseFolderInArchive);
    connect(skipped, &QPushButton::clicked, this, &SearchForm::editSkippedExtensions);
    // No archive is known yet, so this disables the archive check box and the inner folder button
    // until setShownArchive brings one. It has to follow makeFormats, which creates the group it
    // enables.
    showMode();
}

QComboBox* SearchForm::addField(QGridLayout& grid, int number, const char* label) {
    auto* field = Numbered(new QComboBox, number);
    // This has to come first: only an editable combo box has the line edit and the completer that
    // are used below.
    field->setEditable(true);
    // Otherwise Enter would add the typed text to the list itself; entries are meant to come
    // through remember().
    field->setInsertPolicy(QComboBox::NoInsert);
    // The width then doesn't follow the longest history entry, which could be a very long path.
    field->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    if (GetProfileInt({"Option", "AutoComplete"}))
        field->completer()->setCaseSensitivity(Qt::CaseSensitive);  // or Enter would change the typed letters
    else
        field->setCompleter(nullptr);
    QLabel* title = LabelFor(label, field);
    // The row is read once, because adding the title makes rowCount() grow and the field would
    // land one row lower.
    const int row = grid.rowCount();
    grid.addWidget(title, row, 0);
    grid.addWidget(field, row, 1);
    return field;
}

// While the end that the history added is selected, Enter would only accept it, and the hits of the last search stay.
bool SearchForm::eventFilter(QObject* watched, QEvent* event) {
    auto* field = qobject_cast<QComboBox*>(watched);
    if (field && event->type() == QEvent::KeyPress) {
        const int key = static_cast<QKeyEvent*>(event)->key();
        // Deselecting keeps the completed text, and the event is not consumed, so the same key
        // press goes on to start the search. With "a" typed and ".txt" added, the search is for
        // "a.txt".
        if (key == Qt::Key_Return || key == Qt::Key_Enter) field->lineEdit()->deselect();
    }
    return QWidget::eventFilter(watched, event);
}

QWidget* SearchForm::makeFormats() {
    m_formatGroup = Numbered(new QGroupBox("検索する書庫の形式"), Formats);
    auto* inside = new QVBoxLayout(m_formatGroup);
    auto* boxes = new QHBoxLayout;
    inside->addLayout(boxes);
    for (const SearchFormat& format : SearchFormats()) {
        // The setting is a bit mask: a stored 5 is 0x01 | 0x04 and checks LHA and ARJ.
        m_formats.push_back(box(format.control, format.label, GetProfileInt({"Settings", "FindArcType"}) & format.bit));
        boxes->addWidget(m_formats.back());
        // Connected only after box() has set the first state, so showCheckAll doesn't run before
        // m_checkAll exists.
        connect(m_formats.back(), &QCheckBox::toggled, this, &SearchForm::showCheckAll);
    }
    boxes->addStretch();
    m_checkAll = button(CheckAll, {});
    connect(m_checkAll, &QPushButton::clicked, this, [this] {
        // Decided once, before the loop, since each setChecked changes the answer. With only LHA
        // missing the mask is 0xFE; checking it gives 0xFF, and asking again would uncheck the
        // next box.
        const bool checks = checkedFormats() != AllSearchFormats;
        for (QCheckBox* format : m_formats) format->setChecked(checks);
    });
    showCheckAll();
    m_target = Numbered(new QComboBox, Target);
    // The order must be that of SearchTarget: takeFolder casts the index to it, and the index is
    // what gets stored in FindSfx.
    for (Str text :
         {Str::SearchGivenExtensions, Str::SearchSelfExtractors, Str::SearchGivenFormats, Str::SearchAllExtensions})
        m_target->addItem(Tr(text));
    const int64_t stored = GetProfileInt({"Settings", "FindSfx"});
    // A stored number outside the list, such as -1 or 4, falls back to the first choice, so the
    // index is valid for the cast in takeFolder.
    m_target->setCurrentIndex(stored > 0 && stored < m_target->count() ? static_cast<int>(stored) : 0);
    QLabel* label = LabelFor("検索対象(&P)", m_target);
    inside->addWidget(Row({m_checkAll, label, m_target}));
    return m_formatGroup;
}

uint32_t SearchForm::checkedFormats() const {
    uint32_t bits = 0;
    // Box i belongs to row i of SearchFormats(), which holds because makeFormats adds them in that
    // order. LHA and ZIP checked give 0x01 | 0x02 = 3; no box checked gives 0, which takeFolder
    // refuses.
    for (size_t i = 0; i < m_formats.size(); ++i) bits |= m_formats[i]->isChecked() ? SearchFormats()[i].bit : 0;
    return bits;
}

// The label names what the next press will do, so it uses the same test as the button's handler.
void SearchForm::showCheckAll() {
    m_checkAll->setText(Tr(checkedFormats() == AllSearchFormats ? Str::UncheckAllButton : Str::CheckAllButton));
}

void SearchForm::showMode() {
    const bool inArchive = m_inArchive->isChecked();
    for (QWidget* part : std::initializer_list<QWidget*>{m_folder, m_browse, m_subFolders, m_formatGroup})
        part->setDisabled(inArchive);
    m_inArchive->setEnabled(!m_archive.empty());
    // The entries can be null even with the box checked, and an archive without folders has
    // nothing to choose from.
    m_innerFolder->setEnabled(inArchive && m_entries && m_entries->totals(ArcEntryMap::None).folders > 0);
    // This text is for the eye only; takeRequest uses m_archive in this mode and doesn't read the
    // field.
    if (inArchive) m_folder->setEditText(Tr(Str::SearchingInside, m_archive));
}

void SearchForm::setShownArchive(const TabData* tab) {
    const bool isUsable = tab && tab->hadFile();
    m_archive = isUsable ? tab->path : std::string();
    m_folderInArchive = isUsable ? tab->currentFolder : std::string();
    m_entries = isUsable ? tab->entries : nullptr;
    // A new tab is empty until its archive has been listed. Who has turned to a folder meanwhile stays there.
    if (!isUsable && m_inArchive->isChecked()) {
        // Unchecking runs the toggled handler, which puts the typed folder back into the field.
        // The comparison below relies on that to see whether the user has changed it since.
        m_inArchive->setChecked(false);
        m_awaitsArchive = true;
    } else if (isUsable && std::exchange(m_awaitsArchive, false) && m_folder->currentText() == m_typedFolder) {
        // Only the first usable archive after the forced switch gets here, as std::exchange clears
        // the flag even when the folder text has changed.
        m_inArchive->setChecked(true);
    }
    // Needed also when the check box did not move, because the archive's name or its entries may
    // be different now.
    showMode();
}

// Only prepares the form; starting the search is left to the caller. When the archive's top folder
// is open, the patterns stay as they are.
void SearchForm::searchShownArchive() {
    if (m_archive.empty()) return;
    m_inArchive->setChecked(true);
    if (!m_folderInArchive.empty()) showInnerFolder(m_folderInArchive);
}

void SearchForm::showInnerFolder(const std::string& folder) {
    const QString shown = m_patterns->currentText();
    if (shown != m_folderPatterns) m_typedPatterns = shown;
    m_folderPatterns = ToQString(std::filesystem::path(folder) / "*");
    m_patterns->setEditText(m_folderPatterns);
}

void SearchForm::chooseFolder() {
    const std::string folder =
        BrowseForFolder(window(), Tr(Str::ChooseArchivesFolderTitle), FromQString(m_folder->currentText()));
    // An empty answer leaves the field as it was.
    if (!folder.empty()) m_folder->setEditText(ToQString(std::filesystem::path(folder) / ""));
}

void SearchForm::chooseFolderInArchive() {
    const std::shared_ptr<const ArcEntryMap> entries = m_entries;  // the window may be told of others meanwhile
    // showMode enables the button for this only while m_entries is set, so the pointer can be
    // dereferenced.
    const std::optional<std::string> folder = ChooseArchiveEntry(window(), *entries, EntryChoice::Folder);
    if (folder && !folder->empty()) showInnerFolder(*folder);
}

void SearchForm::editSkippedExtensions() {
    QString extensions = ToQString(skippedExtensions());
    if (AskNameList(window(), Tr(Str::NotSearchedExtensionsTitle), Tr(Str::NotSearchedExtensionsPrompt), extensions))
        WriteProfileString(skippedSetting, FromQString(extensions));
}

// Fills the parts of the request that matter only for a folder. On false the user has already seen
// a message, and neither the history nor m_awaitsArchive has been touched.
bool SearchForm::takeFolder(SearchRequest& request) {
    request.formats = checkedFormats();
    if (request.formats == 0) {
        AppMessageBox(Str::NoSearchFormats, Box::Error, window());
        return false;
    }
    const std::string typed = FromQString(m_folder->currentText());
    request.folder = TypedFolder(typed, StartFolder());
    // A disk that doesn't answer at once is left to the search, which can be stopped.
    const auto isFolder = [folder = request.folder] {
        // The overload with an error code doesn't throw; a folder that cannot be examined counts
        // as missing. The lambda holds its own copy of the path, so it doesn't depend on the
        // request living on.
        std::error_code ignored;
        return std::filesystem::is_directory(folder, ignored);
    };
    if (typed.empty() || !LookUpAtOnce(isFolder).value_or(true)) {
        AppMessageBox(typed.empty() ? Str::EnterSearchFolder : Str::SearchFolderMissing, Box::Warning, window());
        // A folder that is gone also leaves the drop-down list, so it isn't offered again.
        if (const int known = m_folder->findText(m_folder->currentText()); known >= 0) m_folder->removeItem(known);
        m_folder->setFocus();
        return false;
    }
    // The resolved path replaces the typed one before it is remembered, so the history holds full
    // folders with a closing slash.
    m_folder->setEditText(ToQString(std::filesystem::path(request.folder) / ""));
    remember(m_folder, folderHistory, true);
    // The user has now settled on a folder, so the next archive to open must not switch the form
    // back.
    m_awaitsArchive = false;
    request.subFolders = m_subFolders->isChecked();
    request.target = static_cast<SearchTarget>(m_target->currentIndex());
    return true;
}

std::optional<SearchRequest> SearchForm::takeRequest() {
    SearchRequest request;
    // For an archive, the folder, formats, subfolders and target keep the defaults of
    // SearchRequest.
    if (m_inArchive->isChecked())
        request.archive = m_archive;
    else if (!takeFolder(request))
        return std::nullopt;
    QString patterns = m_patterns->currentText().replace('\\', '/');
    if (patterns.endsWith('/')) patterns += '*';
    m_patterns->setEditText(patterns.trimmed().isEmpty() ? "*.*" : patterns);
    // The request gets the expanded patterns, while the field and the history keep the short form
    // that the user knows.
    request.patterns = SearchPatterns(FromQString(m_patterns->currentText()));
    request.text = FromQString(m_text->currentText());
    request.ignoreCase = !m_matchCase->isChecked();
    request.skippedExtensions = skippedExtensions();
    remember(m_patterns, patternHistory);
    remember(m_text, textHistory);
    return request;
}

void SearchForm::saveSettings() const {
    ProfileTransaction together;
    // The folder is not remembered here: it hasn't been checked, and in archive mode its field
    // holds a message.
    remember(m_patterns, patternHistory);
    remember(m_text, textHistory);
    // This has to follow the two calls above, which would otherwise put entries back into the
    // section just deleted.
    if (GetProfileInt({"Option", "RemoveDirHist"})) DeleteProfileSection("FindDirHist");
    WriteProfileInt({"Settings", "FindArcType"}, checkedFormats());
    WriteProfileInt({"Settings", "FindSubDir"}, m_subFolders->isChecked());
    WriteProfileInt({"Settings", "FindSfx"}, m_target->currentIndex());
    WriteProfileInt({"Option", "fFindStrCmp"}, m_matchCase->isChecked());
    together.commit();
}
