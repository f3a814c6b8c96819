/*
 * Asks for the password of archives that are to be encrypted, and can generate one. PasswordDialog
 * chooses its rows by the archive's type, and the Ask functions read answer() only after OK.
 * accept() passes the text through isUsable, isConfirmed, mayBeUnusual and isKept. A generated
 * password stays in m_generated, so that the last steps can tell whether it is still in the field
 * and whether it is kept somewhere. If it is on the clipboard, it is marked there, and
 * GeneratedPasswordIsOnClipboard looks for that mark.
 */
#include "app/security/password_dialog.h"

#include <QApplication>
#include <QButtonGroup>
#include <QCheckBox>
#include <QClipboard>
#include <QComboBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QLineEdit>
#include <QMimeData>
#include <QRadioButton>
#include <QVBoxLayout>

#include "app/security/arc_passwords.h"
#include "app/security/control_numbers.h"
#include "app/security/password_generator.h"
#include "common/look/controls.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/text/coding.h"

namespace {

constexpr int helpButton = 101, fieldNumber = 1006, confirmNumber = 1081, readableNumber = 1336, namesNumber = 1857,
              generateNumber = 1900, lengthNumber = 1958;
// Compared with the size of the converted text, so these are bytes: a character that takes three
// of them counts three times.
constexpr size_t longestAes = 128, longestOther = 255;
constexpr size_t longestUsual = 99;  // beyond it some programs open no ZIP archive
constexpr int lengthStep = 4, shortestStored = 8, longestLength = 64, usualLength = 16;

constexpr char generatedMark[] = "generated password";  // the name of such data on the clipboard

// Clipboard managers that know this hint, such as that of KDE, leave the text out of their
// history. The caller passes the data on to the clipboard, which then owns it.
QMimeData* secretData(const QString& text) {
    auto* data = new QMimeData;
    data->setText(text);
    data->setData("x-kde-passwordManagerHint", "secret");
    return data;
}

struct Method {
    int number;
    const char* name;
    const char* text;
};
// The place in this table is also the button's id in m_methods, and answer() finds the name by it.
// The table and methodChoice must therefore keep the same order.
constexpr Method methods[] = {
    {PasswordControl::ZipCrypto, "ZipCrypto", "&Zip 2.0互換"},
    {PasswordControl::Aes128, "AES128", "AES-&128bit"},
    {PasswordControl::Aes256, "AES256", "AES-&256bit (暗号強度最高)"},
};

struct CharacterBox {
    int number, bit;
    const char* text;
};
// m_characters is filled in this order, and characters() matches boxes and bits by their place.
constexpr CharacterBox characterBoxes[] = {
    {PasswordControl::Letters, PasswordLetters, "英文字を含む(&A)"},
    {PasswordControl::Digits, PasswordDigits, "数字を含む(&D)"},
    {PasswordControl::Symbols, PasswordSymbols, "記号文字を含む(&S)"},
};

// Unknown bits are dropped, and when nothing is left all kinds are chosen. The dialog therefore
// starts with at least one box checked, as chooseCharacters demands later.
int storedCharacters() {
    const int stored = static_cast<int>(GetProfileInt({"Option", "PassWdChar"})) & AllPasswordCharacters;
    return stored ? stored : AllPasswordCharacters;
}

int storedLength() {
    const int stored = static_cast<int>(GetProfileInt({"Option", "PassWdLen"}));
    // The list also offers 4, but that is not taken up again: after an OK with 4 the next dialog
    // starts with 16, as it does after 10, which is no multiple of 4.
    return stored >= shortestStored && stored <= longestLength && stored % lengthStep == 0 ? stored : usualLength;
}

// ZIP archives get the choice of methods, and RAR and 7z the box for encrypting names. For other
// types m_methods and m_names stay null, and answer() then gives an empty method and false.
class PasswordDialog : public QDialog {
public:
    PasswordDialog(QWidget* owner, const std::string& archive, ArchiveTypeCode type, const NewPassword& proposed,
                   size_t others = 0)
        : QDialog(owner), m_isZip(type == ArchiveTypeCode::Zip || type == ArchiveTypeCode::ZipWrite) {
        setWindowTitle("パスワードの入力");
        const bool encryptsNames = type == ArchiveTypeCode::Rar || type == ArchiveTypeCode::SevenZip;
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(20, 20, 20, 16);
        column->setSpacing(14);
        column->addLayout(question(archive, others));
        column->addLayout(fields(proposed));
        if (encryptsNames) {
            m_names = Numbered(new QCheckBox("ヘッダも暗号化する(&H)"), namesNumber);
            m_names->setChecked(proposed.encryptNames);
            column->addWidget(m_names);
        }
        column->addWidget(generator());
        if (m_isZip) column->addWidget(methodChoice(proposed.method));
        column->addLayout(buttons());
        column->setSizeConstraint(QLayout::SetFixedSize);
        // The box got its state before its signal was connected, so the fields are adjusted here
        // once by hand.
        showText(m_readable->isChecked());
        m_field->setFocus();
        m_field->selectAll();
    }

