/*
 * Gathers a file, a folder, a piece size and a way of joining from the user and hands them to
 * RunSplit as one SplitPlan. The widgets hold the choices themselves; only the source path and its
 * size are kept beside them, and plan() puts it all together afresh for the piece count, the
 * checks and the split. OK goes through checkSource, checkFolder and RunSplit in that order, and a
 * step that fails leaves the dialog open for another try. The folder history and the way of
 * joining are saved only after a split that succeeded. ShowSplitDialog reads the joiner program
 * before the dialog is built, because the choices on offer depend on it.
 */
#include "app/tools/split/split_dialog.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDropEvent>
#include <QGridLayout>
#include <QGroupBox>
#include <QLineEdit>
#include <QMimeData>
#include <QRadioButton>
#include <QScopedValueRollback>

#include "app/core/desktop.h"
#include "app/core/file_dialogs.h"
#include "app/core/file_urls.h"
#include "app/core/volumes.h"
#include "app/tools/split/control_numbers.h"
#include "app/tools/split/joiners.h"
#include "app/tools/split/piece_size_box.h"
#include "app/tools/split/run_split.h"
#include "app/widgets/fitting_area.h"
#include "app/widgets/incremental_list.h"
#include "app/widgets/parts.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/text/sizes.h"

namespace fs = std::filesystem;

namespace {

constexpr Setting history("SplitDirHistory", "File%d");
constexpr size_t longestHistory = 20;
constexpr int spacing = 12;

// The tests build on each other: a missing source comes first, then a file too small for any
// split, then a piece size that is too small, and only then is the number of pieces looked at.
QString describe(const SplitPlan& plan) {
    if (plan.source.empty()) return Tr(Str::NoFileToSplit);
    if (plan.total() < SplitPlan::LeastPiece) return Tr(Str::SplitNotNeeded);
    if (plan.pieceSize < SplitPlan::LeastPiece) return Tr(Str::SplitSizeTooSmall);
    if (plan.count() < 2) return Tr(Str::SplitNotNeeded);
    if (plan.count() > SplitPlan::MostPieces) return Tr(Str::TooManyPieces);
    const uint64_t last = plan.sizeOf(plan.count());
    // A last piece under 1 KB would show as 0 in whole kilobytes, so it gets decimals: 512 bytes
    // give 0.50KB. Larger ones are rounded down, so 220.5 KB shows as 220KB.
    const std::string kilobytes =
        last < 1024 ? FormatTextValues("%0.2f", {last / 1024.0}) : FormatThousands(last / 1024);
    return Tr(Str::SplitPieceCount, plan.count(), kilobytes + "KB");
}

// Empty unless exactly one thing is dropped; with several it would be unclear which is meant.
std::string droppedItem(const QDropEvent* event) {
    const QList<QUrl> urls = event->mimeData()->urls();
    return urls.size() == 1 ? LocalPath(urls.front()) : std::string();
}

class CArcFileCut : public QDialog {
public:
    // The widgets must be made before anything fills them. showPieces runs once by itself because
    // chooseFile gives up without a word when it gets no file, and the label would stay blank.
    CArcFileCut(QWidget* owner, const SplitRequest& request, std::string joiner)
        : QDialog(owner), m_joiner(std::move(joiner)), m_closeAfterSplit(request.closeAfterSplit) {
        setWindowTitle("ファイルを分割");
        setAcceptDrops(true);
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(16, 14, 16, 14);
        layout->setSpacing(spacing);
        layout->addWidget(new FittingArea(makeChoices()));
        layout->addLayout(makeButtons());

        LoadHistoryCombo(m_folder, history, true);
        // Set after the history is loaded, so that the proposed folder is what stands in the
        // field.
        chooseFolder(request.folder.empty() ? UserFolder(UserPlace::Desktop) : fs::path(request.folder));
        connect(m_size, &PieceSizeBox::changed, this, &CArcFileCut::showPieces);
        connect(m_selfJoining, &QRadioButton::toggled, this, &CArcFileCut::showPieces);
        showPieces();
        chooseFile(request.file);
        ResizeWithinScreen(this, sizeHint());
        if (!m_source.empty()) m_size->setFocus();
    }

protected:
    // Does not close the dialog by itself: OnSplit does that once a split has succeeded and the
    // request asked for it.
    void accept() override {
        if (!m_running) OnSplit();
    }
    // Escape and the window's close button end up here too. Closing after an earlier successful
    // split still counts as Accepted, which is how ShowSplitDialog comes to return true.
    void reject() override {
        if (!m_running) QDialog::done(m_hasSplit ? Accepted : Rejected);
    }
    void dragEnterEvent(QDragEnterEvent* event) override {
        if (m_running || droppedItem(event).empty()) return;
        event->setDropAction(Qt::CopyAction);  // after a move the file manager would take the file away
        event->accept();
    }
    // dragEnterEvent has already turned away everything but one local item. What is not a folder
    // goes to chooseFile, which keeps the former file if it cannot get a size.
    void dropEvent(QDropEvent* event) override {
        const std::string item = droppedItem(event);
        event->setDropAction(Qt::CopyAction);
        event->accept();
        activateWindow();
        std::error_code ignored;
        if (!fs::is_directory(item, ignored)) return chooseFile(item);
        chooseFolder(item);
        m_folder->setFocus();
    }

private:
    // Buttons in a QDialog are auto-default unless told otherwise, and Enter would press the one
    // with the focus. That is turned off here and turned on again only for m_close.
    QPushButton* button(int number, const char* text, void (CArcFileCut::*press)()) {
        auto* made = Numbered(new QPushButton(text, this), number);
        made->setAutoDefault(false);
        connect(made, &QPushButton::clicked, this, press);
        return made;
    }

