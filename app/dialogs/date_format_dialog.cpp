/*
 * Lets the user edit the pattern by which dates are written, try it on the present time and store
 * it in the profile. DateFormatDlgProc shows the dialog and tells its caller whether it was
 * accepted. The try-out button and the closing button both go through check, so a pattern that it
 * refuses never gets stored from here. The help button lists the known codes in a log window and
 * changes nothing.
 */
#include <QGridLayout>
#include <QLineEdit>

#include "app/core/dates.h"
#include "app/dialogs/control_numbers.h"
#include "app/dialogs/log_window.h"
#include "app/dialogs/name_menu.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

// Only showCodes reads these rows: they explain the codes but do not carry them out, so a new row
// does not make a new code work.
constexpr struct {
    const char *code, *japanese, *english;
} codes[] = {
    {"%a", "ロケールの曜日の省略名", "Abbreviated weekday name in the locale"},
    {"%A", "ロケールの完全な曜日名", "Full weekday name in the locale"},
    {"%b", "ロケールの省略形の月名", "Abbreviated month name in the locale"},
    {"%B", "ロケールの月の完全な名前", "Full month name in the locale"},
    {"%c", "ロケールに合った日付と時刻の表記", "Date and time representation appropriate for locale"},
    {"%d", "日 *dd (01-31)", "Day of month as a decimal number *dd (01 - 31)"},
    {"%D", "%m-%d-%y と等価", "Equivalent to %m-%d-%y"},
    {"%e", "1桁の数字の前にスペースがある場合の月の通算日 (1-31)",
     "Day of month as a decimal number (1 - 31), where single digits are preceded by a space"},
    {"%F", "%Y-%m-%d と等価", "Equivalent to %Y-%m-%d"},
    {"%h", "月の省略名 (%b と等価)", "Abbreviated month name (equivalent to %b)"},
    {"%H", "24時間形式の時間 (00-23)", "Hour in 24-hour format (00 - 23)"},
    {"%I", "12時間形式の時間 (01-12)", "Hour in 12-hour format (01 - 12)"},
    {"%m", "月 *mm (01-12)", "Month as a decimal number *mm (01 - 12)"},
    {"%M", "10進数としての分数 (00-59)", "Minute as a decimal number (00 - 59)"},
    {"%p", "ロケールの午前/P.M. 表示 12時間制のインジケーター", "The locale's A.M./P.M. indicator for 12-hour clock"},
    {"%r", "ロケールの12時間制時刻", "The locale's 12-hour clock time"},
    {"%R", "%H%M と等価", "Equivalent to %H%M"},
    {"%S", "10進数としての秒 (00-59)", "Second as a decimal number (00 - 59)"},
    {"%T", "%H%M%S", "Equivalent to %H%M%S"},
    {"%x", "ロケールの日付表現", "Date representation for the locale"},
    {"%X", "ロケールの時刻表現", "Time representation for the locale"},
    {"%y", "世紀なし、10進数値 (00-99)", "Year without century, as decimal number (00 - 99)"},
    {"%Y", "世紀を付けた 10進数の年 *yyyy", "Year with century, as decimal number *yyyy"},
};

void showCodes(QWidget* owner) {
    QString text = "Replacement string\n\n";
    // A tab parts the code from its meaning. The QString around the code makes + join texts, which
    // it cannot do with two plain char pointers.
    for (const auto& one : codes)
        text += QString(one.code) + "\t" + (GetUiLanguage() ? one.japanese : one.english) + "\n";
    ShowLogWindow(owner, {.text = FromQString(text), .type = LogWindowType::DateHelp});
}

class DateFormatDialog : public QDialog {
public:
    explicit DateFormatDialog(QWidget* owner) : QDialog(owner) {
        setWindowTitle("日付の書式");
        m_pattern = Numbered(new QLineEdit(ToQString(GetDateFormatSetting(true))), DateFormatControl::Pattern);
        // The limit also cuts a stored pattern that is longer than 127 characters, as the text is
        // already in the field.
        m_pattern->setMaxLength(127);
        m_date = Numbered(new QLabel(ToQString(DateForNames())), DateFormatControl::Example);
        // Without this QLabel would guess from the text whether it is rich text; literal parts of
        // a pattern have to appear as they are.
        m_date->setTextFormat(Qt::PlainText);
        m_date->setTextInteractionFlags(Qt::TextSelectableByMouse);
        auto* label = new QLabel("書式(&F):");
        label->setBuddy(m_pattern);

        auto* grid = new QGridLayout(this);
        grid->setContentsMargins(16, 14, 16, 14);
        grid->setSpacing(10);
        grid->addWidget(label, 0, 0);
        grid->addWidget(m_pattern, 0, 1);
        grid->addWidget(m_date, 1, 1);
        grid->addWidget(new QLabel("例: %Y-%m-%d %H%M%S %a (2025-01-01 123206 Fri)"), 2, 0, 1, 2);

        auto* show = Numbered(new QPushButton("確認", this), DateFormatControl::ShowExample);
        auto* help = Numbered(new QPushButton("ヘルプ(&H)", this), DateFormatControl::Help);
        auto* close = Numbered(new QPushButton("閉じる(&C)", this), DateFormatControl::Close);
        connect(show, &QPushButton::clicked, this, [this] { check(); });
        connect(help, &QPushButton::clicked, this, [this] { showCodes(this); });
        // Closing by this button stores the pattern. Escape goes to reject instead and leaves the
        // setting as it was.
        connect(close, &QPushButton::clicked, this, &DateFormatDialog::accept);
        grid->addLayout(ButtonRow({show, help, close}), 4, 0, 1, 2);
        // Row 3 is empty and takes the spare height, which keeps the buttons at the lower edge.
        grid->setRowStretch(3, 1);
    }

protected:
    // While check fails the dialog stays open and nothing is written.
    void accept() override {
        if (!check()) return;
        WriteProfileString({"Option", "DayForm2"}, FromQString(m_pattern->text()));
        QDialog::accept();
    }

private:
    // Shows the date; false when the pattern cannot be used.
    bool check() {
        // The finished date is judged, not the pattern, since a code can bring in a forbidden
        // character by itself. At half past nine "%H-%M" gives "09-30" and passes, while "%H:%M"
        // gives "09:30" and is refused for its colon.
        const std::string date = FormatDateByPattern(FromQString(m_pattern->text()), std::time(nullptr));
        // An empty date is refused without a message, and the last date shown stays.
        if (date.empty()) return false;
        if (date.find_first_of("\\:*?\"<>|") != date.npos) {
            AppMessageBox(Str::NameForbiddenCharacters, Box::Error, this);
            return false;
        }
        m_date->setText(ToQString(date));
        return true;
    }

    QLineEdit* m_pattern;
    QLabel* m_date;
};

}  // namespace

// True means that a pattern was stored, upon which OnNameMenu rebuilds a name that has a mode.
bool DateFormatDlgProc(QWidget* owner) {
    return Shown<DateFormatDialog>(owner).ask(QDialog::Rejected) == QDialog::Accepted;
}
