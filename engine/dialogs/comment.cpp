/*
 * Shows the comment of an archive in a text field, either to edit or only to read. AskComment
 * returns the new text, or nullopt if the dialog ends without OK, while ShowComment runs the same
 * dialog with a read-only field and drops the answer. OK passes through accept, which empties
 * blank comments and cuts those that are too long before it closes the dialog.
 */
#include <QPlainTextEdit>

#include "common/look/message_box.h"
#include "engine/dialogs/control_numbers.h"
#include "engine/dialogs/dialog.h"
#include "engine/dialogs/questions.h"

namespace {

class CommentDialog : public EngineDialog {
public:
    CommentDialog(QWidget* owner, const QString& title, const std::string& text, size_t longest, bool mayChange)
        : EngineDialog(owner, title), m_longest(longest) {
        m_edit = Numbered(new QPlainTextEdit(ToQString(text)), CommentControl::Text);
        m_edit->setReadOnly(!mayChange);
        // Tab then leads on to the buttons instead of being typed into the comment.
        m_edit->setTabChangesFocus(true);
        m_edit->setAccessibleName(title);
        column->addWidget(m_edit, 1);

        auto* ok = Numbered(new QPushButton("&OK", this), okButton);
        connect(ok, &QPushButton::clicked, this, [this] { accept(); });
        column->addLayout(mayChange ? ButtonRow({ok, addAnswer(CancelText(), cancelButton)}) : ButtonRow({ok}));
        const int line = fontMetrics().lineSpacing();
        resize(line * 30, line * 18);
        KeepDialogPlace(this, {"Zelbor\\CommentDlgSize", "Place"});
        (mayChange ? static_cast<QWidget*>(m_edit) : ok)->setFocus();
    }

    std::string comment() const { return FromQString(m_edit->toPlainText()); }

    void accept() override {
        const std::string text = comment();
        // A text of nothing but line ends and spaces counts as no comment, so comment() returns an
        // empty string afterwards.
        if (text.find_first_not_of("\r\n ") == std::string::npos) {
            m_edit->clear();
        } else if (!m_edit->isReadOnly() && text.size() > m_longest) {
            // The limit counts bytes, not characters. Any answer but Yes leaves the dialog open
            // with the text untouched.
            const QString question = Tr(Str::CommentTooLongCutIt, m_longest, m_longest);
            if (AppMessageBox(question, Box::YesNo | Box::Warning | Box::SecondDefault, this) != Button::Yes)
                return m_edit->setFocus();
            size_t end = m_longest;  // never within a character
            while (end > 0 && (text[end] & 0xC0) == 0x80) --end;
            // With a limit of 4, "ab" and a character of three bytes make 5 bytes. end goes from 4
            // over 3 to 2, the character's first byte, and "ab" remains.
            m_edit->setPlainText(ToQString(std::string_view(text).substr(0, end)));
        }
        done(okButton);
    }

private:
    size_t m_longest;
    QPlainTextEdit* m_edit;
};

}  // namespace

std::optional<std::string> AskComment(QWidget* owner, const std::string& archive, const std::string& old,
                                      size_t longest) {
    const QString title = archive.empty() ? Tr(Str::AddOrEditComment) : Tr(Str::AddEditCommentOf, archive);
    const Shown<CommentDialog> dialog(owner, title, old, longest, true);
    // The text field changes line ends and some blanks: who has only read the comment gives it back as it was.
    const std::string shown = dialog->comment();
    if (dialog.ask(cancelButton) != okButton) return std::nullopt;
    const std::string left = dialog->comment();
    // An old "a\r\nb" reads "a\nb" in the field. If it still does after OK, the caller gets
    // "a\r\nb" back and sees no change.
    return left == shown ? old : left;
}

void ShowComment(QWidget* owner, const std::string& archive, const std::string& comment) {
    const QString title = "書庫にコメントがあります";
    Shown<CommentDialog>(owner, archive.empty() ? title : title + " - " + ToQString(archive), comment, comment.size(),
                         false)
        .ask(cancelButton);
}