    QWidget* makeChoices() {
        auto* choices = new QWidget(this);
        auto* parts = new QVBoxLayout(choices);
        parts->setContentsMargins(0, 0, 0, 0);
        parts->setSpacing(spacing);
        parts->addLayout(makeFields());
        parts->addWidget(makeJoining());
        m_openFolder = Numbered(new QCheckBox("分割後、分割先フォルダを開く(&E)"), SplitControl::OpenAfter);
        parts->addWidget(m_openFolder);
        parts->addStretch();
        return choices;
    }

    QLayout* makeFields() {
        m_file = Numbered(new QLineEdit(this), SplitControl::File);
        // Read-only, so that the text can change only together with m_source in chooseFile. The
        // path is never read back from this field.
        m_file->setReadOnly(true);
        m_file->setFocusPolicy(Qt::ClickFocus);
        QPushButton* browseFile = button(SplitControl::BrowseFile, "参照...", &CArcFileCut::OnBrowseFile);
        m_folder = Numbered(new QComboBox(this), SplitControl::Folder);
        m_folder->setEditable(true);
        // Enter would otherwise add the typed text to the list, which is meant to hold folders
        // from the history.
        m_folder->setInsertPolicy(QComboBox::NoInsert);
        m_folder->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
        m_folder->setCompleter(nullptr);
        // The field would take a dropped path as text. With drops off, here and in its line edit,
        // they reach dropEvent of the dialog.
        m_folder->setAcceptDrops(false);
        m_folder->lineEdit()->setAcceptDrops(false);
        new CMyIncSerchListBox(m_folder->lineEdit());
        QPushButton* browseFolder = button(SplitControl::BrowseFolder, "参照...", &CArcFileCut::OnBrowseFolder);
        // The box gets a function instead of a path, since the folder can change at any time after
        // this.
        m_size = new PieceSizeBox([this] { return typedFolder(); });
        m_size->setParent(this);
        m_pieces = Numbered(new QLabel, SplitControl::PieceCount);

        auto* grid = new QGridLayout;
        const auto label = [&](int row, const char* text, QWidget* buddy) {
            QLabel* made = LabelFor(text, buddy);
            // As high as a button and at the top of its cell, so that the label stays level with
            // the first line of a part that is taller.
            made->setMinimumHeight(browseFile->sizeHint().height());
            grid->addWidget(made, row, 0, Qt::AlignTop);
        };
        label(0, "分割するファイル(&F):", browseFile);
        grid->addWidget(m_file, 0, 1);
        grid->addWidget(browseFile, 0, 2);
        label(1, "分割先フォルダ(&D):", m_folder);
        grid->addWidget(m_folder, 1, 1);
        grid->addWidget(browseFolder, 1, 2);
        label(2, "分割サイズ(&S):", m_size);
        grid->addWidget(m_size, 2, 1, 1, 2);
        grid->addWidget(m_pieces, 3, 1, 1, 2);
        grid->setColumnStretch(1, 1);
        return grid;
    }

