/*
 * Shows the remembered passwords in a tree with controls that act on the current or the selected
 * archives, and lets the user change what protects them. The dialog works on a copy of the records
 * that refresh() takes from ArcPasswords(); actions that change the store are followed by
 * refresh(), which fills the tree and has showRecord() set the password field and the buttons. The
 * radio buttons show the stored way of authentication, except that the master password can be
 * checked before one is set, and accept() keeps the dialog open until both agree.
 */
#include "app/security/password_manager.h"

#include <QApplication>
#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>
#include <QGroupBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QRadioButton>

#include "app/core/file_dialogs.h"
#include "app/core/look_up.h"
#include "app/security/arc_passwords.h"
#include "app/security/master_key.h"
#include "app/security/master_password_dialog.h"
#include "app/security/password_dialog.h"
#include "app/security/password_tree.h"
#include "app/widgets/fitting_area.h"
#include "app/widgets/parts.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/secrets/keyring.h"
#include "common/settings/profile.h"

namespace {

namespace Number = PasswordManagerControl;

const Setting searchHistory = {"FindFileHist", "File%d"};
constexpr int widthInLetters = 100, heightInLines = 40;

class PasswordManager : public QDialog {
public:
    PasswordManager(QWidget* owner, const std::vector<std::string>& open, const ExportArchives& archives,
                    bool hasKeyring)
        : QDialog(owner), m_archives(archives) {
        // The records are kept by paths with links followed, so the open archives are resolved
        // too; one that cannot be resolved keeps the path it came with.
        for (const std::string& archive : open) m_open.push_back(ResolveLinkTarget(archive).value_or(archive));
        setWindowTitle("パスワード マネージャ");
        setWindowIcon(QIcon::fromTheme("dialog-password"));
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(16, 16, 16, 16);
        column->setSpacing(10);
        addTree(column);
        addRecordControls(column);
        addAuthentication(column, hasKeyring);
        addButtons(column);
        ResizeWithinScreen(
            this, QSize(LetterWidth(fontMetrics()) * widthInLetters, fontMetrics().lineSpacing() * heightInLines));
        // Both calls need the controls made above: the first checks a radio button, the second
        // fills the tree and sets the password field.
        showAuthentication();
        refresh();
        m_tree->setFocus();
    }

    // Set by accept() alone, so it stays empty after Cancel, and after OK without an existing
    // archive.
    std::optional<std::string> wanted;

    // Closes only when the checked way of authentication is the stored one. Checking the master
    // password stores nothing by itself, so that case ends with a demand to set one. Another way
    // is carried out now, and if it is still not the stored one afterwards, the dialog stays open.
    void accept() override {
        if (const int chosen = m_ways->checkedId(); chosen != storedWay()) {
            if (chosen == Number::ByMaster) return demandMasterPassword();
            chooseAuthentication(chosen);  // the arrow keys check a button without clicking it
            if (chosen != storedWay()) return;
        }
        // The two check boxes take effect at once while the dialog is open, but their settings are
        // written only here, so Cancel does not store them.
        WriteProfileInt({"Option", "SavePassNonExistentArc"}, m_showMissing->isChecked());
        WriteProfileInt({"Option", "PassConfirmNotMask"}, m_readable->isChecked());
        if (const auto archive = m_tree->currentArchive(); archive && IsThere(*archive)) wanted = archive;
        done(Button::Ok);
    }

    // QDialog's reject() ends here too, so the search text enters the history on Cancel as well as
    // on OK.
    void done(int answer) override {
        SaveHistoryCombo(m_search, FromQString(m_search->currentText()), searchHistory);
        QDialog::done(answer);
    }

protected:
    void keyPressEvent(QKeyEvent* event) override {
        // Enter in the search field would otherwise press the default button of the dialog, which
        // is Copy.
        if (m_search->hasFocus() && (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter))
            findNext();
        else
            QDialog::keyPressEvent(event);
    }

private:
    template <typename Action>
    QPushButton* button(int number, const QString& text, Action action) {
        auto* made = Numbered(new QPushButton(text, this), number);
        connect(made, &QPushButton::clicked, this, action);
        return made;
    }

    QCheckBox* checkBox(int number, const QString& text, const Setting& setting) {
        auto* box = Numbered(new QCheckBox(text, this), number);
        // Set before a handler is connected, so the stored value does not call showRecord() or
        // refresh() while controls are still being made.
        box->setChecked(GetProfileInt(setting) != 0);
        return box;
    }

    void addTree(QVBoxLayout* column) {
        m_tree = Numbered(new PasswordTree, Number::Tree);
        m_tree->deletePressed = [this] { deleteSelected(); };
        // The handlers use controls that are made later; this works because the tree stays empty
        // until the constructor calls refresh().
        connect(m_tree, &QTreeWidget::currentItemChanged, this, [this] { showRecord(); });
        connect(m_tree, &QTreeWidget::itemDoubleClicked, this, [this] { openCurrent(); });
        auto* label = new QLabel("暗号化された書庫ファイル(&L):");
        label->setBuddy(m_tree);
        column->addWidget(label);
        column->addWidget(m_tree, 1);
    }

