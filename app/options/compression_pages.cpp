/*
 * Builds the settings pages for making archives: general behaviour, files to leave out, and
 * pictures in office documents. The helpers create controls, lay them out and give the page steps
 * that read the profile on loading and write it on storing. These steps outlive the helper that
 * made them, so they hold widgets by pointer and settings by value, and what several of them share
 * lives in the widgets or on the heap. Nothing typed here reaches the profile before the store
 * steps run, except through the format dialogs.
 */
#include "app/options/compression_pages.h"

#include <QDateTimeEdit>
#include <QGridLayout>
#include <QSignalBlocker>
#include <QSlider>
#include <array>
#include <memory>

#include "app/archiver/file_filter.h"
#include "app/dialogs/format_settings.h"
#include "app/widgets/date_typing.h"
#include "app/widgets/name_list_dialog.h"
#include "app/widgets/parts.h"
#include "app/widgets/settings_page.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

// page.box and Numbered put these on the controls. A number tells a control only within its own
// page: the folder pages use 1091 and 1093 again, which here belong to format buttons.
enum ControlNumber {
    Attributes = 1057,
    NewestTime = 1058,
    KeepTime = 1053,
    OnlyNewer = 1054,
    AskNewer = 1824,
    Sorted = 1618,
    KeepSigned = 1619,
    UseExclusion = 1435,
    ExclusionSets = 1760,
    EditExclusion = 1759,
    UseDate = 1436,
    DateSlots = 1001,
    Date = 1763,
    Time = 1764,
    Quality = 1903,
    QualityText = 1904,
    Ratio = 1905,
    RatioText = 1906,
    AutoResize = 1911,
    Zopfli = 3900,
};

constexpr int slotCount = 3;  // of exclusion sets and of dates; the settings count them from 1, and 0 is none
// Line n of a list goes with entry n, so this table and the next need slotCount entries; the loops
// index them without a check.
constexpr Setting exclusionSets[] = {{"Option", "ExceptFile"}, {"Option", "ExceptFile2"}, {"Option", "ExceptFile3"}};
constexpr Setting dates[] = {{"Option", "NewerTime"}, {"Option", "NewerTime2"}, {"Option", "NewerTime3"}};
constexpr qint64 lastUnsetTime = 1;  // seconds since 1970 that stand in a date line which nobody has set

// Both boxes live in one string that may hold other switches as well. The store step reads the
// string afresh and changes just these two words, so the others survive a save.
void addSwitches(SettingsPage& page, QVBoxLayout& to) {
    constexpr Setting switches("Option", "UserCompressOption");
    const auto stored = [switches] { return ToQString(GetProfileString(switches)); };
    QCheckBox* attributes = page.box(Attributes, "ファイル属性を保存(&V)", [=] { return stored().contains("-a1"); });
    QCheckBox* newest = page.box(NewestTime, "更新日時を格納ファイルの最新に合わせる(&I) *lha,zip,cab,rar,7z",
                                 [=] { return stored().contains("-t1"); });
    page.onStore([=] {
        WriteProfileString(
            switches, FromQString(RebuildCompressSwitches(stored(), attributes->isChecked(), newest->isChecked())));
    });
    to.addWidget(attributes);
    to.addWidget(newest);
}

// Two boxes make one number: 0 is off, 1 takes newer files without asking, 2 asks. On loading, 1
// ticks the first box alone and 2 ticks both. With the first box off, 0 is stored whatever the
// second says, so the state of the second is not remembered.
void addUpdateMode(SettingsPage& page, QVBoxLayout& to) {
    constexpr Setting mode("Option", "Update");
    constexpr int off = 0, unasked = 1, asked = 2;
    QCheckBox* onlyNewer =
        page.box(OnlyNewer, "日付の新しいものを圧縮(&U)", [=] { return GetProfileInt(mode) != off; });
    QCheckBox* ask = page.box(AskNewer, "確認ダイアログを表示する(&H)", [=] { return GetProfileInt(mode) == asked; });
    page.onStore([=] { WriteProfileInt(mode, !onlyNewer->isChecked() ? off : ask->isChecked() ? asked : unasked); });
    EnabledBy(onlyNewer, {ask});
    to.addWidget(onlyNewer);
    to.addWidget(Indented(ask));
}

// Finds the TAR format to which the stored kind belongs. tarKind is tried with both values of its
// flag, and either match counts. A kind that fits none of the five ends as TarGz, which is why the
// list leaves that one out.
CompressFormat rememberedTarFormat() {
    using enum CompressFormat;
    const auto kind = static_cast<TarArchiveKind>(GetProfileInt({"Tar32", "CompressType"}));
    for (const CompressFormat format : {Tar, TarBz2, TarLzma, TarXz, TarZst}) {
        if (tarKind(format, false) == kind || tarKind(format, true) == kind) return format;
    }
    return TarGz;
}

