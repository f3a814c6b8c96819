/*
 * Lets the user pick new creation and modification times, and checks whether a time fits the form
 * in which the archive stores it. Each of the two times has a tick box with a date and a time
 * field; an unticked box means that the time is kept. The dialog itself does not check ranges: the
 * caller takes the chosen times and passes them to CheckTimeRange with the entry's kind of time.
 */
#include "app/tools/properties/time_dialog.h"

#include <QCheckBox>
#include <QDateTimeEdit>
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>
#include <QVBoxLayout>

#include "app/tools/properties/page_parts.h"
#include "app/views/columns.h"
#include "app/widgets/date_typing.h"
#include "common/look/controls.h"
#include "common/look/look.h"
#include "common/look/message_box.h"

namespace {

constexpr int iconNumber = 1171, nameNumber = 1733, helpButton = 1800;
constexpr int64_t dosTimeEnd = 4'354'786'799, unixTimeEnd = 2'147'483'647;  // seconds; the first that do not fit
// The date is the upper half: day in bits 0 to 4, month from bit 5, years since 1980 from bit 9.
// Month 1 and day 1 give 33, and the lower half, the time, is 0.
constexpr uint32_t firstDosTime = (1 << 5 | 1) << 16;                       // 1980-01-01 00:00:00
constexpr int firstYear = 1678, lastYear = 2261;                            // what a FileTime holds

QString formatText(const EntryFacts& facts) {
    if (facts.timeKind == TimeWindows) return " FILETIME (64bit)";
    if (facts.timeKind == TimeDos) return " DosTime (32bit)";
    // ZIP entries with a Unix time carry a DOS time in their header as well, so both forms are
    // named.
    return facts.archiveType == ArchiveTypeCode::Zip ? " UnixTime (32bit),  DosTime (32bit)" : " UnixTime (32bit)";
}

// Empty: it fits.
QString reasonAgainst(FileTime time, uint8_t kind) {
    const int64_t seconds = ToTimespec(time).tv_sec;
    if (kind == TimeUnix && seconds < 0) {
        // There is no text of its own for Unix times, so the DOS one is reused with the word
        // exchanged.
        return Tr(Str::HeaderUsesDosTime).replace("DOS", "UnixTime") + "\n" +
               Tr(Str::ChooseLaterThan, FromQString(TimeText(0))).remove(" (localtime)");
    }
    if (kind == TimeUnix && seconds >= unixTimeEnd) return Tr(Str::TimeOutsideDosRange).replace("DOS", "UNIX");
    if (const FileTime first = FromDosTime(firstDosTime); kind == TimeDos && time < first)
        return Tr(Str::HeaderUsesDosTime) + "\n" + Tr(Str::ChooseLaterThan, FromQString(TimeText(first)));
    if (kind == TimeDos && seconds >= dosTimeEnd) return Tr(Str::TimeOutsideDosRange);
    return {};
}

}  // namespace

// Shows the warning itself; a caller only has to drop the time when this gives false.
bool CheckTimeRange(QWidget* owner, FileTime time, uint8_t kind) {
    const QString reason = reasonAgainst(time, kind);
    if (!reason.isEmpty()) AppMessageBox(reason, Box::Warning, owner);
    return reason.isEmpty();
}

std::optional<FileTime> CChangeDatetime::Pickers::value() const {
    if (!box->isChecked()) return std::nullopt;
    // The fields are read as local time and give whole seconds, so a finer part of the old time is
    // lost once the box is ticked.
    return FromUnixTime(QDateTime(date->date(), time->time()).toSecsSinceEpoch());
}

CChangeDatetime::Pickers CChangeDatetime::makePickers(const QString& text, Control box, Control date, Control time,
                                                      FileTime shown, bool isTimeLocked) {
    // An entry without a known time, or a selection of several, starts at the present moment.
    const QDateTime start =
        QDateTime::fromSecsSinceEpoch(shown == NoTime ? QDateTime::currentSecsSinceEpoch() : ToTimespec(shown).tv_sec);
    const Pickers made{Numbered(new QCheckBox(text), box), Numbered(new QDateEdit, date),
                       Numbered(new QTimeEdit(start.time()), time)};
    // The range comes before the date because setDate() holds the date within the range then in
    // force.
    made.date->setDateRange(QDate(firstYear, 1, 2), QDate(lastYear, 12, 31));
    made.date->setDate(start.date());
    made.date->setDisplayFormat("yyyy/MM/dd");
    made.date->setCalendarPopup(true);
    made.time->setDisplayFormat("HH:mm:ss");
    MakeTypable(made.date);
    MakeTypable(made.time);
    // With isTimeLocked the time field stays disabled even when the box is ticked: the date can be
    // changed while the time of day remains. The captured struct holds only pointers, so copying
    // it is cheap.
    const auto follow = [made, isTimeLocked](bool changes) {
        made.date->setEnabled(changes);
        made.time->setEnabled(changes && !isTimeLocked);
    };
    // The box starts unticked and sends no signal for that, so the fields are disabled by hand.
    follow(false);
    connect(made.box, &QCheckBox::toggled, made.date, follow);
    return made;
}

// Only the modification time can be locked. The pickers are made before the layout exists and get
// the dialog as parent when they are added to the rows.
CChangeDatetime::CChangeDatetime(QWidget* owner, const EntryFacts& facts)
    : QDialog(owner),
      m_created(makePickers("作成日時を変更する(&R)", ChangeCreated, CreatedDate, CreatedTime, facts.created, false)),
      m_modified(makePickers("更新日時を変更する(&M)", ChangeModified, ModifiedDate, ModifiedTime, facts.modified,
                             facts.isTimeLocked)) {
    setWindowTitle("タイムスタンプの変更" + formatText(facts));
    // Without a creation time the box cannot be ticked, so value() stays empty and none is added.
    // This holds for several entries too, whose facts carry no times.
    m_created.box->setEnabled(facts.created != NoTime);

    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(20, 16, 20, 16);
    layout->setSpacing(14);
    layout->addLayout(NameRow(PictureLabel(facts.icon, iconNumber), facts.name, nameNumber));
    auto* rows = new QGridLayout;
    layout->addLayout(rows);
    int row = 0;
    for (const Pickers& pickers : {m_created, m_modified}) {
        rows->addWidget(pickers.box, row, 0);
        rows->addWidget(pickers.date, row, 1);
        rows->addWidget(pickers.time, row++, 2);
    }
    layout->addWidget(
        new QLabel("DOS 形式時刻は奇数秒が偶数に丸められることに注意してください。(DOSTIMEの仕様)\n"
                   "FILETIME 形式時刻は高い精度で日時を表現することができます。"));

    auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
    auto* cancel = Numbered(new QPushButton("キャンセル", this), Button::Cancel);
    auto* help = Numbered(new QPushButton("ヘルプ(&H)", this), helpButton);
    connect(ok, &QPushButton::clicked, this, &QDialog::accept);
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    connect(help, &QPushButton::clicked, this, [] { ShowOnlineHelp("OPT_CMP_ZIP.htm#filetime"); });
    layout->addLayout(ButtonRow({ok, cancel, help}));
    // The box for the modification time is never disabled here, unlike the one for the creation
    // time.
    m_modified.box->setFocus();
}
