/*
 * Asks one of two questions to be confirmed and can remember not to ask it again. ConfirmDlgProc
 * picks the question by whether a file is named, and ConfirmDialog closes with the number of the
 * button pressed. The same distinction then decides which setting takes the tick.
 */
#include "app/core/confirm_dialog.h"

#include <QCheckBox>
#include <QStyle>
#include <QVBoxLayout>

#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

class ConfirmDialog : public QDialog {
public:
    ConfirmDialog(QWidget* owner, const QString& question) : QDialog(owner) {
        setWindowTitle("確認");
        setAccessibleDescription(question);
        notAgain = Numbered(new QCheckBox("次回からこのメッセージを表示しない"), 1094);
        auto* text = new QHBoxLayout;
        text->setSpacing(16);
        text->addWidget(IconLabel("dialog-question"), 0, Qt::AlignTop);
        text->addWidget(new TextPane(question), 1);
        auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル", this), Button::Cancel);
        connect(ok, &QPushButton::clicked, this, [this] { done(Button::Ok); });
        connect(cancel, &QPushButton::clicked, this, [this] { done(Button::Cancel); });
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(20, 16, 20, 16);
        layout->setSpacing(14);
        layout->addLayout(text);
        layout->addWidget(notAgain);
        layout->addLayout(ButtonRow({ok, cancel}));
        // The Enter that opened an entry may still be held.
        cancel->setDefault(true);
        // An Enter that arrives now presses Cancel, so nothing is run or cleared by accident.
        cancel->setFocus();
    }
    QCheckBox* notAgain;
};

}  // namespace

int ConfirmDlgProc(QWidget* owner, const std::string& file) {
    const bool runs = !file.empty();
    const QString question =
        runs ? Tr(Str::RunUnsignedProgramQuestion) + "\n\n" + ToQString(file) : "解凍先フォルダの履歴を消去します。";
    const Shown<ConfirmDialog> dialog(owner, question);
    const int answer = dialog.ask(Button::Cancel);
    // A tick counts only together with OK. Stored after a Cancel, it would silence the question
    // for something the user has just refused.
    if (answer == Button::Ok && dialog->notAgain->isChecked()) {
        WriteProfileInt(runs ? Setting("Option", "ExecuteMsg") : Setting("Option", "HistDelMsg"), 1);
    }
    return answer;
}