// These dialogs store their own settings.
void addFormatButtons(SettingsPage& page) {
    struct FormatButton {
        int number;
        const char* text;
        CompressFormat format;
    };
    constexpr FormatButton buttons[] = {
        {1111, "&LHA", CompressFormat::Lzh},     {1110, "&ZIP", CompressFormat::Zip},
        {1090, "&CAB", CompressFormat::Cab},     {1091, "&TAR", CompressFormat::TarGz},
        {1093, "&DGC", CompressFormat::Dgca},    {1553, "&RAR", CompressFormat::Rar},
        {1554, "&7z", CompressFormat::SevenZip},
    };
    constexpr int inRow = 4;
    auto* grid = new QGridLayout;
    page.group(SettingsPage::Left, "書庫形式別の設定")->addLayout(grid);
    for (const FormatButton& row : buttons) {
        auto* button = Numbered(new QPushButton(row.text), row.number);
        // The count is that of the buttons placed so far: the fifth finds 4 and goes to row 4 / 4
        // = 1, column 4 % 4 = 0.
        grid->addWidget(button, grid->count() / inRow, grid->count() % inRow);
        // The row is captured by value, because the table is gone by the time of a click. With the
        // page as context object, the connection ends when the page does.
        QObject::connect(button, &QPushButton::clicked, &page, [&page, row] {
            // TarGz stands for the whole TAR family here. The remembered format is looked up at
            // the click, not when the page is built, so that it is the current one.
            CompressFormat format = row.format == CompressFormat::TarGz ? rememberedTarFormat() : row.format;
            if (AskFormatSettings(page.window(), format)) page.markChanged();
        });
    }
}

int storedSlot(const Setting& inForce) {
    return static_cast<int>(std::clamp<int64_t>(GetProfileInt(inForce), 1, slotCount)) - 1;
}

// A line shows its patterns or "none."; its data are the patterns alone.
void showPatterns(QComboBox& sets, int line, const QString& patterns) {
    sets.setItemText(line, patterns.isEmpty() ? "none." : patterns);
    sets.setItemData(line, patterns);
}

// One setting says both whether exclusion is on and which set is in force: 0 is off, 1 to 3 name
// the set. While the page is open, the lines of the list hold the edited sets.
void addExclusionSets(SettingsPage& page) {
    constexpr Setting inForce("Option", "UseExcept");
    QCheckBox* use =
        page.box(UseExclusion, "圧縮時除外ファイルを指定する(&I)", [=] { return GetProfileInt(inForce) != 0; });
    auto* sets = Numbered(new QComboBox, ExclusionSets);
    // A long list of patterns would otherwise widen the whole page; this way the list takes just
    // the width that its row has to give.
    sets->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    sets->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    sets->setAccessibleName(Tr(Str::ExcludedFilesTitle));
    // The lines must exist before the load step, which only changes the text and data of lines
    // that are there.
    sets->addItems(QStringList(slotCount, {}));
    page.onLoad([=] {
        for (int line = 0; line < slotCount; ++line) {
            QStringList patterns;
            // The profile keeps a set as switches. They are taken apart into bare patterns, which
            // the line holds joined by semicolons.
            for (const std::string& pattern : ExclusionPatterns(GetProfileString(exclusionSets[line])))
                patterns << ToQString(pattern);
            showPatterns(*sets, line, patterns.join(';'));
        }
        sets->setCurrentIndex(storedSlot(inForce));
    });
    page.watch(sets, &QComboBox::currentIndexChanged);
    page.onStore([=] {
        // With the box off, only the 0 is written. The stored sets stay as they were, edits made
        // here are dropped, and the chosen line is forgotten, so the next load shows the first.
        WriteProfileInt(inForce, use->isChecked() ? sets->currentIndex() + 1 : 0);
        for (int line = 0; use->isChecked() && line < slotCount; ++line) {
            QString text;
            // Reads the data of the line, not its text, so "none." is never stored as a pattern.
            // The set "*.bak;*.tmp" becomes "-jx*.bak -jx*.tmp ", and an empty set becomes an
            // empty string, since skipping empty parts leaves no bare "-jx".
            for (const QString& pattern : sets->itemData(line).toString().split(';', Qt::SkipEmptyParts))
                text += "-jx" + pattern + " ";
            WriteProfileString(exclusionSets[line], FromQString(text));
        }
    });
    auto* edit = Numbered(new QPushButton("設定(&N)..."), EditExclusion);
    QObject::connect(edit, &QPushButton::clicked, &page, [&page, sets] {
        QString patterns = sets->currentData().toString();
        if (!AskNameList(page.window(), Tr(Str::ExcludedFilesTitle), Tr(Str::ExcludedFilesPrompt), patterns)) return;
        // The page watches only which line is current. An edit changes the line's content but not
        // its index, so the page has to be told of it.
        showPatterns(*sets, sets->currentIndex(), patterns);
        page.markChanged();
    });
    QWidget* row = Indented(Row({sets, edit}, false));
    EnabledBy(use, {row});
    QVBoxLayout* inside = page.group(SettingsPage::Left, "除外ファイル");
    inside->addWidget(use);
    inside->addWidget(row);
}

