#include <QGridLayout>
#include <QLineEdit>
#include <QTreeWidget>
#include <QVBoxLayout>

#include "app/core/dates.h"
#include "app/dialogs/control_numbers.h"
#include "app/dialogs/name_menu.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

const std::pair<const char*, const char*> codes[] = {
    {"%Y", "世紀を付けた 10進数の年 *yyyy"},
    {"%y", "世紀なし、10進数値 (00-99)"},
    {"%m", "月 *mm (01-12)"},
    {"%d", "日 *dd (01-31)"},
    {"%e", "1桁の数字の前にスペースがある場合の月の通算日 (1-31)"},
    {"%H", "24時間形式の時間 (00-23)"},
    {"%I", "12時間形式の時間 (01-12)"},
    {"%M", "10進数としての分数 (00-59)"},
    {"%S", "10進数としての秒 (00-59)"},
    {"%p", "ロケールの午前/P.M. 表示 12時間制のインジケーター"},
    {"%a", "ロケールの曜日の省略名"},
    {"%A", "ロケールの完全な曜日名"},
    {"%b", "ロケールの省略形の月名"},
    {"%B", "ロケールの月の完全な名前"},
    {"%h", "月の省略名 (%b と等価)"},
    {"%F", "%Y-%m-%d と等価"},
    {"%D", "%m-%d-%y と等価"},
    {"%R", "%H%M と等価"},
    {"%T", "%H%M%S"},
    {"%r", "ロケールの12時間制時刻"},
    {"%c", "ロケールに合った日付と時刻の表記"},
    {"%x", "ロケールの日付表現"},
    {"%X", "ロケールの時刻表現"},
};

class DateFormatDialog : public QDialog {
public:
    explicit DateFormatDialog(QWidget* owner) : QDialog(owner) {
        setWindowTitle("日付の書式");
        m_pattern = Numbered(new QLineEdit(ToQString(GetDateFormatSetting(true))), DateFormatControl::Pattern);
        m_pattern->setMaxLength(127);
        m_date = Numbered(new QLabel(ToQString(DateForNames())), DateFormatControl::Example);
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
        grid->addWidget(makeCodes(), 3, 0, 1, 2);

        auto* show = Numbered(new QPushButton("確認", this), DateFormatControl::ShowExample);
        auto* help = Numbered(new QPushButton("ヘルプ(&H)", this), DateFormatControl::Help);
        auto* close = Numbered(new QPushButton("閉じる(&C)", this), DateFormatControl::Close);
        connect(show, &QPushButton::clicked, this, [this] { check(); });
        connect(help, &QPushButton::clicked, this, [this] { m_codes->setVisible(!m_codes->isVisible()); });
        connect(close, &QPushButton::clicked, this, &DateFormatDialog::accept);
        grid->addLayout(ButtonRow({show, help, close}), 4, 0, 1, 2);
        grid->setRowStretch(3, 1);
    }

protected:
    void accept() override {
        if (!check()) return;
        WriteProfileString({"Option", "DayForm2"}, FromQString(m_pattern->text()));
        QDialog::accept();
    }

private:
    // Help shows the codes; a double click or Enter puts one into the pattern.
    QWidget* makeCodes() {
        m_codes = new QTreeWidget;
        m_codes->setHeaderLabels({"コード", "説明"});
        m_codes->setRootIsDecorated(false);
        for (const auto& [code, meaning] : codes) new QTreeWidgetItem(m_codes, {code, meaning});
        m_codes->setMinimumSize(26 * fontMetrics().lineSpacing(), 12 * fontMetrics().lineSpacing());
        m_codes->setVisible(false);
        connect(m_codes, &QTreeWidget::itemActivated, this, [this](const QTreeWidgetItem* item) {
            m_pattern->insert(item->text(0));
            m_pattern->setFocus();
        });
        return m_codes;
    }

    // Shows the date; false when the pattern cannot be used.
    bool check() {
        const std::string date = FormatDateByPattern(FromQString(m_pattern->text()), std::time(nullptr));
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
    QTreeWidget* m_codes;
};

}  // namespace

bool DateFormatDlgProc(QWidget* owner) {
    return Shown<DateFormatDialog>(owner).ask(QDialog::Rejected) == QDialog::Accepted;
}
