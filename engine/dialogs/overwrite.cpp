/*
 * Asks what to do with a file whose target already exists, and shows size, time and icon for both
 * sides. Each button carries an OverwriteAnswer, which choose makes the dialog's result and
 * AskOverwrite translates into a ZelborAnswer. The caller's newName does two things: if it is
 * null, no renaming is offered, and otherwise it receives the name that the user enters.
 */
#include <QGridLayout>
#include <QMimeDatabase>

#include "common/files/times.h"
#include "common/look/message_box.h"
#include "common/look/seen_first.h"
#include "common/text/sizes.h"
#include "engine/dialogs/control_numbers.h"
#include "engine/dialogs/dialog.h"
#include "engine/dialogs/questions.h"

namespace {

// The answers have fixed numbers, which callers compare with.
enum class OverwriteAnswer { Overwrite = 1, Skip = 2, All = 5, Cancel = 7, RenameAll = 9, NewerOnly = 10, Rename = 11 };

// An item without a known time gets the line with its size only.
std::string describe(const ZelborItem& item) {
    const std::string size = FormatThousands(item.size) + " " + GetText(Str::BytesUnit);
    if (item.writeTime == NoTime) return size;
    return size + "\n" + FormatDateTimeText(item.writeTime, "%Y/%m/%d (%a) %H:%M:%S");
}

// Goes by the extension alone, so the file need not exist or be read. If the theme lacks the exact
// icon, the general one for the type is tried, then "unknown".
QIcon fileIcon(const QString& name) {
    const QMimeType type = QMimeDatabase().mimeTypeForFile(name, QMimeDatabase::MatchExtension);
    return QIcon::fromTheme(type.iconName(), QIcon::fromTheme(type.genericIconName(), QIcon::fromTheme("unknown")));
}

class OverwriteDialog : public EngineDialog {
public:
    OverwriteDialog(QWidget* owner, const ZelborItem& there, const ZelborItem& coming, std::string* newName,
                    const std::string& wanted)
        : EngineDialog(owner, "ファイル上書きの確認"), m_path(coming.path), m_newName(newName) {
        const QString name = ToQString(there.path);
        // A text from the caller comes first. Without one, newName tells the cases apart: where
        // renaming is possible the text speaks of extracting, else of compressing.
        const QString question = !wanted.empty() ? ToQString(wanted)
                                 : newName ? QString("展開先には既に '%1' のファイルが存在します。").arg(name)
                                           : Tr(Str::CompressTargetExists, there.path);
        // m_question has to be set before the first addFile, which makes it the buddy of the
        // facts.
        addQuestion(Numbered(IconLabel("dialog-question"), OverwriteControl::Icon),
                    m_question = Numbered(new TextPane(question, 8), OverwriteControl::Question));
        addFile("現在のファイル", name, there, OverwriteControl::ThereIcon, OverwriteControl::ThereFacts);
        // By the seconds that stand below: a disk keeps finer times than an archive of the same file.
        const bool isOlder = coming.writeTime != NoTime && there.writeTime != NoTime &&
                             ToTimespec(coming.writeTime).tv_sec < ToTimespec(there.writeTime).tv_sec;
        // With 100.9 seconds there and 100.2 coming, both count as 100, so the coming file is not
        // called older.
        addFile(isOlder ? "に古い次のファイルを上書きしますか？" : "に新しい次のファイルを上書きしますか？", name,
                coming, OverwriteControl::ComingIcon, OverwriteControl::ComingFacts);
        addButtons();
        column->setSizeConstraint(QLayout::SetFixedSize);
        LetBeSeenFirst(this);
    }

private:
    void addFile(const QString& heading, const QString& name, const ZelborItem& item, int iconNumber, int textNumber) {
        auto* file = new QGridLayout;
        file->setHorizontalSpacing(12);
        file->setVerticalSpacing(8);
        auto* icon = Numbered(new QLabel, iconNumber);
        // The pixmap has as many pixels as the screen's scale asks for, while the label stays at
        // 32 by 32 logical units.
        icon->setPixmap(fileIcon(name).pixmap(QSize(32, 32), icon->devicePixelRatio()));
        icon->setFixedSize(32, 32);
        file->addWidget(new QLabel(heading), 0, 0, 1, 2);
        file->addWidget(icon, 1, 0, Qt::AlignTop);
        auto* facts = Numbered(new QLabel(ToQString(describe(item))), textNumber);
        facts->setBuddy(m_question);  // with which screen readers read it, and then not once more by itself
        file->addWidget(facts, 1, 1);
        file->setColumnStretch(1, 1);
        column->addLayout(file);
    }

