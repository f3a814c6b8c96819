/*
 * Forms the common base of the settings dialogs and builds the groups that several archive formats
 * share. A derived constructor fills the page and then calls addButtons(), which puts the buttons
 * below it. The builders read the profile at once but register their writing with the page through
 * onStore and onCheck. OK leads to accept(), which runs check(), saves the page and closes only if
 * neither refuses. Most builders take a profile section, so the same controls serve different
 * formats.
 */
#include "app/dialogs/settings_dialog.h"

#include <algorithm>
#include <thread>

#include "app/core/file_dialogs.h"
#include "app/dialogs/control_numbers.h"
#include "app/security/default_password.h"
#include "app/widgets/name_list_dialog.h"
#include "app/widgets/parts.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/modules/modules.h"
#include "common/settings/profile.h"
#include "common/text/password_spellings.h"

SettingsDialog::SettingsDialog(QWidget* owner, const QString& title) : QDialog(owner), m_page(new SettingsPage(this)) {
    setWindowTitle(title);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(16, 14, 16, 14);
    layout->setSpacing(14);
    layout->addWidget(m_page, 1);
}

// The pointer is kept, not the text, so the topic must outlive the dialog, as a string literal
// does.
void SettingsDialog::addButtons(const char* helpTopic) {
    addButtons([helpTopic] { ShowOnlineHelp(helpTopic); });
}

void SettingsDialog::addButtons(std::function<void()> showHelp) {
    auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
    auto* cancel = Numbered(new QPushButton("キャンセル(&C)", this), Button::Cancel);
    connect(ok, &QPushButton::clicked, this, &SettingsDialog::accept);
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    QHBoxLayout* buttons = ButtonRow({ok, cancel});
    // An empty function means that there is no help, and then no button is made for it.
    if (showHelp) {
        auto* help = Numbered(new QPushButton("ヘルプ(&H)", this), FormatSettingControl::Help);
        help->setAutoDefault(false);
        connect(help, &QPushButton::clicked, this, std::move(showHelp));
        buttons->insertWidget(0, help);
    }
    // The cast holds because the constructor gave the dialog a QVBoxLayout; another kind of layout
    // there would break it.
    static_cast<QVBoxLayout*>(layout())->addLayout(buttons);
}

QWidget* SettingsDialog::threads(const Setting& setting) {
    // hardware_concurrency() may return 0 when the number is unknown; one thread is assumed then,
    // which keeps the range valid.
    const int processors = std::max(1, static_cast<int>(std::thread::hardware_concurrency()));
    auto* number = Numbered(new QSpinBox, FormatSettingControl::Count);
    number->setRange(1, processors);
    const int64_t stored = GetProfileInt(setting);
    // A number outside the range means all processors: with 8 of them, a stored 0 or 16 is shown
    // as 8.
    number->setValue(stored < 1 || stored > processors ? processors : static_cast<int>(stored));
    page().onStore([=] { WriteProfileInt(setting, number->value()); });
    auto* label = new QLabel("使用する CPU スレッド数(&U):");
    label->setBuddy(number);
    return Row(
        {label, number, Numbered(new QLabel(QString("(1-%1)").arg(processors)), FormatSettingControl::ThreadRange)});
}

void SettingsDialog::unpackedFiles(QVBoxLayout* to, SettingSection section, int number) {
    auto* use = page().box(FormatSettingControl::StoreSomeUnpacked, "次のファイルは非圧縮で格納(&N)",
                           {section, "NoCompressionMode"});
    auto* patterns = Numbered(new QLineEdit(ToQString(GetProfileString({section, "NoCompressionFilter"}))), number);
    patterns->setCursorPosition(0);
    patterns->setMinimumWidth(10 * fontMetrics().lineSpacing());
    patterns->setAccessibleName(Tr(Str::UncompressedFilesTitle));
    auto* edit = Numbered(new QPushButton("編集(&E)..."), FormatSettingControl::EditUnpacked);
    edit->setAutoDefault(false);
    // Edits a copy of the field's text and puts it back only when the list was confirmed. The
    // profile still waits for OK.
    connect(edit, &QPushButton::clicked, this, [=, this] {
        QString names = patterns->text();
        if (AskNameList(this, Tr(Str::UncompressedFilesTitle), Tr(Str::UncompressedFilesPrompt), names))
            patterns->setText(names);
    });
    page().onStore([=] {
        // With the switch off the stored patterns stay as they were, so changes made before
        // unticking it are dropped and the earlier list returns next time.
        if (use->isChecked()) WriteProfileString({section, "NoCompressionFilter"}, FromQString(patterns->text()));
    });
    EnabledBy(use, {patterns, edit});
    to->addWidget(use);
    to->addWidget(Indented(Row({patterns, edit}, false)));
}

