/*
 * Runs the installer's wizard, either with all pages or with the association page alone. The pages
 * refer to the caller's InstallChoices and write into it as boxes are toggled; the folder is the
 * exception and is taken over only after it passes the check on leaving its page. At the last
 * button done calls finish, and the wizard closes only if that succeeds. A few settings that are
 * not part of InstallChoices go to the profile instead, some at once and one after the wizard has
 * been accepted. Cancelling does not undo what was already written to either.
 */
#include "installer/dialogs/wizard.h"

#include <QCheckBox>
#include <QFileDialog>
#include <QGroupBox>
#include <QLineEdit>
#include <QWizard>

#include "common/base/places.h"
#include "common/desktop/dialogs/side_program.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "installer/core/archive_kinds.h"
#include "installer/core/installation.h"
#include "installer/dialogs/icon_dialog.h"
#include "installer/dialogs/questions.h"
#include "installer/dialogs/shell_settings_dialog.h"

namespace fs = std::filesystem;

namespace {

constexpr int logoSize = 48, kindsInRow = 5, gap = 12;

// A box that shows the flag and keeps it up to date.
QCheckBox* boxFor(bool& flag, int number, const char* text) {
    auto* box = Numbered(new QCheckBox(text), number);
    box->setChecked(flag);
    // Holds a reference, so the flag must outlive the box. Connected after setChecked, so that
    // showing the first state does not write to it.
    QObject::connect(box, &QCheckBox::toggled, box, [&flag](bool checked) { flag = checked; });
    return box;
}

QLabel* paragraph(const QString& text) {
    auto* label = new QLabel(text);
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    return label;
}

class DestinationPage : public QWizardPage {
public:
    explicit DestinationPage(InstallChoices& choices) : m_choices(choices) {
        setTitle("インストール先の指定");
        setSubTitle("このユーザー用にインストールします。管理者の権限は不要です。");
        m_folder->setText(ToQString(choices.folder));
        auto* label = new QLabel("インストール先のフォルダ(&F):");
        label->setBuddy(m_folder);
        auto* browse = Numbered(new QPushButton("参照(&W)..."), Wizard::Browse);
        connect(browse, &QPushButton::clicked, this, &DestinationPage::browse);
        QCheckBox* shellExt = boxFor(choices.shellExt, Wizard::ShellExt, "シェル拡張機能を有効にする(&X)");
        auto* settings = Numbered(new QPushButton("詳細設定(&D)..."), Wizard::ShellSettings);
        settings->setEnabled(choices.shellExt);
        connect(shellExt, &QCheckBox::toggled, settings, &QWidget::setEnabled);
        // That dialog stores its settings at its own OK, so they remain even if the wizard is
        // cancelled later.
        connect(settings, &QPushButton::clicked, this, [this] { AskShellSettings(m_choices, this); });

        auto* grid = new QGridLayout(this);
        grid->addWidget(label, 0, 0);
        grid->addWidget(m_folder, 1, 0);
        grid->addWidget(browse, 1, 1);
        grid->setRowMinimumHeight(2, gap);
        grid->addWidget(shellExt, 3, 0);
        grid->addWidget(settings, 3, 1);
        grid->addWidget(paragraph("ファイルマネージャ (Thunar、Nautilus、Nemo、Caja、Dolphin、PCManFM) "
                                  "の右クリックメニューから、解凍や圧縮ができるようになります。"),
                        4, 0, 1, 2);
    }

    // QWizard calls this before it leaves the page by Next or Finish; false keeps the user here.
    // m_choices.folder keeps its old value until a folder passes.
    bool validatePage() override {
        if (m_folder->text().trimmed().isEmpty()) {
            AppMessageBox(Str::EnterInstallFolder, Box::Error, this);
            return false;
        }
        const Outcome trouble = CheckInstallFolder(typedFolder());
        if (trouble) TellTrouble(*trouble, this);
        if (!trouble) m_choices.folder = typedFolder();
        return !trouble;
    }

private:
    fs::path typedFolder() const {
        const std::string typed = FromQString(m_folder->text());
        // With the home folder /home/u, "~/x/../kavoro/" becomes /home/u/x/../kavoro/ and then
        // /home/u/kavoro/. Only a leading "~/" is replaced, so "~" alone stays a relative path.
        const fs::path folder =
            (typed.starts_with("~/") ? UserFolder(UserPlace::Home) / typed.substr(2) : fs::path(typed))
                .lexically_normal();
        // A path that ends in a slash has no filename; its parent is the same folder without the
        // slash.
        return folder.has_filename() ? folder : folder.parent_path();
    }

