/*
 * Edits one preset job, stored or newly proposed, and writes it to the settings file. `m_job` is
 * the job being edited, and `m_stored` is the job as the file last had it, or nothing for a new
 * one. The constructor builds the controls group by group, and `showJob` then fills them from
 * `m_job`. A change of format goes into `m_job` at once, while most other fields are read back
 * only in `SavePresetJob`, which checks them and hands over to `storeJob`. That searches the file
 * for `m_stored` to decide whether to replace a job or add one.
 */
#include "app/presets/preset_editor.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QRadioButton>
#include <QShortcut>
#include <QStackedWidget>
#include <algorithm>

#include "app/archiver/switches.h"
#include "app/core/dates.h"
#include "app/core/desktop.h"
#include "app/core/file_dialogs.h"
#include "app/core/volumes.h"
#include "app/widgets/browse.h"
#include "app/widgets/incremental_list.h"
#include "app/widgets/parts.h"
#include "common/base/places.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/ini_file.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/work_dialog.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

namespace {

// The disk that has the user's home is always there when a job runs.
std::string diskThatMayBeMissing(const fs::path& folder) {
    const std::vector<Volume> volumes = MountedVolumes();
    // Both paths are resolved first, so a folder that is a link counts for the disk to which it
    // leads.
    const auto diskOf = [&](const fs::path& path) {
        std::error_code ignored;
        return VolumeOf(volumes, fs::canonical(path, ignored)).root;
    };
    const std::string disk = diskOf(folder);
    // An empty result stands for the disk with the home folder. If that is on / and the folder on
    // a disk mounted at /mnt/data, the result is /mnt/data.
    return disk == diskOf(UserFolder(UserPlace::Home)) ? std::string() : disk;
}

// Another job may not have made its archive yet. Two that had the same would replace each other's files in it.
std::string freeArchiveName(const fs::path& folder, const std::string& name, const std::string& own) {
    const std::vector<PresetJobOptions> jobs = ListPresetJobs(LoadPresetIni(nullptr).value_or(IniFile()));
    // A name is taken when a file has it or another job claims it. The claims matter most for
    // names with macros, which hardly ever exist as files. `own` excuses only the claim of the job
    // being edited: a file that is there makes the name taken in any case.
    return MakeUniqueName(name, [&](const std::string& free) {
        const std::string archive = folder / free;
        return IsThere(archive) || (archive != own && std::ranges::count(jobs, archive, &PresetJobOptions::arcName));
    });
}

PresetJobOptions proposedJob() {
    PresetJobOptions job;
    fs::path folder = GetProfileString({"Folders", "SaveDir"});
    if (folder.empty()) folder = UserFolder(UserPlace::Desktop);
    job.arcName = folder / freeArchiveName(folder, "backup.lzh", {});
    const std::string options = GetProfileString({"Option", "UserCompressOption"});
    // The results are the ids of the method buttons, and the first switch found wins: "-jm3" gives
    // 6, which is lh6. With none of the three it is 5, for lh5.
    job.method = HasOption(options, "-jm0") ? 0 : HasOption(options, "-jm3") ? 6 : HasOption(options, "-jm4") ? 7 : 5;
    // The setting is not checked here. The slider holds it within 0 to 9, and saving reads the
    // slider, so 12 would be stored as 9.
    job.level = static_cast<int>(GetProfileInt({"Zip32", "ZipCompressLevel"}));
    return job;
}

// `id` is the value that the job stores, so `checkedId` and `idClicked` give it without a table.
// `number` only identifies the control.
QRadioButton* radio(QButtonGroup* group, int id, int number, const char* text) {
    auto* made = Numbered(new QRadioButton(text), number);
    group->addButton(made, id);
    return made;
}

}  // namespace