    QWidget* makeJoining() {
        auto* group = new QGroupBox("連結方法", this);
        auto* byScript =
            Numbered(new QRadioButton("分割後、連結用のバッチファイルを作成(&A)"), SplitControl::JoinByScript);
        m_selfJoining =
            Numbered(new QRadioButton(
                         "Win32用自己連結プログラムを作成(&T)    *分割サイズがギガバイト単位となる場合は指定推奨。"),
                     SplitControl::JoinByProgram);
        m_alone = Numbered(new QCheckBox("連結プログラムは別個に作成(&P)"), SplitControl::ProgramAlone);
        m_crc = Numbered(new QCheckBox("&CRC チェック機能を有効にする"), SplitControl::CheckCrc);
        auto* inside = new QVBoxLayout(group);
        inside->addWidget(byScript);
        inside->addWidget(m_selfJoining);
        inside->addWidget(Indented(Row({m_alone, m_crc})));

        // Without a joiner program the script is the only way: the other choices are hidden and
        // unchecked, and the script is chosen whatever MakeBat says. With one, MakeBat at 0
        // selects the program.
        const bool hasJoiner = !m_joiner.empty();
        for (QWidget* part : std::initializer_list<QWidget*>{m_selfJoining, m_alone->parentWidget()})
            part->setHidden(!hasJoiner);
        m_alone->setChecked(hasJoiner);
        m_crc->setChecked(hasJoiner);
        (hasJoiner && !GetProfileInt({"Option", "MakeBat"}) ? m_selfJoining : byScript)->setChecked(true);
        EnabledBy(m_selfJoining, {m_alone, m_crc});
        return group;
    }

    QLayout* makeButtons() {
        QPushButton* ok = button(SplitControl::Split, "&OK", &CArcFileCut::accept);
        m_close = button(Button::Cancel, "閉じる", &CArcFileCut::reject);
        // OnSplit moves the focus here after a split, so that Enter then closes the dialog.
        m_close->setAutoDefault(true);
        QHBoxLayout* buttons = ButtonRow({ok, m_close});
        buttons->insertWidget(0, button(SplitControl::Help, "ヘルプ(&H)", &CArcFileCut::showHelp));
        return buttons;
    }

    void showHelp() { ShowOnlineHelp("BUNKATU.htm"); }

    // Empty text stays empty, which tells checkFolder that nothing was typed.
    std::string typedFolder() const {
        const std::string typed = FromQString(m_folder->currentText().trimmed());
        return typed.empty() ? typed : TypedFolder(typed, m_source.parent_path());
    }

    // Appending an empty name adds a closing slash where there is none: /tmp/out becomes
    // /tmp/out/, and /tmp/out/ stays as it is.
    void chooseFolder(const fs::path& folder) { m_folder->setEditText(ToQString(folder / "")); }

    // A path without a readable size changes nothing. Path and size are set before proposeFor,
    // because the size box's changed signal leads to showPieces, which reads both.
    void chooseFile(const fs::path& file) {
        std::error_code trouble;
        const uint64_t size = fs::file_size(file, trouble);
        if (trouble) return;
        m_source = file;
        m_sourceSize = size;
        m_file->setText(WithoutTurns(ToQString(file)));
        m_size->proposeFor(size);
    }

    void OnBrowseFile() {
        const std::vector<std::string> chosen = ShowFileDialog({.owner = this,
                                                                .title = "分割するファイルの選択",
                                                                .start = m_source.parent_path(),
                                                                .types = {{"All files", "*.*"}},
                                                                .name = m_source.filename()});
        if (!chosen.empty()) chooseFile(chosen.front());
    }

    void OnBrowseFolder() {
        const std::string chosen = BrowseForFolder(this, "分割先フォルダの選択", typedFolder());
        if (!chosen.empty()) chooseFolder(chosen);
    }

    // For a script the early return leaves joining, program and checked at their defaults.
    // RunSplit gets a copy and may lower the piece size in it to what the disk takes, so a split
    // can have more pieces than this plan shows.
    SplitPlan plan() const {
        SplitPlan plan{m_source, typedFolder(), m_sourceSize, m_size->bytes()};
        if (!m_selfJoining->isChecked()) return plan;
        plan.joining = m_alone->isChecked() ? SplitPlan::ProgramAlone : SplitPlan::ProgramInFirstPiece;
        plan.program = m_joiner;
        plan.checked = m_crc->isChecked();
        return plan;
    }

    void showPieces() { m_pieces->setText(describe(plan())); }