    // Controls are made as children of the dialog, in the order in which the Tab key visits them.
    void addRecordControls(QVBoxLayout* column) {
        auto* grid = new QGridLayout;
        grid->setColumnStretch(1, 1);
        column->addLayout(grid);
        m_search = Numbered(new QComboBox(this), Number::SearchText);
        m_search->setEditable(true);
        m_search->setInsertPolicy(QComboBox::NoInsert);
        m_search->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
        m_search->setAccessibleName("ファイル検索");
        LoadHistoryCombo(m_search, searchHistory);
        grid->addWidget(m_search, 0, 0, 1, 2);
        grid->addWidget(button(Number::Find, "ファイル検索(&F)", [this] { findNext(); }), 0, 2);
        m_openButton = button(Number::Open, "書庫を開く(&A)", [this] { openCurrent(); });
        grid->addWidget(m_openButton, 0, 3);

        m_password = Numbered(new QLineEdit(this), Number::Password);
        m_password->setReadOnly(true);
        auto* label = new QLabel("Password:");
        label->setBuddy(m_password);
        m_copy = button(Number::Copy, "&Copy", [this] { CopySecret(m_password->text()); });
        m_delete = button(Number::Delete, "&Delete", [this] { deleteSelected(); });
        grid->addWidget(label, 1, 0);
        grid->addWidget(m_password, 1, 1);
        grid->addWidget(m_copy, 1, 2);
        grid->addWidget(m_delete, 1, 3);

        m_readable = checkBox(Number::Readable, "パスワードをマスクしない(&K)", {"Option", "PassConfirmNotMask"});
        m_showMissing = checkBox(Number::ShowMissing, "存在しない暗号化書庫ファイルを表示(&S)",
                                 {"Option", "SavePassNonExistentArc"});
        connect(m_readable, &QCheckBox::toggled, this, [this] { showRecord(); });
        connect(m_showMissing, &QCheckBox::toggled, this, [this] { refresh(); });
        grid->addWidget(m_readable, 2, 0, 1, 2);
        grid->addWidget(m_showMissing, 3, 0, 1, 2);
        // The refresh comes whether or not anything was exported, since asking for the key may
        // already have changed which records can be read.
        const auto exportAll = [this] {
            if (isUnlocked()) ExportPasswords(this, m_archives);
            refresh();
        };
        const auto importFile = [this] {
            if (isUnlocked()) ImportPasswords(this, m_archives);
            refresh();
        };
        grid->addWidget(button(Number::Export, "エクスポート(&E)", exportAll), 3, 2);
        grid->addWidget(button(Number::Import, "インポート(&I)", importFile), 3, 3);
    }

    void addAuthentication(QVBoxLayout* column, bool hasKeyring) {
        auto* group = new QGroupBox("認証方法", this);
        auto* grid = new QGridLayout(group);
        grid->setColumnStretch(2, 1);
        column->addWidget(group);
        m_ways = new QButtonGroup(this);
        const auto add = [&](int row, int number, const QString& text) {
            auto* radio = Numbered(new QRadioButton(text), number);
            m_ways->addButton(radio, number);
            grid->addWidget(radio, row, 0);
            return radio;
        };
        auto* gate = add(0, Number::ByGate, "ログインパスワードで認証(&W)");
        // A disabled button can still be checked by showAuthentication(), so a stored ByGate is
        // shown even without a keyring.
        gate->setEnabled(hasKeyring);
        if (!hasKeyring) gate->setToolTip(ToQString(KeyringTroubleText(KeyringAnswer::NoKeyring)));
        add(1, Number::ByMaster, "マスターパスワードで認証(&P)");
        add(2, Number::ByNothing, "認証機能を使わない(&N)");
        m_setMaster = button(Number::SetMaster, "マスターパスワード設定(&M)", [this] { setMasterPassword(); });
        grid->addWidget(m_setMaster, 1, 1);
        EnabledBy(m_ways->button(Number::ByMaster), {m_setMaster});
        // idClicked comes from clicks, including the click() in demandMasterPassword(), and not
        // from setChecked(), so showAuthentication() does not start a change of the key.
        connect(m_ways, &QButtonGroup::idClicked, this, [this](int number) { chooseAuthentication(number); });
    }

    void addButtons(QVBoxLayout* column) {
        column->addLayout(
            ButtonRow({button(Button::Ok, "&OK", [this] { accept(); }),
                       button(Button::Cancel, "キャンセル", [this] { reject(); }),
                       button(Number::Help, "ヘルプ(&H)", [] { ShowOnlineHelp("MANAGE_PASSWORDS.htm"); })}));
        m_copy->setDefault(true);
    }

    void refresh() {
        // Taken before the tree is filled, because a change of the current item calls
        // showRecord(), which reads m_records.
        m_records = ArcPasswords().records();
        m_tree->fill(ArcPasswords().archives(m_showMissing->isChecked()), m_open);
        showRecord();
    }