CTeikeiList::CTeikeiList(QWidget* owner, const std::optional<PresetJobOptions>& job)
    : QDialog(owner), m_stored(job), m_job(job ? *job : proposedJob()) {
    setWindowTitle(Tr(job ? Str::EditJobTitle : Str::NewJobTitle));
    setAcceptDrops(true);
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(makeArchiveFields());
    layout->addWidget(makeEntryList(), 1);
    auto* groups = new QGridLayout;
    groups->addWidget(makeStorageGroup(), 0, 0, 2, 1);
    groups->addWidget(makeFormatGroup(), 0, 1);
    groups->addWidget(makeMethodGroup(), 1, 1);
    groups->setColumnStretch(0, 1);
    layout->addLayout(groups);
    QPushButton *openIni = button(OpenIni, "設定ファイルを参照(&S)...", &CTeikeiList::OnOpenIniFile),
                *update = button(Update, "設定ファイルを更新(&U)", &CTeikeiList::OnUpdate);
    QHBoxLayout* buttons = ButtonRow({button(Button::Ok, "OK", &CTeikeiList::accept),
                                      button(Button::Cancel, "キャンセル(&C)", &CTeikeiList::reject)});
    buttons->insertWidget(0, openIni);
    buttons->insertWidget(1, update);
    layout->addLayout(buttons);
    // Must come last, as it touches controls from all the groups.
    showJob();
}

QPushButton* CTeikeiList::button(int number, const char* text, void (CTeikeiList::*press)()) {
    auto* made = Numbered(new QPushButton(text, this), number);
    connect(made, &QPushButton::clicked, this, press);
    return made;
}

QWidget* CTeikeiList::makeArchiveFields() {
    m_folder = Numbered(new QLineEdit, Folder);
    m_name = Numbered(new QLineEdit, Name);
    new CMyIncSerchListBox(m_folder);
    auto* fields = new QWidget;
    auto* grid = new QGridLayout(fields);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->addWidget(LabelFor("作成先フォルダ名(&K):", m_folder), 0, 0);
    grid->addWidget(m_folder, 0, 1);
    grid->addWidget(BrowseButton(BrowseFolder, "参照...", m_folder, Browse::Folder, Tr(Str::ChooseSaveFolderTitle)), 0,
                    2);
    grid->addWidget(LabelFor("書庫ファイル名(&F):", m_name), 1, 0);
    grid->addWidget(m_name, 1, 1);
    grid->addWidget(button(NameMenu, "日付名(&N)", &CTeikeiList::OnNameMenu), 1, 2);
    grid->addWidget(new QLabel("変数指定可  ※例: backup (%today% %nowtime%).lzh"), 2, 1, 1, 2);
    return fields;
}

QWidget* CTeikeiList::makeEntryList() {
    m_entries = Numbered(new QListWidget, Entries);
    m_entries->setSelectionMode(QAbstractItemView::ExtendedSelection);
    m_entries->setMinimumHeight(fontMetrics().height() * 6);
    m_count = Numbered(new QLabel, Count);
    connect(m_entries, &QListWidget::itemSelectionChanged, this, &CTeikeiList::enableEntryButtons);
    // The list has done with its click before another window opens.
    connect(m_entries, &QListWidget::itemDoubleClicked, this, &CTeikeiList::OnEditEntry, Qt::QueuedConnection);
    new QShortcut(QKeySequence::Delete, m_entries, this, &CTeikeiList::OnDeleteEntries, Qt::WidgetShortcut);
    auto* list = new QWidget;
    auto* grid = new QGridLayout(list);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->addWidget(Row({LabelFor("圧縮ファイルリスト(&I):   ", m_entries), m_count, new QLabel("file(dir)s.")}), 0, 0);
    grid->addWidget(m_entries, 1, 0, 4, 1);
    grid->addWidget(button(Add, "追加(&A)...", &CTeikeiList::OnAdd), 1, 1);
    grid->addWidget(m_edit = button(Edit, "編集(&E)...", &CTeikeiList::OnEditEntry), 2, 1);
    grid->addWidget(m_delete = button(Delete, "削除(&D)", &CTeikeiList::OnDeleteEntries), 3, 1);
    // The list spans rows 1 to 4 and the buttons take 1 to 3. The empty fourth row gets the spare
    // height, so the buttons stay together at the top.
    grid->setRowStretch(4, 1);
    return list;
}