// The list picks which of three dates the two fields show. Each edit goes into the shared array at
// once, so changing the line loses nothing, and the store step writes the dates from there.
void addDateFilter(SettingsPage& page) {
    constexpr Setting inForce("Option", "NewerOnly");
    QCheckBox* use =
        page.box(UseDate, "下記の日時以降のファイルのみを圧縮(&D)", [=] { return GetProfileInt(inForce) != 0; });
    auto* slot = Numbered(new QComboBox, DateSlots);
    // The translated list must not name more than slotCount dates, because the index of its
    // current line is used unchecked on the array.
    slot->addItems(Tr(Str::FilterSlotList).split(';', Qt::SkipEmptyParts));
    auto* date = Numbered(new QDateEdit, Date);
    date->setCalendarPopup(true);
    date->setDisplayFormat("yyyy/MM/dd");
    auto* time = Numbered(new QTimeEdit, Time);
    time->setDisplayFormat("HH:mm:ss");
    MakeTypable(date);
    MakeTypable(time);
    // The lambdas copy what they capture, so a plain array would give each its own. Through the
    // pointer they share one, which lives as long as the last of them.
    const auto times = std::make_shared<std::array<qint64, slotCount>>();  // as edited, in seconds since 1970
    const auto showSlot = [=] {
        // Setting the fields would fire their signals and run keepTyped. A line that is merely
        // shown would then get a time, so an unset one would no longer count as unset, and looking
        // at it would mark the page as changed.
        const QSignalBlocker quietDate(date), quietTime(time);
        const qint64 seconds = (*times)[slot->currentIndex()];
        const QDateTime shown = QDateTime::fromSecsSinceEpoch(seconds);
        date->setDate(shown.date());
        // A day that is picked for a new line counts from midnight; 1970 began in Japan at nine.
        time->setTime(seconds <= lastUnsetTime ? QTime(0, 0) : shown.time());
    };
    // Takes both fields whichever of them changed, since the array holds one number for date and
    // time together. They are read as local time, the way showSlot displays them.
    const auto keepTyped = [=] {
        (*times)[slot->currentIndex()] = QDateTime(date->date(), time->time()).toSecsSinceEpoch();
    };
    page.onLoad([=] {
        for (int line = 0; line < slotCount; ++line) (*times)[line] = GetProfileInt(dates[line]);
        slot->setCurrentIndex(storedSlot(inForce));
        // Needed even after the index is set: if the stored line is already the current one, no
        // signal comes and the fields would keep their old content.
        showSlot();
    });
    QObject::connect(slot, &QComboBox::currentIndexChanged, &page, showSlot);
    QObject::connect(date, &QDateEdit::dateChanged, &page, keepTyped);
    QObject::connect(time, &QTimeEdit::timeChanged, &page, keepTyped);
    page.watch(slot, &QComboBox::currentIndexChanged);
    page.watch(date, &QDateEdit::dateChanged);
    page.watch(time, &QTimeEdit::timeChanged);
    page.onStore([=] {
        WriteProfileInt(inForce, use->isChecked() ? slot->currentIndex() + 1 : 0);
        for (int line = 0; use->isChecked() && line < slotCount; ++line) {
            // A line at 0 counts as unset and writes nothing, so using one date does not fill the
            // settings of the other two.
            if ((*times)[line] != 0) WriteProfileInt(dates[line], (*times)[line]);
        }
    });
    QWidget* row = Indented(Row({slot, date, time}));
    EnabledBy(use, {row});
    QVBoxLayout* inside = page.group(SettingsPage::Left, "指定日時フィルタ");
    inside->addWidget(use);
    inside->addWidget(row);
}