    // Returns false so that a check can tell the user and fail in one statement.
    bool refuse(const QString& text, QWidget* field = nullptr) {
        AppMessageBox(text, Box::Information, this);
        if (field) field->setFocus();
        return false;
    }

    // Goes before checkFolder, so that no folder is made for a source that this check refuses.
    bool checkSource() {
        if (m_source.empty()) return refuse(Tr(Str::NoFileToSplit));
        if (m_size->bytes() < SplitPlan::LeastPiece) {
            m_size->setBytes(SplitPlan::LeastPiece);  // proposed: the user looks at it before anything is written
            return refuse(Tr(Str::SplitSizeTooSmall), m_size);
        }
        std::error_code trouble;
        // Tested before the size, since a folder that took the file's place would otherwise be
        // reported as not found.
        if (fs::is_directory(m_source, trouble)) return refuse(Tr(Str::FolderCannotBeSplit));
        const uint64_t size = fs::file_size(m_source, trouble);
        if (trouble) return refuse(Tr(Str::NamedItemNotFound, m_source.native()));
        // The file may have changed since it was chosen, and SplitFile fails when the size in the
        // plan is not the real one. It must be stored before plan() is called below.
        m_sourceSize = size;
        showPieces();
        return plan().count() > 1 || refuse(Tr(Str::SourceSmallerThanSplitSize), m_size);
    }

    bool checkFolder() {
        const std::string folder = typedFolder();
        if (folder.empty()) return refuse(Tr(Str::EnterCopyFolder), m_folder);
        return OfferToMakeFolder(this, folder);
    }

    void OnSplit() {
        if (!checkSource() || !checkFolder()) return;
        // Taken after the checks, which may renew the size, and only once, so that what is saved
        // below is what was split.
        const SplitPlan wanted = plan();
        {
            // Message boxes and the progress window let events in while RunSplit is at work. The
            // flag keeps accept, reject and new drags out until then and falls back on every way
            // out of this block.
            const QScopedValueRollback running(m_running, true);
            if (!RunSplit(this, wanted)) return;
        }
        m_hasSplit = true;
        SaveHistoryCombo(m_folder, wanted.folder, history, longestHistory, true);
        // Without a joiner program the script was no choice of the user's, so the setting stays as
        // it was.
        if (!m_joiner.empty()) WriteProfileInt({"Option", "MakeBat"}, wanted.joining == SplitPlan::ByScript);
        // RunSplit follows a change of disks only in its own copy of the plan, so for removable
        // disks this folder may not be where the last pieces went.
        if (m_openFolder->isChecked() && !IsOnRemovable(wanted.folder)) OpenFolderWindow(wanted.folder);
        // The base class is named on purpose: accept() of this class would start the split again.
        if (m_closeAfterSplit)
            QDialog::accept();
        else
            m_close->setFocus();
    }

    // The bytes of the program that joins the pieces; empty when there is none.
    const std::string m_joiner;
    const bool m_closeAfterSplit;
    fs::path m_source;
    uint64_t m_sourceSize = 0;
    bool m_running = false, m_hasSplit = false;  // the progress window, which keeps clicks away, comes only later

    // Owned by their Qt parents. They have no value until the constructor has built the layout, so
    // nothing may use them earlier.
    QLineEdit* m_file;
    QComboBox* m_folder;
    PieceSizeBox* m_size;
    QLabel* m_pieces;
    QRadioButton* m_selfJoining;
    QCheckBox *m_alone, *m_crc, *m_openFolder;
    QPushButton* m_close;
};

}  // namespace

// The early refusal is only for a request about one given file; otherwise the dialog opens and the
// user can choose another. A file whose size cannot be read gets past it as well.
bool ShowSplitDialog(QWidget* owner, const SplitRequest& request) {
    std::error_code unknown;  // then the size is the largest there is
    if (request.closeAfterSplit && fs::file_size(request.file, unknown) < SplitPlan::LeastPiece) {
        AppMessageBox(Str::FileTooSmallToSplit, Box::Warning, owner);
        return false;
    }
    JoinerProgram joiner = ReadJoinerProgram();
    if (joiner.outdated) AppMessageBox(Tr(Str::OldModuleInUse, JoinerFileName), Box::Warning, owner);
    const Shown<CArcFileCut> dialog(owner, request, std::move(joiner.bytes));
    return dialog.ask(QDialog::Rejected) == QDialog::Accepted;
}