    void askToConvert() {
        setWindowTitle(Tr(Str::ConvertToEncryptedZipTitle));
        // m_archiveLine was kept apart by question(), so the request can be replaced while the
        // archive's name stays above it.
        m_question->setMessage(m_archiveLine + Tr(Str::ConvertToEncryptedZipQuestion, "").trimmed());
    }

    // The password manager will keep it, so nobody has to. But a backup is needed where this computer is lost. Enter
    // takes it, while what is typed or pasted replaces it: the field has the focus.
    void proposeGenerated() {
        // Lets isKept() pass without a look at the clipboard.
        m_isManaged = true;
        const QString whereKept =
            "\nこのコンピュータだけに保存されます（「ファイル」→「パスワード "
            "マネージャ」）。別の場所にも控えてください。";
        m_question->setMessage(m_archiveLine + Tr(Str::GeneratedPasswordWillBeUsed) + whereKept);
        generate();
    }

    // Reads the widgets as they are, so it serves the checks while the dialog is open as well as
    // the callers after OK.
    NewPassword answer() const {
        const int method = m_isZip ? m_methods->checkedId() : -1;
        return {FromQString(m_field->text()), method < 0 ? "" : methods[method].name, m_names && m_names->isChecked()};
    }

    void accept() override {
        // Stops at the first check that fails. The first two refuse outright, while a Yes
        // overrules the doubts of the last two.
        if (!isUsable() || !isConfirmed() || !mayBeUnusual() || !isKept()) return;
        // isUsable() has excluded an empty field, so this cannot be true before something was
        // generated.
        if (m_field->text() == m_generated && isOnClipboard()) markOnClipboard();
        // The generator's settings are stored only with OK; after Cancel the earlier ones remain.
        WriteProfileInt({"Option", "PassWdChar"}, characters());
        WriteProfileInt({"Option", "PassWdLen"}, length());
        done(Button::Ok);
    }

private:
    QLayout* question(const std::string& archive, size_t others) {
        // A placeholder is no name to show. The count of further archives is then left out too, as
        // it belongs to the same line.
        const bool isNameless = archive.empty() || archive.starts_with(GetText(Str::NewArchivePlaceholder));
        const QString more = others > 0 ? QString(" ほか %1 個の書庫 (共通のパスワード)").arg(others) : QString();
        if (!isNameless) m_archiveLine = "'" + ToQString(archive) + "'" + more + "\n\n";
        const QString text = "書庫を暗号化します。パスワードを入力してください。";
        m_question = Numbered(new TextPane(m_archiveLine + text, 8), PasswordControl::Prompt);
        auto* row = new QHBoxLayout;
        row->setSpacing(16);
        row->addWidget(IconLabel("dialog-password"), 0, Qt::AlignTop);
        row->addWidget(m_question, 1, Qt::AlignVCenter);
        return row;
    }

    QLayout* fields(const NewPassword& proposed) {
        m_field = Numbered(PasswordField(ToQString(proposed.text)), fieldNumber);
        m_confirm = Numbered(PasswordField(), confirmNumber);
        m_confirmLabel = new QLabel("確認(&F):");
        m_confirmLabel->setBuddy(m_confirm);
        m_readable = Numbered(new QCheckBox("パスワードをマスクしない(&M)"), readableNumber);
        m_readable->setChecked(GetProfileInt({"Unzip32", "NotUsePasswordMask"}) != 0);
        connect(m_readable, &QCheckBox::toggled, this, [this](bool readable) { showText(readable); });
        // Only the user's own click stores the choice and moves the focus. generate() also checks
        // the box, which sends toggled but not clicked, so the stored preference survives it.
        connect(m_readable, &QCheckBox::clicked, this, [this](bool readable) {
            WriteProfileInt({"Unzip32", "NotUsePasswordMask"}, readable);
            m_field->setFocus();
        });
        auto* form = new QFormLayout;
        form->addRow("&Password:", m_field);
        form->addRow(m_confirmLabel, m_confirm);
        form->addRow(QString(), m_readable);
        return form;
    }

