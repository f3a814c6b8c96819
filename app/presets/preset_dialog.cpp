/*
 * Shows the stored preset jobs as numbered rows and lets the user run, edit, delete or open them.
 * `showJobs` reads the settings file into `m_jobs` and makes one row for each job in the same
 * order, so a row's index is its only link to its job. The file may change while the dialog is
 * open: a run or an edit therefore looks the selected jobs up again through `presentJobs`, and a
 * deletion does so within the change itself. During a run `m_contents` is disabled, and that state
 * also keeps the dialog from being closed or a second run from starting.
 */
#include "app/presets/preset_dialog.h"

#include <QCheckBox>
#include <QHeaderView>
#include <QShortcut>
#include <QTimer>
#include <QTreeWidget>
#include <algorithm>

#include "app/core/file_dialogs.h"
#include "app/presets/preset_editor.h"
#include "app/presets/run_preset.h"
#include "common/archives/command.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/files/ini_file.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/process/process.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

CTeikei::CTeikei(QWidget* owner)
    : QDialog(owner),
      m_contents(new QWidget(this)),
      m_list(Numbered(new QTreeWidget, List)),
      m_closeAfter(
          Numbered(new QCheckBox("圧縮後、ダイアログを閉じる(&A)  ※チェックした場合、結果ログは非表示"), CloseAfter)) {
    setWindowTitle("定型圧縮  [ LZH / ZIP ]");
    m_list->setHeaderLabels({QString(), Tr(Str::ArchiveFileNameColumn)});
    m_list->setRootIsDecorated(false);
    m_list->setAllColumnsShowFocus(true);
    m_list->setTextElideMode(Qt::ElideMiddle);
    m_list->setSelectionMode(QAbstractItemView::ExtendedSelection);
    m_list->header()->setSectionResizeMode(0, QHeaderView::ResizeToContents);
    m_list->setMinimumWidth(LetterWidth(fontMetrics()) * 64);
    m_closeAfter->setChecked(GetProfileInt({"Option", "tei_exit"}) != 0);
    // `enableButtons` uses `m_run`, `m_edit`, `m_delete` and `m_open`, which have no value until
    // the buttons are made below. So no row may be selected before then, and the list is filled
    // last.
    connect(m_list, &QTreeWidget::itemSelectionChanged, this, &CTeikei::enableButtons);
    // The list has done with its click before another window opens.
    connect(m_list, &QTreeWidget::itemDoubleClicked, this, &CTeikei::OnRun, Qt::QueuedConnection);
    // The key counts only while the list itself has the focus.
    new QShortcut(QKeySequence::Delete, m_list, this, &CTeikei::OnDeleteJobs, Qt::WidgetShortcut);

    auto* buttons = new QVBoxLayout;
    buttons->addWidget(m_run = button(Run, "圧縮実行(&P)", &CTeikei::OnRun));
    buttons->addSpacing(12);
    buttons->addWidget(button(New, "新規リスト(&M)...", &CTeikei::OnNewJob));
    buttons->addWidget(m_edit = button(Edit, "リスト編集(&E)...", &CTeikei::OnEditJob));
    buttons->addWidget(m_delete = button(Delete, "削除(&D)", &CTeikei::OnDeleteJobs));
    buttons->addSpacing(12);
    buttons->addWidget(m_open = button(OpenArchive, "書庫を開く(&O)", &CTeikei::OnOpenArchive));
    buttons->addWidget(button(OpenIni, "設定ファイルを参照(&B)...", &CTeikei::OnOpenIniFile));
    buttons->addStretch();
    buttons->addSpacing(12);
    buttons->addWidget(button(Help, "ヘルプ(&H)", &CTeikei::OnHelp));
    auto* grid = new QGridLayout(m_contents);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->addWidget(m_list, 0, 0);
    grid->addLayout(buttons, 0, 1);
    grid->addWidget(m_closeAfter, 1, 0);
    grid->addWidget(button(Button::Cancel, "閉じる(&X)", &CTeikei::reject), 1, 1);
    (new QVBoxLayout(this))->addWidget(m_contents);
    m_run->setDefault(true);

    EnsurePresetIniUtf16(this);
    showJobs(1);
}

