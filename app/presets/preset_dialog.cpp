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
    connect(m_list, &QTreeWidget::itemSelectionChanged, this, &CTeikei::enableButtons);
    connect(m_list, &QTreeWidget::itemDoubleClicked, this, &CTeikei::OnRun, Qt::QueuedConnection);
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

    EnsurePresetIniUtf16();
    showJobs(1);
}

QPushButton* CTeikei::button(int number, const char* text, void (CTeikei::*press)()) {
    auto* made = Numbered(new QPushButton(text, m_contents), number);
    connect(made, &QPushButton::clicked, this, press);
    return made;
}

void CTeikei::showJobs(int selected) {
    m_names = ListPresetJobs(LoadPresetIni(this).value_or(IniFile()));
    m_list->clear();
    for (const std::string& name : m_names) {
        auto* item = new QTreeWidgetItem({QString::number(m_list->topLevelItemCount() + 1), ToQString(name)});
        item->setTextAlignment(0, Qt::AlignRight | Qt::AlignVCenter);
        item->setToolTip(1, item->text(1).toHtmlEscaped());
        m_list->addTopLevelItem(item);
    }
    m_list->setCurrentItem(m_list->topLevelItem(std::min(selected, m_list->topLevelItemCount()) - 1));
    m_list->setFocus();
    enableButtons();
}

std::vector<int> CTeikei::selectedJobs() const {
    std::vector<int> numbers;
    for (int row = 0; row < m_list->topLevelItemCount(); ++row) {
        if (m_list->topLevelItem(row)->isSelected()) numbers.push_back(row + 1);
    }
    return numbers;
}

void CTeikei::enableButtons() {
    const size_t count = selectedJobs().size();
    m_run->setEnabled(count > 0);
    m_delete->setEnabled(count > 0);
    m_edit->setEnabled(count == 1);
    m_open->setEnabled(count == 1);
}

void CTeikei::reject() {
    if (m_contents->isEnabled()) QDialog::reject();
}

void CTeikei::OnRun() {
    constexpr int closingDelay = 1000;  // milliseconds in which the user sees that it is over
    const std::vector<int> numbers = selectedJobs();
    if (numbers.empty() || !m_contents->isEnabled()) return;
    if (AppMessageBox(Str::RunSelectedJobs, Box::OkCancel | Box::Question, this) != Button::Ok) return;
    const bool closes = m_closeAfter->isChecked();
    m_contents->setEnabled(false);
    m_failed = false;
    for (const int number : numbers) m_failed |= RunPresetJob(this, number, {.showsLog = !closes}) != ArcDone;
    WriteProfileInt({"Option", "tei_exit"}, closes);
    if (closes) return QTimer::singleShot(closingDelay, this, &QDialog::accept);
    m_contents->setEnabled(true);
    m_list->setFocus();
}

void CTeikei::OnNewJob() {
    const std::optional<IniFile> file = LoadPresetIni(this);
    if (!file) return;
    const int number = static_cast<int>(ListPresetJobs(*file).size()) + 1;
    const int selected = m_list->indexOfTopLevelItem(m_list->currentItem()) + 1;
    Shown<CTeikeiList>(this, number, std::nullopt).ask(0);
    showJobs(number);
    if (m_list->topLevelItemCount() < number) m_list->setCurrentItem(m_list->topLevelItem(selected - 1));  // not saved
}

void CTeikei::OnEditJob() {
    const std::vector<int> numbers = selectedJobs();
    const std::optional<IniFile> file = LoadPresetIni(this);
    if (numbers.empty() || !file) return;
    Shown<CTeikeiList>(this, numbers.front(), ReadPresetJob(*file, numbers.front())).ask(0);
    showJobs(numbers.front());
}

void CTeikei::OnDeleteJobs() {
    const std::vector<int> numbers = selectedJobs();
    if (numbers.empty() || AppMessageBox(Str::DeleteSelectedQuestion, Box::YesNo | Box::Question, this) != Button::Yes)
        return;
    std::optional<IniFile> file = LoadPresetIni(this);
    if (!file) return;
    // In a text editor the jobs may have got other numbers meanwhile.
    if (ListPresetJobs(*file) == m_names) {
        DeletePresetJobs(*file, numbers);
        SavePresetIni(this, *file);
    } else {
        AppMessageBox("設定ファイルが変更されています。一覧を更新しますので、もう一度選択してください。", Box::Warning,
                      this);
    }
    showJobs(1);
}

void CTeikei::OnOpenArchive() {
    const std::vector<int> numbers = selectedJobs();
    if (numbers.empty()) return;
    fs::path archive = m_names[static_cast<size_t>(numbers.front() - 1)];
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
    return dialog.operator->() && !dialog->hasFailed();
}