    QWidget* generator() {
        auto* group = new QGroupBox("パスワード自動生成(&P)");
        auto* boxes = new QHBoxLayout;
        const int chosen = storedCharacters();
        for (const CharacterBox& one : characterBoxes) {
            auto* box = Numbered(new QCheckBox(one.text), one.number);
            box->setChecked(chosen & one.bit);
            connect(box, &QCheckBox::clicked, this, [this, box] { chooseCharacters(box); });
            m_characters.append(box);
            boxes->addWidget(box);
        }
        boxes->addStretch();

        m_length = Numbered(new QComboBox, lengthNumber);
        for (int count = lengthStep; count <= longestLength; count += lengthStep)
            m_length->addItem(QString::number(count));
        // storedLength() gives only multiples of 4 from 8 to 64, so the entry is in the list.
        m_length->setCurrentText(QString::number(storedLength()));
        // This signal comes only from the user's choice, so setting the stored length above
        // generates nothing.
        connect(m_length, &QComboBox::activated, this, [this] { generate(); });
        auto* label = new QLabel("パスワード文字の長さ(&L):");
        label->setBuddy(m_length);
        m_generate = Numbered(new QPushButton(Tr(Str::GeneratePasswordButton)), generateNumber);
        // Buttons in a dialog can answer to Enter by default, and this one could then replace the
        // password where the user meant OK.
        m_generate->setAutoDefault(false);
        // Keeps its place while its text changes.
        const QFontMetrics metrics = m_generate->fontMetrics();
        m_generate->setMinimumWidth(qMax(metrics.horizontalAdvance(Tr(Str::GeneratePasswordButton)),
                                         metrics.horizontalAdvance(Tr(Str::PasswordToClipboardButton))) +
                                    metrics.height() * 2);
        // One button does two things in turn: after generating it copies, and after copying it
        // generates again.
        connect(m_generate, &QPushButton::clicked, this, [this] { m_offersCopy ? copy() : generate(); });
        auto* row = new QHBoxLayout;
        row->addWidget(label);
        row->addWidget(m_length);
        row->addWidget(new QLabel("桁"));
        row->addStretch();
        row->addWidget(m_generate);

        auto* column = new QVBoxLayout(group);
        column->addLayout(boxes);
        column->addLayout(row);
        return group;
    }

    QWidget* methodChoice(const std::string& proposed) {
        auto* group = new QGroupBox("暗号化方法(&W)");
        auto* row = new QHBoxLayout(group);
        m_methods = new QButtonGroup(this);
        for (int at = 0; at < static_cast<int>(std::size(methods)); ++at) {
            const Method& one = methods[at];
            auto* button = Numbered(new QRadioButton(one.text), one.number);
            // The first button is checked to begin with, so an empty or unknown proposal means
            // ZipCrypto. A later match takes over, because the group allows one at a time: with
            // "AES256" the third button ends up checked.
            button->setChecked(at == 0 || proposed == one.name);
            m_methods->addButton(button, at);
            row->addWidget(button);
        }
        row->addStretch();
        return group;
    }

    QLayout* buttons() {
        m_ok = Numbered(new QPushButton("&OK", this), Button::Ok);
        auto* help = Numbered(new QPushButton("ヘルプ(&H)", this), helpButton);
        auto* cancel = Numbered(new QPushButton("キャンセル", this), Button::Cancel);
        connect(m_ok, &QPushButton::clicked, this, [this] { accept(); });
        connect(help, &QPushButton::clicked, this,
                [this] { ShowOnlineHelp(m_isZip ? "ENCRYPT.htm" : "ENCRYPT2.htm"); });
        connect(cancel, &QPushButton::clicked, this, [this] { reject(); });
        return ButtonRow({m_ok, help, cancel});
    }