QWidget* CTeikeiList::makeStorageGroup() {
    m_relative = Numbered(new QRadioButton("相対パス"), Relative);
    m_absolute = Numbered(new QRadioButton("絶対パス"), Absolute);
    m_storesFolders = Numbered(new QCheckBox("フォルダ有効(&B)"), StoreFolders);
    m_recurses = Numbered(new QCheckBox("再帰圧縮(&R)"), Recurse);
    m_base = new StatusLine(Base);
    // `clicked` comes only from the user, so `showJob` can set these buttons without starting
    // either method. The `toggled` below also follows changes made by code.
    connect(m_relative, &QRadioButton::clicked, this, &CTeikeiList::OnRelative);
    connect(m_absolute, &QRadioButton::clicked, this, &CTeikeiList::useAbsolutePaths);
    connect(m_absolute, &QRadioButton::toggled, m_storesFolders, &QWidget::setDisabled);  // whole paths have folders
    auto* group = new QGroupBox("格納ファイルのパス構成(&P)");
    auto* inside = new QVBoxLayout(group);
    // These two are in no button group. Qt lets only one of them be checked because they have the
    // same parent, so they must stay in one row.
    inside->addWidget(Row({m_relative, m_absolute}));
    inside->addWidget(Row({m_storesFolders, m_recurses}));
    inside->addWidget(m_base);
    inside->addWidget(Row({button(OpenBase, "基準フォルダを開く(&O)...", &CTeikeiList::OnOpenBaseFolder)}));
    inside->addStretch();
    return group;
}

QWidget* CTeikeiList::makeFormatGroup() {
    m_formats = new QButtonGroup(this);
    m_encrypt = Numbered(new QCheckBox("暗号化書庫を作成(&Y)"), Encrypt);
    m_cryptMethod = Numbered(new QComboBox, CryptMethod);
    m_cryptMethod->addItems(Tr(Str::ZipEncryptionList).split(';', Qt::SkipEmptyParts));
    // `UpdateFormatControls` also uses the method pages, which are made after this group. Nothing
    // may toggle the box until the constructor has built both.
    connect(m_encrypt, &QCheckBox::toggled, this, &CTeikeiList::UpdateFormatControls);
    connect(m_formats, &QButtonGroup::idClicked, this, [this](int format) {
        // A click on the format already chosen arrives here, too. It must not look for a free name
        // again, which could give the archive another one for no reason.
        if (format == m_job.format) return;
        // Set before the name, because `SetArchiveName` takes the extension from `m_job`.
        m_job.format = static_cast<PresetJobOptions::Format>(format);
        SetArchiveName(FromQString(m_name->text()));
        UpdateFormatControls();
    });
    auto* group = new QGroupBox("書庫形式");
    auto* inside = new QVBoxLayout(group);
    inside->addWidget(Row({radio(m_formats, PresetJobOptions::Lzh, Lzh, "&lzh形式"),
                           radio(m_formats, PresetJobOptions::Zip, Zip, "&zip形式")}));
    inside->addWidget(Row({m_encrypt, m_cryptMethod}));
    return group;
}

QWidget* CTeikeiList::makeMethodGroup() {
    m_methods = new QButtonGroup(this);
    m_level = Numbered(new QSlider(Qt::Horizontal), Level);
    m_level->setRange(0, 9);
    m_level->setPageStep(1);
    m_level->setTickPosition(QSlider::TicksBelow);
    m_methodPages = new QStackedWidget;
    // The LZH page has index 0 and the ZIP page index 1. `UpdateFormatControls` relies on this
    // order.
    m_methodPages->addWidget(Row({radio(m_methods, 0, Lh0, "lh&0 (非圧縮)"), radio(m_methods, 5, Lh5, "lh&5"),
                                  radio(m_methods, 6, Lh6, "lh&6"), radio(m_methods, 7, Lh7, "lh&7")}));
    m_methodPages->addWidget(Row({new QLabel("非圧縮 0"), m_level, new QLabel("9 最高")}, false));
    m_methodGroup = Numbered(new QGroupBox, MethodGroup);
    (new QVBoxLayout(m_methodGroup))->addWidget(m_methodPages);
    return m_methodGroup;
}