// The button is a child of `m_contents`, so it goes grey with the rest during a run.
QPushButton* CTeikei::button(int number, const char* text, void (CTeikei::*press)()) {
    auto* made = Numbered(new QPushButton(text, m_contents), number);
    connect(made, &QPushButton::clicked, this, press);
    return made;
}

// `selected` counts from 1, as the job numbers do. A file that can't be loaded gives an empty
// list.
void CTeikei::showJobs(int selected) {
    m_jobs = ListPresetJobs(LoadPresetIni(this).value_or(IniFile()));
    m_list->clear();
    for (const PresetJobOptions& job : m_jobs) {
        auto* item = new QTreeWidgetItem({QString::number(m_list->topLevelItemCount() + 1), ToQString(job.arcName)});
        item->setTextAlignment(0, Qt::AlignRight | Qt::AlignVCenter);
        // A tooltip takes text with tags for rich text, so a name with "<" in it must be escaped
        // to appear as it is.
        item->setToolTip(1, item->text(1).toHtmlEscaped());
        m_list->addTopLevelItem(item);
    }
    // Too large a number selects the last row: 5 with three jobs gives index 2. With 0, or with no
    // jobs, the index is -1, for which there is no item, and nothing becomes current.
    m_list->setCurrentItem(m_list->topLevelItem(std::min(selected, m_list->topLevelItemCount()) - 1));
    m_list->setFocus();
    enableButtons();
}

// The jobs come in the order of the rows, not of the clicks. Sorting the list widget would break
// the match with `m_jobs`.
std::vector<PresetJobOptions> CTeikei::selectedJobs() const {
    std::vector<PresetJobOptions> jobs;
    for (int row = 0; row < m_list->topLevelItemCount(); ++row) {
        if (m_list->topLevelItem(row)->isSelected()) jobs.push_back(m_jobs[static_cast<size_t>(row)]);
    }
    return jobs;
}

// Callers stop at an empty result without a word of their own. When the file can't be loaded, the
// list stays as it was and nothing is said of a change.
std::map<int, PresetJobOptions> CTeikei::presentJobs(const std::vector<PresetJobOptions>& jobs) {
    std::map<int, PresetJobOptions> present;
    const std::optional<IniFile> file = LoadPresetIni(this);
    if (!file) return present;
    for (const int number : FindPresetJobs(*file, jobs)) present[number] = ReadPresetJob(*file, number);
    if (present.empty()) tellOfChange();
    return present;
}

// Replaces `m_jobs` and all rows, so callers must return afterwards and not go on with an earlier
// selection.
void CTeikei::tellOfChange() {
    AppMessageBox("設定ファイルが変更されています。一覧を更新しますので、もう一度選択してください。", Box::Warning,
                  this);
    showJobs(1);
}

void CTeikei::enableButtons() {
    const size_t count = selectedJobs().size();
    m_run->setEnabled(count > 0);
    m_delete->setEnabled(count > 0);
    m_edit->setEnabled(count == 1);
    m_open->setEnabled(count == 1);
}

// Qt calls this for Escape and the window's close button, too. The delayed `accept` after a run
// does not pass through here, so it still closes the dialog while the contents are disabled.
void CTeikei::reject() {
    if (m_contents->isEnabled()) QDialog::reject();
}

void CTeikei::OnRun() {
    constexpr int closingDelay = 1000;  // milliseconds in which the user sees that it is over
    const std::vector<PresetJobOptions> selected = selectedJobs();
    // A double click gets here through the event queue and not through the button, so the button's
    // state is no protection.
    if (selected.empty() || !m_contents->isEnabled()) return;
    if (AppMessageBox(Str::RunSelectedJobs, Box::OkCancel | Box::Question, this) != Button::Ok) return;
    // Looked up only after the question, as the file may have changed while that was open.
    const std::map<int, PresetJobOptions> jobs = presentJobs(selected);
    if (jobs.empty()) return;
    const bool closes = m_closeAfter->isChecked();
    m_contents->setEnabled(false);
    m_failed = false;
    // The map is sorted, so jobs run by ascending number. `|=` evaluates its right side even when
    // `m_failed` is already true: one failure does not keep the later jobs from running.
    for (const auto& [number, job] : jobs)
        m_failed |= RunPresetJob(this, number, job, {.showsLog = !closes}) != ArcDone;
    WriteProfileInt({"Option", "tei_exit"}, closes);
    // `m_contents` stays disabled here, so nothing new can start in the second before the dialog
    // closes.
    if (closes) return QTimer::singleShot(closingDelay, this, &QDialog::accept);
    m_contents->setEnabled(true);
    m_list->setFocus();
}