    void browse() {
        const fs::path start = FolderThatIsThere(typedFolder());
        const fs::path chosen =
            ToPath(QFileDialog::getExistingDirectory(this, Tr(Str::ChooseInstallFolderTitle), ToQString(start)));
        if (chosen.empty()) return;
        // Picking /home/u/apps gives /home/u/apps/kavoro, while /home/u/Kavoro is taken as it is.
        // Only the field changes here; validatePage checks it and takes it over.
        m_folder->setText(ToQString(EqualNoCase(chosen.filename().native(), "kavoro") ? chosen : chosen / "kavoro"));
    }

    InstallChoices& m_choices;
    QLineEdit* m_folder = Numbered(new QLineEdit, Wizard::Folder);
};

class AssociationPage : public QWizardPage {
public:
    explicit AssociationPage(InstallChoices& choices) : m_choices(choices) {
        setTitle("関連付けの設定");
        setSubTitle("ダブルクリックで Kavoro が開く書庫の種類を選びます。");
        QCheckBox* change = boxFor(choices.changeAssociations, Wizard::ChangeAssociations,
                                   "書庫ファイルへの \"関連付け設定\" を変更する(&E)");
        // Qt calls slots in the order they were connected, so the one from boxFor has already
        // updated the flag when this one reads it.
        connect(change, &QCheckBox::toggled, this, &AssociationPage::UpdateAssociationPageButtons);
        m_openExtract =
            boxFor(choices.openExtract, Wizard::OpenExtract, "「一発解凍」の動作となる、関連付け設定にする(&Q)");
        // Not an InstallChoices flag: it is read from the profile here and written back by
        // storeBrowseFolder.
        m_browseFolder->setChecked(GetProfileInt({"Option", "BrowseFolder"}) != 0);
        connect(m_icons, &QPushButton::clicked, this, [this] { AskKindIcons(m_choices, this); });

        auto* buttons = new QHBoxLayout;
        buttons->addWidget(m_checkAll);
        buttons->addWidget(m_icons);
        buttons->addStretch();
        auto* layout = new QVBoxLayout(this);
        layout->addWidget(change);
        layout->addWidget(makeKinds());
        layout->addLayout(buttons);
        layout->addSpacing(gap);
        layout->addWidget(m_openExtract);
        layout->addWidget(m_browseFolder);
        layout->addWidget(paragraph("※「一発解凍」では、書庫をダブルクリックするとすぐに解凍します。"));
        // Comes last because it uses m_openExtract, which has no value before boxFor has made the
        // box.
        UpdateAssociationPageButtons();
    }

    void storeBrowseFolder() const { WriteProfileInt({"Option", "BrowseFolder"}, m_browseFolder->isChecked()); }

private:
    QWidget* makeKinds() {
        auto* grid = new QGridLayout(m_kinds);
        for (const AssociationKind& kind : AssociationKinds()) {
            auto* box = Numbered(new QCheckBox(kind.label), kind.box);
            box->setChecked(m_choices.kinds.contains(kind.name));
            connect(box, &QCheckBox::toggled, this, [this, &kind](bool checked) {
                if (checked)
                    m_choices.kinds.insert(kind.name);
                else
                    m_choices.kinds.erase(kind.name);
                UpdateAssociationPageButtons();
            });
            // Boxes that are ticked already report no change, so each missing kind is inserted by
            // its own toggled handler.
            connect(m_checkAll, &QPushButton::clicked, box, [box] { box->setChecked(true); });
            // count is the number of boxes so far: the seventh is added at count 6, so in row 1,
            // column 1.
            grid->addWidget(box, grid->count() / kindsInRow, grid->count() % kindsInRow);
        }
        return m_kinds;
    }

    void UpdateAssociationPageButtons() {
        const bool change = m_choices.changeAssociations, any = !m_choices.kinds.empty();
        m_kinds->setEnabled(change);
        m_checkAll->setEnabled(change);
        // A greyed box keeps its tick, so openExtract may be set while change is off; with a kind
        // chosen the icons button then stays usable.
        m_icons->setEnabled(any && (change || m_choices.openExtract));
        m_openExtract->setEnabled(change && any);
        m_browseFolder->setEnabled(change);
    }