    void addButtons() {
        auto* grid = new QGridLayout;
        grid->setSpacing(8);
        // number only names the control, and answer is what the dialog returns. The two must not
        // be mixed up: the button for No has the number 7 and returns Skip, which is 2, while 7 as
        // an answer means Cancel.
        const auto add = [&](const char* text, int number, OverwriteAnswer answer, int row, int place) {
            auto* button = Numbered(new QPushButton(text, this), number);
            connect(button, &QPushButton::clicked, this, [this, answer] { choose(answer); });
            grid->addWidget(button, row, place);
            return button;
        };
        using enum OverwriteAnswer;
        add("はい(&Y)", 6, Overwrite, 0, 0);
        QPushButton* no = add("いいえ(&N)", 7, Skip, 0, 1);
        add("全て上書き(&A)", OverwriteControl::All, All, 0, 2);
        add("新しいもののみ(&U)", OverwriteControl::NewerOnly, NewerOnly, 0, 3);
        if (m_newName) {
            add("名前を変更して展開(&H)", OverwriteControl::Rename, Rename, 1, 0);
            add("自動的にリネーム(&R)", OverwriteControl::RenameAll, RenameAll, 1, 1);
        }
        // Without renaming there is no second row, and Cancel becomes the fifth button of the
        // first.
        add("キャンセル(&C)", OverwriteControl::Cancel, Cancel, m_newName ? 1 : 0, m_newName ? 3 : 4);
        // A hasty Enter thus overwrites nothing.
        no->setDefault(true);
        no->setFocus();
        column->addLayout(grid);
    }

    // Rename is the one answer that needs a second question. The new name is written before done,
    // so it is there when the caller sees the answer. m_newName cannot be null here, because the
    // Rename button exists only if it is set.
    void choose(OverwriteAnswer answer) {
        if (answer == OverwriteAnswer::Rename) {
            const std::optional<std::string> other = AskRename(this, m_path);
            if (!other) return;  // the question stays open
            *m_newName = *other;
        }
        done(static_cast<int>(answer));
    }

    std::string m_path;
    // Belongs to the caller and must outlive the dialog. May be null.
    std::string* m_newName;
    TextPane* m_question;
};

}  // namespace

ZelborAnswer AskOverwrite(QWidget* owner, const ZelborItem& there, const ZelborItem& coming, std::string* newName,
                          const std::string& question) {
    // After any answer but Rename the caller finds it empty, whatever it held before.
    if (newName) newName->clear();
    const Shown<OverwriteDialog> dialog(owner, there, coming, newName, question);
    switch (static_cast<OverwriteAnswer>(dialog.ask(static_cast<int>(OverwriteAnswer::Cancel)))) {
        case OverwriteAnswer::Overwrite:
            return ZelborYes;
        case OverwriteAnswer::Skip:
            return ZelborNo;
        case OverwriteAnswer::All:
            return ZelborAll;
        case OverwriteAnswer::NewerOnly:
            return ZelborNewer;
        case OverwriteAnswer::Rename:
            return ZelborRename;
        case OverwriteAnswer::RenameAll:
            return ZelborRenameAll;
        // Takes Cancel and every number without a case of its own, so an unexpected result never
        // overwrites a file.
        default:
            return ZelborCancel;
    }
}
