/*
 * Asks the user for a login or about overwriting a file, and puts file times and kinds into words
 * for the dialogs. Each question has a dialog class private to this code and a function that shows
 * it and turns its outcome into a plain result. The login dialog closes with OK once both fields
 * are filled, and its texts are then copied out. The overwrite dialog closes with the number of
 * the pressed button, which is mapped to an answer.
 */
#include "ftp/dialogs/questions.h"

#include <QFormLayout>
#include <QLineEdit>
#include <QMimeDatabase>
#include <QVBoxLayout>
#include <ctime>

#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/seen_first.h"
#include "common/text/path_words.h"
#include "common/text/sizes.h"
#include "ftp/client/remote_path.h"

namespace {

class LoginDialog : public QDialog {
public:
    LoginDialog(QWidget* owner, const std::string& user, const std::string& password, const std::string& why)
        : QDialog(owner),
          m_user(Numbered(new QLineEdit(ToQString(user)), LoginControl::User)),
          m_password(Numbered(PasswordField(ToQString(password)), LoginControl::Password)) {
        setWindowTitle(Tr(Str::UserAuthentication));
        m_user->setMinimumWidth(LetterWidth(fontMetrics()) * 36);
        auto* fields = new QFormLayout;
        fields->addRow("ユーザ名(&U):", m_user);
        fields->addRow("パスワード(&P):", m_password);
        auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル(&C)", this), Button::Cancel);
        // OK goes through check() and not straight to accept(), so an accepted dialog has both
        // fields filled.
        connect(ok, &QPushButton::clicked, this, &LoginDialog::check);
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        auto* layout = new QVBoxLayout(this);
        layout->setSpacing(12);
        if (!why.empty()) layout->addWidget(new TextPane(ToQString(why)));
        layout->addLayout(fields);
        layout->addLayout(ButtonRow({ok, cancel}));
        // Typing then replaces the old password instead of adding to it.
        m_password->selectAll();
        (user.empty() ? m_user : m_password)->setFocus();
    }

    std::string user() const { return FromQString(m_user->text()); }
    std::string password() const { return FromQString(m_password->text()); }

private:
    // When a field is empty the message appears over the dialog, which stays open with what was
    // typed.
    void check() {
        if (user().empty() || password().empty())
            AppMessageBox(Str::EnterUserNameAndPassword, Box::Error, this);
        else
            accept();
    }

    QLineEdit *m_user, *m_password;
};

class OverwriteDialog : public QDialog {
public:
    OverwriteDialog(QWidget* owner, TransferWay way, const ZelborItem& there, const ZelborItem& coming)
        : QDialog(owner) {
        setWindowTitle("ファイル上書きの確認");
        const std::string name = LastPart(std::string(there.path));
        const bool isUpload = way == TransferWay::Upload;
        const QString question = QString(isUpload ? "アップロード先には既に '%1' のファイルが存在します。"
                                                  : "ダウンロード先には既に '%1' のファイルが存在します。")
                                     .arg(WithoutTurns(ToQString(name)));
        // Gives assistive tools the question as the description of the dialog itself, not just as
        // text inside it.
        setAccessibleDescription(question);
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(20, 16, 20, 16);
        layout->setSpacing(10);
        layout->addWidget(Numbered(new TextPane(question), OverwriteControl::Question));
        // One icon serves both rows, because the two files go by the same name. It is always
        // looked up as a file, not a folder.
        const QString icon = FileKindOf(name, false).icon;
        layout->addWidget(new QLabel("現在のファイル"));
        layout->addLayout(facts(icon, there, OverwriteControl::There));
        layout->addWidget(new QLabel("を次のファイルで上書きしますか？"));
        layout->addLayout(facts(icon, coming, OverwriteControl::Coming));
        layout->addLayout(ButtonRow({button("はい(&Y)", Button::Yes), button("いいえ(&N)", Button::No),
                                     button("全て上書き(&A)", OverwriteControl::All),
                                     button("新しいもののみ(&U)", OverwriteControl::Newer),
                                     button("キャンセル(&C)", OverwriteControl::Cancel)}));
        LetBeSeenFirst(this);
    }

private:
    // When the time is unknown LongTimeText gives nothing, and the second line of the label stays
    // empty.
    static QLayout* facts(const QString& icon, const ZelborItem& item, int number) {
        const QString text = ToQString(FormatThousands(item.size)) + " バイト\n" + LongTimeText(item.writeTime);
        auto* row = new QHBoxLayout;
        row->addSpacing(16);
        row->addWidget(IconLabel(icon, 32));
        row->addWidget(Numbered(new QLabel(text), number), 1);
        return row;
    }

    // The number serves both to identify the button and as the result of the dialog. It must be
    // unique among the buttons and must not be 0, which is what QDialog gives for Esc.
    QPushButton* button(const QString& text, int number) {
        auto* made = Numbered(new QPushButton(text, this), number);
        connect(made, &QPushButton::clicked, this, [this, number] { done(number); });
        return made;
    }
};

}  // namespace

// The two strings are the first contents of the fields and also take the result. After a cancel
// they are left as they were.
bool ShowLoginDialog(QWidget* owner, std::string& user, std::string& password, const std::string& why) {
    const Shown<LoginDialog> dialog(owner, user, password, why);
    if (dialog.ask(QDialog::Rejected) != QDialog::Accepted) return false;
    user = dialog->user();
    password = dialog->password();
    return true;
}

ZelborAnswer AskSiteOverwrite(QWidget* owner, TransferWay way, const ZelborItem& there, const ZelborItem& coming) {
    switch (Shown<OverwriteDialog>(owner, way, there, coming).ask(OverwriteControl::Cancel)) {
        case Button::Yes:
            return ZelborYes;
        case Button::No:
            return ZelborNo;
        case OverwriteControl::All:
            return ZelborAll;
        case OverwriteControl::Newer:
            return ZelborNewer;
        // Takes in the Cancel button and also Esc or closing the window, so leaving without a
        // choice does not overwrite anything.
        default:
            return ZelborCancel;
    }
}

// The text is in the local time zone. It is empty for NoTime and for a time that localtime_r
// cannot express, such as a year too large for its field.
QString LongTimeText(FileTime time) {
    const time_t seconds = ToTimespec(time).tv_sec;
    tm local{};
    if (time == NoTime || !localtime_r(&seconds, &local)) return {};
    // The fields of tm count years from 1900 and months from 0: tm_year 124 and tm_mon 0 become
    // 2024 and 1.
    return Tr(Str::DateTimeFormat, local.tm_year + 1900, local.tm_mon + 1, local.tm_mday,
              FormatDateTimeText(time, "%a"), local.tm_hour, local.tm_min, local.tm_sec);
}

FileKind FileKindOf(const std::string& name, bool isFolder) {
    if (isFolder) return {Tr(Str::FolderTypeName), "folder"};
    // Goes by the name alone and does not open anything, since the file may exist just on the
    // server and not under that name here.
    const QMimeType type = QMimeDatabase().mimeTypeForFile(ToQString(name), QMimeDatabase::MatchExtension);
    // The default type means that the extension told nothing, so a general word is used in place
    // of the type's own description.
    if (type.isDefault()) return {Tr(Str::FileTypeWord), "unknown"};
    // Icon themes do not cover every type, so the generic icon of its group, such as the one for
    // text, stands in.
    return {type.comment(), QIcon::hasThemeIcon(type.iconName()) ? type.iconName() : type.genericIconName()};
}
