/*
 * Asks the user before a connection is made and before an offer is downloaded. Both questions
 * build an UpdateQuestion: the constructor puts in the text, then addBox and addButtons append to
 * the same column, so the order of the calls is the order on the screen. Ticked boxes go to the
 * profile, though at different moments in the two questions.
 */
#include "app/tools/update/update_questions.h"

#include <QCheckBox>
#include <QDesktopServices>
#include <QUrl>

#include "app/core/show_options.h"
#include "app/dialogs/log_window.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "engine/dialogs/dialog.h"

namespace {

namespace Number = UpdateQuestionControl;

// A question with a box, two answers, and a third button that leaves it open.
class UpdateQuestion : public EngineDialog {
public:
    UpdateQuestion(QWidget* owner, const QString& title, const QString& text) : EngineDialog(owner, title) {
        setAccessibleDescription(text);
        addQuestion(IconLabel("dialog-question"), new TextPane(text));
        column->setSizeConstraint(QLayout::SetFixedSize);
    }

    QCheckBox* addBox(int number, const QString& text) {
        auto* box = Numbered(new QCheckBox(text), number);
        column->addWidget(box);
        return box;
    }

    void addButtons(const QString& yes, const QString& no, int number, const QString& text,
                    const std::function<void(QWidget*)>& action) {
        QPushButton *ok = addAnswer(yes, Button::Ok), *cancel = addAnswer(no, Button::Cancel);
        auto* third = Numbered(new QPushButton(text, this), number);
        // Passes the dialog itself, so that a window opened by the action can belong to the
        // question and not to the window behind it.
        connect(third, &QPushButton::clicked, this, [this, action] { action(this); });
        column->addLayout(ButtonRow({ok, cancel, third}));
        ok->setFocus();
    }
};

void showNotes(QWidget* owner, const UpdateModule& module, const UpdateOffer& offer) {
    if (offer.isProgram()) {
        const char* page = offer.kind == UpdateOffer::Beta ? "kavoro/beta64.htm" : "kavoro/kavoro.htm";
        QDesktopServices::openUrl(QUrl(ToQString("https://" + WebFolder() + page)));
        return;
    }
    constexpr int room = 1 << 16;
    // The notes lie beside the package: for "site/dir/a.zip" the text is sought at
    // "site/dir/fix64.txt".
    const std::string location = offer.location.substr(0, offer.location.rfind('/')) +
                                 (offer.kind == UpdateOffer::Ftp ? "/fix_ftp64.txt" : "/fix64.txt");
    std::string notes(room, 0);
    module.notes(owner, location.c_str(), notes.data(), room);
    // The buffer starts as zeros, so if nothing was written the text becomes empty here and no
    // window opens.
    notes.resize(notes.find('\0'));
    std::erase(notes, '\r');
    if (!notes.empty())
        ShowLogWindow(owner,
                      {IsValidUtf8(notes) ? notes : DecodeText(notes, TextCoding::Old), LogWindowType::UpdateNotes});
}

}  // namespace

bool AskToConnect(QWidget* owner) {
    const Shown<UpdateQuestion> dialog(owner, "インターネット接続の確認", Tr(Str::ConnectToWebSiteQuestion));
    const QCheckBox* box = dialog->addBox(Number::DoNotAskAgain, "次回からこのメッセージを表示しない(&N)");
    dialog->addButtons("&OK", CancelText(), Number::ConnectionSettings, "接続設定(&F)...",
                       [](QWidget* question) { ShowOptions(question, OptionsPage::Update, OptionsPage::ForUpdates); });
    if (dialog.ask(Button::Cancel) != Button::Ok) return false;
    // Reached after OK alone; a box ticked before Cancel changes nothing.
    if (box->isChecked()) WriteProfileInt({"Freshkit", "NotShowConnectDlg"}, 1);
    return true;
}

bool AskToDownload(QWidget* owner, const UpdateModule& module, const UpdateOffer& offer, bool atStartUp) {
    const Shown<UpdateQuestion> dialog(owner, "Kavoro", offer.question());
    if (atStartUp) {
        const QCheckBox* box =
            dialog->addBox(Number::NoCheckAtStart, "次回から起動時に最新版モジュールの自動チェックをしない(&A)");
        // Writes at each click, so the choice holds whichever answer follows. The box says no
        // where the setting says yes: ticked stores 0, cleared stores 1.
        QObject::connect(box, &QCheckBox::toggled, [](bool off) {
            WriteProfileInt({"Option", "CheckLatestVersion"}, !off);
        });
    }
    // The action keeps references to module and offer; they hold because the question is answered
    // before this function returns.
    dialog->addButtons(Tr(Str::UpdateAutomaticallyButton), "いいえ(&N)", Number::Notes, "修正内容の確認(&F)...",
                       [&](QWidget* question) { showNotes(question, module, offer); });
    return dialog.ask(Button::Cancel) == Button::Ok;
}
