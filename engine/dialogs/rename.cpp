/*
 * Asks for another name for the last part of a path. AskRename shows a RenameDialog, which lets
 * itself be closed with OK only through accept() and a usable name, and then reads that name from
 * the field. The result is the bare name without its folder, and any other way out gives nothing.
 */
#include <QLineEdit>

#include "common/look/message_box.h"
#include "common/text/path_words.h"
#include "engine/dialogs/control_numbers.h"
#include "engine/dialogs/dialog.h"
#include "engine/dialogs/questions.h"

namespace {

class RenameDialog : public EngineDialog {
public:
    RenameDialog(QWidget* owner, const std::string& path, const std::string& why)
        : EngineDialog(owner, "ファイル名の入力"), m_old(ToQString(LastPart(path))) {
        const QString text =
            !why.empty() ? ToQString(why) : "名前を変更して展開します。\n下の名前と違う名前を指定してください。";
        addQuestion(Numbered(IconLabel("edit-rename", 32), RenameControl::Icon), new TextPane(text, 8));
        m_edit = Numbered(new QLineEdit(m_old), RenameControl::Name);
        DropLineBreaks(m_edit);
        m_edit->setMinimumWidth(m_edit->fontMetrics().lineSpacing() * 24);
        addField("ファイル名(&F):", m_edit);
        auto* ok = Numbered(new QPushButton("&OK", this), okButton);
        connect(ok, &QPushButton::clicked, this, [this] { accept(); });
        column->addLayout(ButtonRow({ok, addAnswer(CancelText(), cancelButton)}));
        column->setSizeConstraint(QLayout::SetFixedSize);
        m_edit->setFocus();
        // Only what stands before the last dot is selected, so typing keeps the extension: "b" in
        // "b.txt". A dot at the very start, as in ".profile", begins no extension, and the whole
        // name is selected.
        const qsizetype extension = m_old.lastIndexOf('.');
        m_edit->setSelection(0, static_cast<int>(extension > 0 ? extension : m_old.size()));
    }

    std::string name() const { return FromQString(m_edit->text()); }

    // An empty or unchanged name brings the old one back without a message; a forbidden one is
    // told and left to be corrected.
    void accept() override {
        const QString typed = m_edit->text();
        if (typed.isEmpty() || typed == m_old) {
            m_edit->setText(m_old);
        } else if (isName(typed)) {
            // The result must be the number that AskRename compares with; QDialog::accept() would
            // set its own.
            return done(okButton);
        } else {
            AppMessageBox(Str::NameHasForbiddenCharacters, Box::Error, this);
        }
        m_edit->setFocus();
        m_edit->selectAll();
    }

private:
    static bool isName(const QString& text) {
        return text != "." && text != ".." && !text.contains('/') && !text.contains(QChar(0));
    }

    QString m_old;
    QLineEdit* m_edit;
};

}  // namespace

std::optional<std::string> AskRename(QWidget* owner, const std::string& path, const std::string& why) {
    const Shown<RenameDialog> dialog(owner, path, why);
    if (dialog.ask(cancelButton) != okButton) return std::nullopt;
    return dialog->name();
}