// The password is kept outside the profile, which holds only the switch. It is loaded only when
// the switch is on, and the loaded text is remembered so that saving can tell whether anything
// changed.
void SettingsDialog::defaultPassword(QVBoxLayout* to, SettingSection section) {
    auto* use =
        page().box(FormatSettingControl::UseDefaultPassword, "既定のパスワードを使用(&F)", {section, "UseDefPassWd"});
    auto* password = Numbered(PasswordField(), FormatSettingControl::DefaultPassword);
    password->setMaxLength(255);
    password->setAccessibleName("既定のパスワード");
    const std::string known = use->isChecked() ? LoadDefaultPassword(section.text).value_or("") : "";
    password->setText(ToQString(known));
    EnabledBy(use, {password});
    to->addWidget(use);
    to->addWidget(Indented(password));
    // Registered as a check and not as a store step because storing can fail. A Refusal carries
    // the message and the field concerned; accept() reports it and the dialog stays open.
    page().onCheck([=]() -> std::optional<SettingsPage::Refusal> {
        // An unticked box counts as an empty password. If one was loaded before, the two differ
        // and the empty one is passed on; if there was none, nothing is stored.
        const std::string typed = use->isChecked() ? FromQString(password->text()) : std::string();
        std::string reason;
        // A blank that was copied along would lock out everybody who gets an archive and types the password.
        if (typed == known || StoreDefaultPassword(section.text, WithoutOuterBlanks(typed), reason))
            return std::nullopt;
        return SettingsPage::Refusal{"パスワードをキーリングに保存できません。\n\n" + ToQString(reason), password};
    });
}

void SettingsDialog::encryption(int column, SettingSection section) {
    QVBoxLayout* inside = page().group(column, "暗号化");
    inside->addWidget(
        page().box(FormatSettingControl::Encrypt, "暗号化(パスワード)書庫を作成(&P)", {section, "Encrypt"}));
    inside->addWidget(
        Indented(page().box(FormatSettingControl::EncryptNames, "ファイル名も暗号化(&A)", {section, "HeaderEncrypt"})));
    defaultPassword(inside, section);
}

// One number holds both controls: 0 means no recovery record, anything else is its strength.
void SettingsDialog::recoveryRecord(QVBoxLayout* to, SettingSection section, int most, const QString& unit) {
    const auto stored = static_cast<int>(GetProfileInt({section, "RecoveryRec"}));
    auto* use = Numbered(new QCheckBox("リカバリレコードを付加(&R)"), FormatSettingControl::Recovery);
    auto* strength = Numbered(new QSpinBox, FormatSettingControl::Count);
    use->setChecked(stored != 0);
    strength->setRange(1, most);
    // The spin box forces the value into its range, so a stored 0 shows as 1, ready for when the
    // box is ticked, and 25 with a most of 10 shows as 10.
    strength->setValue(stored);
    strength->setSuffix(unit);
    EnabledBy(use, {strength});
    // Unticking writes 0, so the earlier strength is not remembered.
    page().onStore([=] { WriteProfileInt({section, "RecoveryRec"}, use->isChecked() ? strength->value() : 0); });
    to->addWidget(Row({use, strength}));
}

QLineEdit* SettingsDialog::programPath(QVBoxLayout* to, int number, int browseNumber, const Setting& setting,
                                       const char* program) {
    auto* path = page().field(number, setting);
    // A program that is found replaces the text taken from the setting; otherwise that text stays
    // for the user to correct.
    if (const auto found = FindArcLibrary(program)) path->setText(ToQString(*found));
    auto* browse = Numbered(new QPushButton("参照(&B)..."), browseNumber);
    browse->setAutoDefault(false);
    connect(browse, &QPushButton::clicked, this, [=, this] {
        const std::string name = FromQString(QString(program).section('.', 0, 0).toLower());  // "rar" for "RAR.EXE"
        const std::vector<std::string> chosen = ShowFileDialog(
            {.owner = this, .title = Tr(Str::ChooseNamedFile, name), .start = FromQString(path->text())});
        // An empty list means that the file dialog was cancelled, and the path stays.
        if (!chosen.empty()) path->setText(ToQString(chosen.front()));
    });
    path->setAccessibleName("プログラム");
    path->setMinimumWidth(12 * fontMetrics().lineSpacing());
    to->addWidget(Row({path, browse}, false));
    return path;
}

// check() comes first, so a derived dialog can refuse before the page saves anything. Either
// refusal returns without closing, and the user's entries stay on show.
void SettingsDialog::accept() {
    if (!check()) return;
    if (const auto refusal = m_page->save()) return TellRefusal(this, *refusal);
    QDialog::accept();
}