    InstallChoices& m_choices;
    QGroupBox* m_kinds = new QGroupBox;
    QPushButton* m_checkAll = Numbered(new QPushButton("すべてチェック(&A)"), Wizard::CheckAll);
    QPushButton* m_icons = Numbered(new QPushButton("アイコンの変更(&I)..."), Wizard::Icons);
    QCheckBox* m_openExtract;
    QCheckBox* m_browseFolder =
        Numbered(new QCheckBox("「解凍先の指定」ダイアログボックスを表示する(&S)"), Wizard::BrowseFolder);
};

QWizardPage* otherSettingsPage(InstallChoices& choices) {
    auto* page = new QWizardPage;
    page->setTitle("その他の設定");
    page->setSubTitle("Kavoro を起動する場所を選びます。");
    auto* askUpdate = Numbered(new QCheckBox("アップデート時には 「アップデートの確認」 ダイアログを表示する(&D)"),
                               Wizard::AskUpdate);
    askUpdate->setChecked(GetProfileInt({"Settings", "InstOpt"}) != 0);
    // Written at each click, unlike the other boxes of this page, which only set flags in choices.
    // Cancelling the wizard does not take it back.
    QObject::connect(askUpdate, &QCheckBox::toggled, page, [](bool checked) {
        WriteProfileInt({"Settings", "InstOpt"}, checked);
    });
    auto* layout = new QVBoxLayout(page);
    for (QCheckBox* box :
         {boxFor(choices.desktopShortcut, Wizard::DesktopShortcut, "デスクトップに Kavoro のショートカットを作成(&U)"),
          boxFor(choices.sendToShortcut, Wizard::SendToShortcut,
                 "「送る」 メニュー に Kavoro のショートカットを作成(&S)"),
          boxFor(choices.programMenu, Wizard::ProgramMenu, "プログラムメニューに登録(&P)"),
          boxFor(choices.findItem, Wizard::FindItem, "「書庫内検索(&I)...」 メニューを追加"), askUpdate})
        layout->addWidget(box);
    return page;
}

QWizardPage* readyPage() {
    auto* page = new QWizardPage;
    page->setTitle("準備完了");
    page->setSubTitle("インストールをおこなう準備ができました。");
    auto* layout = new QVBoxLayout(page);
    layout->setSpacing(2 * gap);
    layout->addWidget(paragraph("「完了」 ボタンをクリックするとインストールを開始します。"));
    layout->addWidget(paragraph(
        "※ここで設定したオプション等は、インストール終了後も\n   Kavoro 本体のオプション設定から自由に変更できます。"));
    return page;
}

class InstallWizard : public QWizard {
public:
    explicit InstallWizard(std::function<bool(QWidget*)> finish) : m_finish(std::move(finish)) {
        setWizardStyle(ClassicStyle);  // the others paint their head in colours of their own
        // With IndependentPages QWizard does not clean up a page when the user goes back, and
        // initialises each one only once.
        setOptions(NoBackButtonOnStartPage | IndependentPages);
        setPixmap(LogoPixmap, ProgramIcon().pixmap(logoSize));
        setMinimumWidth(LetterWidth(fontMetrics()) * 90);
    }

    void done(int result) override {
        // finish runs while the wizard is still open and is handed it as a widget. If it returns
        // false the window stays, so the user can change something and try again; cancelling does
        // not call it.
        if (result == Accepted && !m_finish(this)) return;
        QWizard::done(result);
    }

private:
    std::function<bool(QWidget*)> m_finish;
};

}  // namespace

bool RunInstallWizard(WizardPages pages, InstallChoices& choices, const std::function<bool(QWidget*)>& finish) {
    InstallWizard wizard(finish);
    wizard.setWindowTitle(pages == WizardPages::All ? "Kavoro のインストール" : "Kavoro の関連付け");
    auto* associations = new AssociationPage(choices);
    // The wizard takes ownership of the page and goes through its pages by ascending id, whatever
    // the order of these calls.
    wizard.setPage(Wizard::AssociationPage, associations);
    if (pages == WizardPages::All) {
        wizard.setPage(Wizard::DestinationPage, new DestinationPage(choices));
        wizard.setPage(Wizard::OtherSettingsPage, otherSettingsPage(choices));
        wizard.setPage(Wizard::ReadyPage, readyPage());
    }
    if (RunDialog(&wizard) != QDialog::Accepted) return false;
    // Comes after finish, so this page's new value is not yet in the profile while finish runs.
    // The page lives as long as the wizard, so the pointer is still valid.
    associations->storeBrowseFolder();
    return true;
}