void CTeikeiList::showJob() {
    const fs::path archive = m_job.arcName;
    m_folder->setText(ToQString(archive.parent_path() / ""));
    m_name->setText(ToQString(archive.filename()));
    m_storesFolders->setChecked(m_job.storesFolders);
    m_recurses->setChecked(m_job.recurses);
    m_formats->button(m_job.format)->setChecked(true);
    // The file may name a method without a button, such as 3. `button` then returns null, and the
    // default method is checked instead.
    m_methods->button(m_methods->button(m_job.method) ? m_job.method : PresetJobOptions().method)->setChecked(true);
    m_level->setValue(m_job.level);
    m_encrypt->setChecked(m_job.crypt != PresetJobOptions::NoCrypt);
    // The entries of the box follow the enum from `AsSettings` on, so the difference is the index.
    // `max` keeps a job without encryption from giving a negative one; the first entry is shown
    // then.
    m_cryptMethod->setCurrentIndex(std::max(0, m_job.crypt - PresetJobOptions::AsSettings));
    m_relative->setChecked(true);
    // Whole paths have no mark of their own in a job: it has them when it names files but no base
    // folder. A new job has no files yet and so stays relative.
    if (!m_job.files.empty() && m_job.baseFolder.empty()) useAbsolutePaths();
    // Called directly, since checking a format button by code sends no `idClicked`, and the
    // encryption box sends `toggled` only when its state changes.
    UpdateFormatControls();
    showEntries(0);
}

void CTeikeiList::UpdateFormatControls() {
    const bool isZip = m_job.format == PresetJobOptions::Zip;
    m_methodPages->setCurrentIndex(isZip);
    // `isZip` serves as 0 or 1 here: it picks the first or second caption of the text, as it picks
    // the page above.
    m_methodGroup->setTitle(Tr(Str::LzhMethodZipLevelCaptions).section(';', isZip, isZip));
    m_encrypt->setEnabled(isZip);
    // With LZH the box is greyed but keeps its tick, so a change back to ZIP brings the choice
    // back. `SavePresetJob` therefore has to look at the format as well as at the tick.
    m_cryptMethod->setEnabled(isZip && m_encrypt->isChecked());
}

std::string CTeikeiList::typedFolder() const {
    const std::string typed = FromQString(m_folder->text().trimmed());
    // An empty field stays empty, so that `SavePresetJob` can refuse it and `OnOpenBaseFolder` can
    // turn to the desktop.
    return typed.empty() ? typed : TypedFolder(typed, UserFolder(UserPlace::Home));
}

void CTeikeiList::SetArchiveName(const std::string& name) {
    if (name.empty()) return;
    const std::string own = m_stored ? m_stored->arcName : std::string();
    // The extension is put on first, so that the search for a free name is made with the name that
    // the file will have.
    m_name->setText(ToQString(freeArchiveName(typedFolder(), m_job.withExtension(name), own)));
}

void CTeikeiList::OnNameMenu() {
    QString date = Tr(Str::DateNameMenu);
    // In a menu a single "&" would mark a shortcut letter and vanish from the text.
    const QString pattern = ToQString(GetDateFormatSetting(true)).replace('&', "&&");
    // Whatever stands from the first "(" on gives way to the user's own pattern. Without a "(" the
    // index is -1, for which `left` returns the whole text, and the pattern is added behind it.
    if (!pattern.isEmpty()) date = date.left(date.indexOf('(')) + "(" + pattern + ")";
    QMenu menu(this);
    // The macro itself goes into the name, not today's date, so each run can fill in its own.
    menu.addAction(date, this, [this] { SetArchiveName("%today%"); });
    menu.addAction(Tr(Str::DateTimeNameMenu), this, [this] { SetArchiveName("%today%-%nowtime%"); });
    const auto* below = findChild<QWidget*>(QString::number(NameMenu));
    menu.exec(below->mapToGlobal(below->rect().bottomLeft()));
}

void CTeikeiList::OnOpenBaseFolder() {
    const std::string folder = m_job.baseFolder.empty() ? typedFolder() : m_job.baseFolder;
    OpenFolderWindow(folder.empty() ? UserFolder(UserPlace::Desktop).string() : folder);
}

void CTeikeiList::OnOpenIniFile() {
    OpenPresetIniInEditor(this);
}

void CTeikeiList::OnUpdate() {
    SavePresetJob();
}

void CTeikeiList::accept() {
    if (SavePresetJob()) QDialog::accept();
}