    // Typing twice is needed only for masked text, so the second field is switched off while the
    // first can be read.
    void showText(bool readable) {
        for (QLineEdit* field : {m_field, m_confirm}) {
            field->setEchoMode(readable ? QLineEdit::Normal : QLineEdit::Password);
        }
        m_confirm->setEnabled(!readable);
        m_confirmLabel->setEnabled(!readable);
    }

    int characters() const {
        int chosen = 0;
        for (int at = 0; at < m_characters.size(); ++at) {
            if (m_characters[at]->isChecked()) chosen |= characterBoxes[at].bit;
        }
        return chosen;
    }
    int length() const { return m_length->currentText().toInt(); }

    // The last kind of character cannot be switched off.
    void chooseCharacters(QCheckBox* box) {
        // The click has already changed the box when this runs. If no kind is left, it is checked
        // again in code, which sends no clicked signal, so the password in the field stays.
        if (characters()) return generate();
        box->setChecked(true);
        QApplication::beep();
    }

    void generate() {
        m_generated = QString::fromStdString(GeneratePassword(characters(), length()));
        // Unmasking also spares the confirmation, which would otherwise have to repeat a text that
        // nobody has typed.
        m_readable->setChecked(true);
        m_field->setText(m_generated);
        m_field->selectAll();
        offerCopy(true);
    }

    void copy() {
        // Takes what is in the field now, including changes made by hand after generating.
        CopySecret(m_field->text());
        offerCopy(false);
        // The next Enter then accepts the dialog.
        m_ok->setFocus();
    }

    void offerCopy(bool copies) {
        m_offersCopy = copies;
        m_generate->setText(Tr(copies ? Str::PasswordToClipboardButton : Str::GeneratePasswordButton));
    }

    void refuse(const QString& text, QLineEdit* field) {
        AppMessageBox(text, Box::Warning, this);
        field->setFocus();
        field->selectAll();
    }

    // The limit of 255 bytes holds for all types, that of 128 for the AES methods of ZIP alone. A
    // password of 200 bytes passes with ZipCrypto or in a 7z archive and is refused with AES-256.
    bool isUsable() {
        const NewPassword typed = answer();
        const bool isAes = typed.method.starts_with("AES");
        if (typed.text.empty()) {
            refuse(Tr(Str::EnterPassword), m_field);
        } else if (typed.text.size() > longestOther) {
            refuse(Tr(Str::PasswordTooLong), m_field);
        } else if (isAes && typed.text.size() > longestAes) {
            // The message names the general limit, so the number in it is exchanged: 255 becomes
            // 128.
            refuse(Tr(Str::PasswordTooLong).replace(QString::number(longestOther), QString::number(longestAes)),
                   m_field);
        } else {
            return true;
        }
        return false;
    }

    // Whether other programs will manage it, or the user does without them.
    bool mayBeUnusual() {
        const NewPassword typed = answer();
        // Copied along into both fields it would stay unseen, and nobody would type it later.
        if (m_field->text() != m_field->text().trimmed() && !accepts("パスワードの前か後ろに空白が付いています。"))
            return false;
        const QString closed = "パスワードの ZIP 書庫は、%1のプログラムでは開けません。";
        // Concerns 100 to 128 bytes, since isUsable() has refused longer ones. The answer given
        // here is final, and the question about other letters is not asked as well.
        if (typed.method.starts_with("AES") && typed.text.size() > longestUsual)
            return accepts(QString("%1 バイトを超える").arg(longestUsual) + closed.arg("7-Zip など"));
        // Others turn these into the bytes of the system's code page.
        return !m_isZip || IsAscii(typed.text) ||
               accepts("日本語やアクセント付きの文字を含む" + closed.arg("Windows の多く"));
    }

    // Anything but Yes leads back to the field, and the dialog stays open.
    bool accepts(const QString& warning) {
        const QString question = warning + "\n\nこのパスワードを使いますか？";
        if (AppMessageBox(question, Box::YesNo | Box::Warning | Box::SecondDefault, this) == Button::Yes) return true;
        m_field->setFocus();
        return false;
    }

    // A mistyped password would lock the user out, so one that cannot be read is typed twice.
    bool isConfirmed() {
        // A password that was proposed by the caller needs the confirmation too while it is
        // masked, as the second field starts empty.
        if (m_readable->isChecked() || m_confirm->text() == m_field->text()) return true;
        const bool isEmpty = m_confirm->text().isEmpty();
        refuse(isEmpty ? Tr(Str::EnterPasswordAgain).trimmed() : Tr(Str::WrongPassword), m_confirm);
        return false;
    }