void CTeikei::OnNewJob() {
    // Without a current row the index is -1 and this becomes 0, which selects nothing in
    // `showJobs`.
    const int selected = m_list->indexOfTopLevelItem(m_list->currentItem()) + 1;
    const Shown<CTeikeiList> editor(this, std::nullopt);
    editor.ask(0);
    showJobs(editor->savedNumber() ? editor->savedNumber() : selected);
}

void CTeikei::OnEditJob() {
    const std::map<int, PresetJobOptions> jobs = presentJobs(selectedJobs());
    if (jobs.empty()) return;
    // The editor gets the job as the file has it now, not the copy in `m_jobs`, since it later
    // searches the file for just that job.
    const auto& [number, job] = *jobs.begin();
    const Shown<CTeikeiList> editor(this, job);
    editor.ask(0);
    showJobs(editor->savedNumber() ? editor->savedNumber() : number);
}

void CTeikei::OnDeleteJobs() {
    const std::vector<PresetJobOptions> jobs = selectedJobs();
    if (jobs.empty()) return;
    QString question = Tr(Str::DeleteSelectedQuestion);
    // The loop ends because at least one row is selected. Of five rows, the third and fifth give 2
    // + 2 < 5: the fourth job moves up, and the user is warned. The fourth and fifth give 3 + 2 =
    // 5: no job comes after them, so no number changes.
    int first = 0;
    while (!m_list->topLevelItem(first)->isSelected()) ++first;
    // Timers and scripts name a job by its number, and would go on with another one.
    if (first + static_cast<int>(jobs.size()) < m_list->topLevelItemCount()) {
        question +=
            "\n\n※ 後ろのリストの番号が変わります。タイマーやスクリプトで「kavoro -r:番号」を使っている場合は、"
            "番号を直してください。";
    }
    if (AppMessageBox(question, Box::YesNo | Box::Question, this, {.isSeenFirst = true}) != Button::Yes) return;
    bool areThere = false;
    // The numbers are found in the same file contents from which the jobs are deleted, so they
    // can't be out of date. `areThere` tells jobs that are gone from a file that could not be
    // changed.
    const bool isStored = ChangePresetIni(this, [&](IniFile& file) {
        const std::vector<int> numbers = FindPresetJobs(file, jobs);
        areThere = !numbers.empty();
        DeletePresetJobs(file, numbers);
        return areThere;
    });
    if (isStored && !areThere) return tellOfChange();
    showJobs(1);
}

void CTeikei::OnOpenArchive() {
    const std::vector<PresetJobOptions> jobs = selectedJobs();
    if (jobs.empty()) return;
    // The name may hold macros such as %today%, so usually no file is called just that. Then the
    // user picks one of the archives; a missing name without macros is reported instead.
    fs::path archive = jobs.front().arcName;
    if (!IsThere(archive) && !HasNameMacros(archive)) {
        AppMessageBox(Tr(Str::NamedItemNotFound, archive.string()), Box::Warning, this);
        return;
    }
    if (!IsThere(archive)) {  // its name differs from day to day
        const std::vector<std::string> chosen =
            ShowFileDialog({.owner = this,
                            .title = "書庫を開く",
                            .start = FixedFolderOf(archive),
                            .types = {{"ZIP or LZH", "*.zip *.lzh"}, {"All files", "*"}}});
        if (chosen.empty()) return;
        archive = chosen.front();
    }
    std::error_code reason;
    if (!StartProgram({GetProgramFolder() / "kavoro", "--own", "--", archive}, {}, reason))
        ShowSystemErrorBox(reason, ToQString(archive), this);
}

void CTeikei::OnOpenIniFile() {
    OpenPresetIniInEditor(this);
}

void CTeikei::OnHelp() {
    ShowOnlineHelp("TEIKEI_COMP.htm");
}

bool ShowPresetJobs(QWidget* owner) {
    const Shown<CTeikei> dialog(owner);
    dialog.ask(0);
    // The pointer may be null once `ask` has returned, and that counts as a failure. A dialog
    // closed without a run gives true.
    return dialog.operator->() && !dialog->hasFailed();
}