// Stops at the first problem and leaves the editor open. What was already put into `m_job` stays
// there, but the file is not touched before `storeJob`.
bool CTeikeiList::SavePresetJob() {
    const auto refuse = [this](Str why, QWidget* place) {
        AppMessageBox(why, Box::Warning, this);
        place->setFocus();
        return false;
    };
    if (m_job.files.empty()) return refuse(Str::JobListEmpty, m_entries);
    if (m_relative->isChecked() && m_job.baseFolder.empty()) findBaseFolder();
    if (!std::ranges::all_of(m_job.files, [this](const std::string& entry) { return ValidateJobEntry(entry); }))
        return false;
    const std::string folder = typedFolder(), name = FromQString(m_name->text().trimmed());
    if (folder.empty()) return refuse(Str::EnterTargetFolder, m_folder);
    if (name.empty()) return refuse(Str::EnterArchiveName, m_name);
    // The slash needs a check of its own: "a/b.lzh" is a proper relative path and might come
    // through the cleaning unchanged. Any other name must come out just as it was typed.
    if (name.find('/') != name.npos || SanitizeExtractPath(name, fs::path(folder)) != name)
        return refuse(Str::NameForbiddenCharacters, m_name);
    m_job.arcName = fs::path(folder) / m_job.withExtension(name);
    const fs::path fixedFolder = FixedFolderOf(m_job.arcName);
    if (!OfferToMakeFolder(this, fixedFolder)) return false;
    // An empty folder still waits for its disk. One with files in it may be what the user has in place of the disk.
    std::error_code ignored;
    const std::string disk = diskThatMayBeMissing(fixedFolder);
    // Say the job has /mnt/backup as its disk, which is not mounted now, and the folder is empty
    // on the home disk: `disk` is empty and the old value stays. With a file in the folder the
    // value is cleared. It is also cleared when the folder can't be read, as `is_empty` then
    // returns false.
    if (!disk.empty() || !fs::is_empty(fixedFolder, ignored)) m_job.disk = disk;

    // Method and level are both stored whatever the format, so the one not in use is kept for a
    // later change of format.
    m_job.method = m_methods->checkedId();
    m_job.level = m_level->value();
    m_job.storesFolders = m_storesFolders->isChecked();
    m_job.recurses = m_recurses->isChecked();
    const bool encrypts = m_job.format == PresetJobOptions::Zip && m_encrypt->isChecked();
    // The reverse of the index in `showJob`: the first entry of the box is `AsSettings`.
    m_job.crypt =
        encrypts ? static_cast<PresetJobOptions::Crypt>(PresetJobOptions::AsSettings + m_cryptMethod->currentIndex())
                 : PresetJobOptions::NoCrypt;
    // A job that no longer encrypts must not keep its password in the file.
    if (!encrypts) m_job.pass.clear();
    return storeJob();
}

// A job that was changed or deleted meanwhile is not there to be replaced: this one is stored beside the others.
bool CTeikeiList::storeJob() {
    std::optional<PresetJobOptions> stored;
    int number = 0;
    bool isNew = true;
    // Search, numbering and writing happen in one change of the file, so the number fits the
    // contents that are written.
    const bool isStored = ChangePresetIni(this, [&](IniFile& file) {
        const std::vector<int> numbers = m_stored ? FindPresetJobs(file, {*m_stored}) : std::vector<int>();
        isNew = numbers.empty();
        // A new job goes behind the last: with four jobs it gets number 5.
        number = isNew ? static_cast<int>(ListPresetJobs(file).size()) + 1 : numbers.front();
        // A run may have stored its password since.
        if (!isNew && m_job.pass.empty()) m_job.pass = ReadPresetJob(file, number).pass;
        WritePresetJob(file, number, m_job);
        // Read back, so that `m_stored` is just what the file yields. The next search compares
        // with that, and would miss the job if writing had altered any detail.
        stored = ReadPresetJob(file, number);
        return true;
    });
    if (!isStored) return false;
    m_savedNumber = number;
    // The exchange comes first, so it happens for a replaced job, too. After it a second update
    // finds the job and replaces it, where it would otherwise add another. The old value tells the
    // cases apart: there was a stored job, but the file no longer had it. A job that was new from
    // the start gets no message.
    if (std::exchange(m_stored, stored) && isNew) {
        AppMessageBox("このジョブは、編集中にほかで変更または削除されました。新しいジョブとして追加しました。",
                      Box::Information, this);
    }
    return true;
}