    bool isOnClipboard() const { return QApplication::clipboard()->text() == m_field->text(); }

    // Also when the user copied it with the keys.
    void markOnClipboard() const {
        // Puts the same text on the clipboard again, now with the hint and the mark. The mark is
        // this object's name and not one of the formats offered, so other programs do not receive
        // it.
        QMimeData* data = secretData(m_generated);
        data->setObjectName(generatedMark);
        QApplication::clipboard()->setMimeData(data);
    }

    // Nobody remembers a generated password, so it must be on the clipboard or with the password manager.
    bool isKept() {
        // A generated password that was edited afterwards counts as the user's own and needs no
        // copy.
        if (m_isManaged || m_field->text() != m_generated || isOnClipboard()) return true;
        constexpr int flags = Box::YesNo | Box::Warning | Box::SecondDefault;
        if (AppMessageBox(Str::PasswordNotOnClipboardQuestion, flags, this) == Button::Yes) return true;
        // Without a Yes the button offers copying again and gets the focus, so that pressing it
        // mends the matter.
        offerCopy(true);
        m_generate->setFocus();
        return false;
    }

    const bool m_isZip;
    // The pointers without a start value are set by the functions that build the rows, all of
    // which the constructor calls before it uses them.
    QLineEdit *m_field, *m_confirm;
    QLabel* m_confirmLabel;
    QCheckBox *m_readable, *m_names = nullptr;
    QList<QCheckBox*> m_characters;
    QComboBox* m_length;
    QPushButton *m_generate, *m_ok;
    // Stays null except for ZIP, so m_isZip has to be asked before it is used.
    QButtonGroup* m_methods = nullptr;
    TextPane* m_question;
    QString m_archiveLine, m_generated;
    // The first tells what a click on m_generate does, the second that the password manager will
    // keep the password.
    bool m_offersCopy = false, m_isManaged = false;
};

}  // namespace

std::optional<NewPassword> AskNewPassword(QWidget* owner, const std::string& archive, ArchiveTypeCode type,
                                          const NewPassword& proposed, size_t others) {
    // A password is generated only where the caller proposes none and the master key is held;
    // otherwise the field starts with the proposal or empty.
    const bool isManaged = proposed.text.empty() && ArcPasswords().HasMasterKey();
    const Shown<PasswordDialog> dialog(owner, archive, type, proposed, others);
    if (isManaged) dialog->proposeGenerated();
    if (dialog.ask(Button::Cancel) != Button::Ok) return std::nullopt;
    return dialog->answer();
}

std::optional<NewPassword> AskZipConversionPassword(QWidget* owner, const std::string& archives,
                                                    const std::string& method) {
    const bool isManaged = ArcPasswords().HasMasterKey();
    const Shown<PasswordDialog> dialog(owner, archives, ArchiveTypeCode::Zip, NewPassword{{}, method});
    // Comes before proposeGenerated(), which replaces the question set here by its own text; the
    // title of the conversion remains.
    dialog->askToConvert();
    if (isManaged) dialog->proposeGenerated();
    if (dialog.ask(Button::Cancel) != Button::Ok) return std::nullopt;
    return dialog->answer();
}

std::optional<std::string> AskOwnPassword(QWidget* owner, const std::string& archive) {
    // The unknown type brings neither methods nor the box for names, so the text is the whole
    // answer. Nothing is generated unasked, and for a generated password isKept() still looks at
    // the clipboard.
    const Shown<PasswordDialog> dialog(owner, archive, ArchiveTypeCode::Unknown, NewPassword());
    if (dialog.ask(Button::Cancel) != Button::Ok) return std::nullopt;
    return dialog->answer().text;
}

// Sets the hint but not the mark: that is added by accept(), so a password copied before a Cancel
// does not count as generated.
void CopySecret(const QString& text) {
    QApplication::clipboard()->setMimeData(secretData(text));
}

bool GeneratedPasswordIsOnClipboard() {
    // The clipboard may have no data to give, which counts as no. The mark also goes as soon as
    // something else is copied, since that brings an object of its own.
    const QMimeData* data = QApplication::clipboard()->mimeData();
    return data && data->objectName() == generatedMark;
}
