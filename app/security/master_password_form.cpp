/*
 * Builds a master password dialog for three modes and checks what is typed. Setting shows a
 * password and its confirmation, changing adds the present password, and unlocking has the
 * password alone. Fields that a mode lacks stay null, and the checks go by that. On OK, accept()
 * runs the checks, settles the spelling with the derived class's help and closes only if take()
 * agrees.
 */
#include "app/security/master_password_form.h"

#include <QCheckBox>
#include <QFormLayout>
#include <QLineEdit>
#include <algorithm>

#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/text/password_spellings.h"

namespace {

using Mode = MasterPasswordMode;
namespace Number = MasterPasswordControl;

constexpr int mostCharacters = 128, mostBytes = 126, fieldLetters = 32;

// Cuts by bytes, where the field limits characters: 128 plain letters come out as 126. Present and
// new passwords get the same cut, so one that was set too long is still recognized. A missing
// field gives an empty text.
std::string textOf(const QLineEdit* field) {
    return field ? FromQString(field->text()).substr(0, mostBytes) : std::string();
}

// Blanks are copied along from a note, also into both fields, and nobody would type them later.
std::string newPasswordOf(const QLineEdit* field) {
    return WithoutOuterBlanks(textOf(field));
}

}  // namespace

MasterPasswordForm::MasterPasswordForm(QWidget* owner, const Options& options)
    : QDialog(owner), m_form(new QFormLayout) {
    const bool changes = options.mode == Mode::Change;
    // The text carries the marks of a shortcut key, which a window's title would show as they are.
    setWindowTitle(changes ? Tr(Str::ChangeMasterPassword).remove("(&A)").remove('&') : options.title);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(20, 20, 20, 16);
    column->setSpacing(14);
    column->setSizeConstraint(QLayout::SetFixedSize);
    auto* question = new QHBoxLayout;
    question->setSpacing(16);
    question->addWidget(IconLabel("dialog-password"));
    question->addWidget(new QLabel("マスターパスワードを入力してください。"), 1);
    column->addLayout(question);
    column->addLayout(m_form);

    if (changes) m_current = addField("現在のパスワード(&O):", Number::Current);
    m_password = addField(changes ? "変更後のパスワード(&N):" : Tr(Str::MasterPasswordLabel), Number::Password);
    if (options.mode != Mode::Unlock) m_confirmation = addField("パスワードの確認(&P):", Number::Confirmation);
    auto* readable = Numbered(new QCheckBox("パスワードをマスクしない(&N)"), Number::Readable);
    m_form->addRow(QString(), readable);
    connect(readable, &QCheckBox::toggled, this, [this](bool shown) {
        for (QLineEdit* field : findChildren<QLineEdit*>()) {
            // Skips the field that showCurrent has filled.
            if (!field->property("held").toBool()) field->setEchoMode(shown ? QLineEdit::Normal : QLineEdit::Password);
        }
    });
    // Comes after the fields and the connection, since starting unmasked works through the signal.
    // Starting masked changes nothing, and the fields keep the mode they were made with.
    readable->setChecked(!options.masked);
    if (!options.note.isEmpty()) column->addWidget(Numbered(new QLabel(options.note), Number::Note));

    auto* ok = Numbered(new QPushButton("&OK", this), Button::Ok);
    auto* cancel = Numbered(new QPushButton("キャンセル(&C)", this), Button::Cancel);
    auto* help = Numbered(new QPushButton("ヘルプ(&H)", this), Number::Help);
    connect(ok, &QPushButton::clicked, this, [this] { accept(); });
    connect(cancel, &QPushButton::clicked, this, [this] { reject(); });
    connect(help, &QPushButton::clicked, this, [topic = options.helpTopic] { ShowOnlineHelp(topic); });
    column->addLayout(ButtonRow({ok, cancel, help}));
}

QLineEdit* MasterPasswordForm::addField(const QString& label, int number) {
    auto* field = Numbered(PasswordField(), number);
    field->setMaxLength(mostCharacters);
    field->setMinimumWidth(LetterWidth(fontMetrics()) * fieldLetters);
    m_form->addRow(label, field);
    return field;
}

std::string MasterPasswordForm::current() {
    return asKnown(textOf(m_current));
}

// Tries the spellings in turn and takes the first that isCurrent accepts. If none fits, the text
// is returned as typed, for the later checks to refuse.
std::string MasterPasswordForm::asKnown(const std::string& typed) {
    const std::vector<std::string> spellings = PasswordSpellings(typed);
    const auto known = std::ranges::find_if(spellings, [this](const std::string& each) { return isCurrent(each); });
    return known == spellings.end() ? typed : *known;
}

// What the user has not typed here is never made readable.
void MasterPasswordForm::showCurrent(const QString& text, bool editable) {
    // The mark by which the check box for readable text leaves this field masked.
    m_current->setProperty("held", true);
    m_current->setEchoMode(QLineEdit::Password);
    m_current->setText(text);
    // A disabled field also switches off the checks of the present password in isTypedRightly.
    m_current->setEnabled(editable);
    m_password->setFocus();
}

void MasterPasswordForm::addOption(QWidget* option) {
    m_form->addRow(QString(), option);
    // The check box is found by its number, which is its object name. The option's row is added
    // first, because a tab order needs both in the same window.
    setTabOrder(findChild<QWidget*>(QString::number(Number::Readable)), option);
}

bool MasterPasswordForm::refusePassword(Str reason) {
    return refuse(reason, m_password, Box::Warning);
}

// Returns false so that a check can show its message and fail in one statement.
bool MasterPasswordForm::refuse(Str reason, QLineEdit* field, int icon) {
    AppMessageBox(Tr(reason).trimmed(), icon, this);
    field->setFocus();
    field->selectAll();
    return false;
}

// Stops at the first failure, whose field gets the focus. Empty fields are refused before anything
// is compared, and the present password is compared last.
bool MasterPasswordForm::isTypedRightly() {
    const bool checksCurrent = m_current && m_current->isEnabled();
    if (textOf(m_password).empty()) return refuse(Str::EnterPassword, m_password, Box::Error);
    if (checksCurrent && current().empty()) return refuse(Str::EnterPassword, m_current, Box::Warning);
    if (m_confirmation && textOf(m_confirmation).empty())
        return refuse(Str::EnterPasswordAgain, m_confirmation, Box::Warning);
    // Compared without outer blanks, so "abc" and "abc " agree.
    if (m_confirmation && newPasswordOf(m_confirmation) != newPasswordOf(m_password))
        return refuse(Str::WrongPassword, m_confirmation, Box::Warning);
    if (checksCurrent && !isCurrent(current())) return refuse(Str::WrongMasterPassword, m_current, Box::Warning);
    return true;
}

void MasterPasswordForm::accept() {
    if (!isTypedRightly()) return;
    const std::string typed = textOf(m_password);
    // A new password loses its outer blanks: " abc " is set as "abc". When unlocking, or when the
    // password is known from before, the spelling that isCurrent accepts is passed on, or else the
    // text as typed.
    const bool isNew = m_confirmation && !isKnownFromBefore(typed);
    // Ends with the button's number, not with QDialog's own code for acceptance.
    if (take(isNew ? newPasswordOf(m_password) : asKnown(typed))) done(Button::Ok);
}