// A slider from 10 to 100 with its value beside it; `form` has "%1" for the value.
QWidget* percentSlider(SettingsPage& page, int number, int textNumber, const Setting& setting, const QString& form) {
    auto* slider = Numbered(new QSlider(Qt::Horizontal), number);
    // The range also guards the stored value: a 0 in the profile shows as 10, and 10 is then what
    // gets stored.
    slider->setRange(10, 100);
    slider->setTickInterval(10);
    slider->setTickPosition(QSlider::TicksBelow);
    // The text starts with the slider's present value because a stored 10 equals it, and then no
    // signal would come to fill the label.
    auto* text = Numbered(new QLabel(form.arg(slider->value())), textNumber);
    // Room for the longest value keeps the slider from changing its length while the digits
    // change.
    text->setMinimumWidth(text->fontMetrics().horizontalAdvance("100 %"));
    QObject::connect(slider, &QSlider::valueChanged, text, [=](int value) { text->setText(form.arg(value)); });
    page.onLoad([=] { slider->setValue(static_cast<int>(GetProfileInt(setting))); });
    page.watch(slider, &QSlider::valueChanged);
    page.onStore([=] { WriteProfileInt(setting, slider->value()); });
    return Row({slider, text}, false);
}

}  // namespace

// Removes unwanted words first and appends the missing ones at the end. With attributes on and
// newestTime off, "-t1 -x" loses "-t1", then its leading blanks, and becomes "-x"; then "-a1 " is
// added, with a blank between, to give "-x -a1 ". Saving that again with the same choices changes
// nothing.
QString RebuildCompressSwitches(QString stored, bool attributes, bool newestTime) {
    QString added;
    for (const auto& [word, wanted] : {std::pair<QString, bool>("-a1", attributes), {"-t1", newestTime}}) {
        if (wanted && !stored.contains(word)) added += word + " ";
        // A blank takes the place of the word, so its neighbours do not run together into one
        // switch.
        if (!wanted) stored.replace(word, " ");
    }
    while (!stored.isEmpty() && stored.front().isSpace()) stored.remove(0, 1);
    stored.replace("  ", " ");
    const bool needsBlank = !added.isEmpty() && !stored.isEmpty() && !stored.endsWith(' ');
    return stored + (needsBlank ? " " : "") + added;
}

SettingsPage* MakeCompressionPage() {
    auto* page = new SettingsPage;
    QVBoxLayout* inside = page->group(SettingsPage::Left, "圧縮時の動作");
    addSwitches(*page, *inside);
    inside->addWidget(page->box(KeepTime, "書庫ファイルの更新日時を保持する(&P) *lha,zip,cab,rar,7z",
                                {"Option", "PreserveModifiedDate"}));
    addUpdateMode(*page, *inside);
    inside->addWidget(page->box(Sorted, "ファイル名順でソートして格納(&S)", {"Option", "CompSort"}));
    QCheckBox* keepSigned =
        page->box(KeepSigned, "デジタル署名されたアーカイブを編集しない(&N)", {"Option", "NotEditDigSignedArc"});
    inside->addWidget(keepSigned);
    // Switching the protection off needs a Yes. Any other answer ticks the box again instead of
    // refusing the page, which works only if the checks run before the store steps.
    page->onCheck([keepSigned]() -> std::optional<SettingsPage::Refusal> {
        constexpr int question = Box::YesNo | Box::Question | Box::SecondDefault;
        if (!keepSigned->isChecked() &&
            AppMessageBox(Str::SignedArchivesUnprotectedQuestion, question, keepSigned->window()) != Button::Yes)
            keepSigned->setChecked(true);
        return {};
    });
    addFormatButtons(*page);
    return page;
}

SettingsPage* MakeExclusionPage() {
    auto* page = new SettingsPage;
    addExclusionSets(*page);
    addDateFilter(*page);
    return page;
}

SettingsPage* MakeOfficePage() {
    auto* page = new SettingsPage;
    page->group(SettingsPage::Left, "J&PEG 保存画質   [10-100]")
        ->addWidget(percentSlider(*page, Quality, QualityText, {"Option", "JpegQuality"}, "%1"));
    QWidget* ratio = percentSlider(*page, Ratio, RatioText, {"Option", "JpegResize"}, "%1 %");
    QCheckBox* automatic =
        page->box(AutoResize, "文書内の実画像表示サイズへ縮小(&A) *自動リサイズ", {"Option", "OfficeAutoOptimize"});
    // The signal below comes only on a change, so the state at the start is set here. A disabled
    // slider keeps its value and is still stored.
    ratio->setDisabled(automatic->isChecked());
    QObject::connect(automatic, &QCheckBox::toggled, ratio, &QWidget::setDisabled);
    QVBoxLayout* inside = page->group(SettingsPage::Left, "元画像とのサイズの比率(&S)   [10-100%]");
    inside->addWidget(ratio);
    inside->addWidget(automatic);
    page->place(SettingsPage::Left,
                page->box(Zopfli, "zopfli アルゴリズムを使った圧縮を行う(&Z)", {"Option", "use zopfli"}));
    return page;
}