    // A new archive may have got the name of a former one in the file manager. What is copied here goes to whoever
    // received the archive, and must open it.
    std::string presentPassword(const std::string& archive) const {
        // The path must be a key of m_records, as showRecord() has checked, for then
        // FindPasswordRecord() cannot return the end. If the look-up gives no digest, the record
        // of the path is used.
        const auto digest = LookUpAtOnce([archive] { return ArchiveDigest(archive); });
        return FindPasswordRecord(m_records, archive, digest.value_or(""))->second.password;
    }

    void showRecord() {
        const std::string archive = m_tree->currentArchive().value_or("");
        const bool isRecord = m_records.contains(archive);
        m_password->setEchoMode(m_readable->isChecked() ? QLineEdit::Normal : QLineEdit::Password);
        m_password->setText(isRecord ? ToQString(presentPassword(archive)) : QString());
        for (QPushButton* one : {m_copy, m_delete, m_openButton}) one->setEnabled(isRecord);
    }

    // Without text or without a match it beeps and puts the focus in the search field; only a text
    // that was found enters the history here.
    void findNext() {
        const QString text = m_search->currentText();
        if (!text.isEmpty() && m_tree->findNext(text))
            return SaveHistoryCombo(m_search, FromQString(text), searchHistory);
        QApplication::beep();
        m_search->setFocus();
    }

    // A double click gets here past a disabled Open button, so the choice and the file are checked
    // again. The path goes out through accept(), which keeps the dialog open while the checked way
    // of authentication is not the stored one.
    void openCurrent() {
        const auto archive = m_tree->currentArchive();
        if (!archive) return;
        if (IsThere(*archive))
            accept();
        else
            AppMessageBox(Tr(Str::NamedItemNotFound, *archive), Box::Warning, this);
    }

    void deleteSelected() {
        const std::vector<std::string> archives = m_tree->selectedArchives();
        constexpr int question = Box::OkCancel | Box::Question;
        // The tree's deletePressed does not pass through the Delete button, so an empty selection
        // is ruled out before the question is asked.
        if (archives.empty() ||
            AppMessageBox(Str::ForgetPasswordsQuestion, question, this, {.isSeenFirst = true}) != Button::Ok)
            return;
        TellStoreResult(ArcPasswords().removeRecords(archives), this);
        refresh();
    }

    static int storedWay() {
        const Authentication way = GetAuthentication();
        if (way == Authentication::None) return Number::ByNothing;
        return way == Authentication::IdentityGate ? Number::ByGate : Number::ByMaster;
    }

    void showAuthentication() { m_ways->button(storedWay())->setChecked(true); }

    // The stored way changes only together with the key. Choosing the master password just opens the way to set one.
    void chooseAuthentication(int number) {
        if (number == Number::ByMaster) return;
        if (number == Number::ByNothing) {
            ResetPasswordManager(this);
        } else if (GetAuthentication() != Authentication::IdentityGate && mayChangeKey()) {
            // If no key comes back, nothing is changed and showAuthentication() returns to the
            // stored way: after a failed step from the master password to ByGate, ByMaster is
            // checked again.
            if (const auto key = AuthenticateWithHello(this)) ChangeMasterKey(this, *key, Authentication::IdentityGate);
        }
        showAuthentication();
        refresh();
    }

    // The stored passwords must be open before they can get another key.
    bool mayChangeKey() { return GetAuthentication() == Authentication::None || LoadMasterKey(this); }

    void setMasterPassword() {
        const bool isFirst = GetAuthentication() == Authentication::None;
        if (mayChangeKey())
            ShowMasterPasswordDialog(this, isFirst ? MasterPasswordMode::Set : MasterPasswordMode::Change);
        refresh();
    }

    // The click checks the button, and chooseAuthentication() returns at once for this number, so
    // it stays checked although the stored way still differs.
    void demandMasterPassword() {
        AppMessageBox(Str::SetMasterPassword, Box::Warning, this);
        m_ways->button(Number::ByMaster)->click();
        m_setMaster->setFocus();
    }

    // Export and import need a stored way of authentication. With None the user is sent to set a
    // master password and has to start the action again.
    bool isUnlocked() {
        if (GetAuthentication() != Authentication::None) return LoadMasterKey(this);
        demandMasterPassword();
        return false;
    }

    const ExportArchives m_archives;
    std::vector<std::string> m_open;
    PasswordRecords m_records;
    PasswordTree* m_tree;
    QComboBox* m_search;
    QLineEdit* m_password;
    QCheckBox *m_readable, *m_showMissing;
    QPushButton *m_openButton, *m_copy, *m_delete, *m_setMaster;
    QButtonGroup* m_ways;
};

}  // namespace

std::optional<std::string> ShowPasswordManager(QWidget* owner, const std::vector<std::string>& open,
                                               const ExportArchives& archives) {
    // HasKeyring runs on a worker before the dialog is built, since its answer decides whether
    // ByGate is enabled.
    const Shown<PasswordManager> dialog(owner, open, archives, RunOnWorker(HasKeyring));
    return dialog.ask(Button::Cancel) == Button::Ok ? dialog->wanted : std::nullopt;
}
