/*
 * Shows how far a long job has come and takes the wish to cancel it. The job reports through
 * setTotal, setPosition, setItem, setCounts and setStatus, while a timer works out the time left
 * each second from the average speed since the last setTotal. Cancelling does not close the
 * window: reject sets m_cancelWanted, and from then on the texts no longer change, so the notice
 * about stopping stays readable.
 */
#include "engine/dialogs/progress.h"

#include <QEvent>
#include <QGridLayout>
#include <QProgressBar>
#include <QTimer>
#include <algorithm>
#include <limits>

#include "common/look/dock_progress.h"
#include "common/look/message_box.h"
#include "common/look/wayland.h"
#include "engine/dialogs/control_numbers.h"
#include "engine/dialogs/dialog.h"

namespace {

constexpr uint64_t unit = 10240;   // bytes a step of the bar
constexpr int itemInterval = 200;  // milliseconds between two names

// The window title, and the phase that is shown while the job reports none of its own.
struct KindTexts {
    QString title, phase;
};

KindTexts textsOf(ProgressKind kind) {
    const QString title = "進捗状況", copying = Tr(Str::Copying);
    // The text has a place for a name, which is left empty here. trimmed takes off a blank that
    // this leaves at an end.
    const QString updating = Tr(Str::UpdatingArchiveKind, "").trimmed(), converting = "変換中...";
    switch (kind) {
        case ProgressKind::Copy:
            return {copying, "チェック..."};
        case ProgressKind::Read:
            // Shares the general texts at the end with any kind that has no case.
            break;
        case ProgressKind::Extract:
            return {"書庫を展開しています...", "展開中..."};
        case ProgressKind::Test:
            return {"書庫を検査しています...", "チェック..."};
        case ProgressKind::Create:
            return {Tr(Str::CreatingArchiveKind, "").trimmed(), Tr(Str::Compressing)};
        case ProgressKind::Update:
            return {updating, Tr(Str::Compressing)};
        case ProgressKind::Delete:
            return {Tr(Str::DeletingCaption), Tr(Str::DeletingLine)};
        case ProgressKind::Rewrite:
            return {updating, copying};
        case ProgressKind::Comment:
            return {"コメントの編集", "更新中..."};
        case ProgressKind::Convert:
            return {title, converting};
        case ProgressKind::Encrypt:
            return {Tr(Str::ConvertingToEncryptedZip), converting};
        case ProgressKind::Decrypt:
            return {Tr(Str::RemovingEncryption), "復号化..."};
        case ProgressKind::Repair:
            return {"書庫を修復しています...", copying};
        case ProgressKind::Offsets:
            return {copying, "オフセット調整..."};
        case ProgressKind::Split:
            return {title, copying};
    }
    return {title, Tr(Str::Preparing)};
}

// QProgressBar counts in int, which byte counts can exceed. 25,000 bytes are step 2, and the cap
// is reached at about 20 TiB.
int barStep(uint64_t bytes) {
    return static_cast<int>(std::min<uint64_t>(bytes / unit, std::numeric_limits<int>::max()));
}

// "残り時間 1時間 5分 3秒"
QString timeText(uint64_t seconds) {
    QString text = "残り時間 ";
    // 3903 seconds are 1 hour, 65 % 60 = 5 minutes and 3 seconds.
    const uint64_t hours = seconds / 3600, minutes = seconds / 60 % 60;
    // From two days on, no estimate is shown at all.
    if (hours >= 48) return {};
    if (hours) text += QString("%1時間 ").arg(hours);
    // Zero minutes are named if there are hours: 3605 seconds read "1時間 0分 5秒".
    if (hours || minutes) text += QString("%1分 ").arg(minutes);
    return text + QString("%1秒").arg(seconds % 60);
}

}  // namespace

ProgressDialog::ProgressDialog(QWidget* owner, ProgressKind kind)
    : QDialog(owner),
      m_phase(Numbered(new QLabel, ProgressControl::Phase)),
      m_bar(Numbered(new QProgressBar, ProgressControl::Bar)),
      m_item(Numbered(new QLabel, ProgressControl::Item)),
      m_counts(Numbered(new QLabel, ProgressControl::Counts)),
      m_timeLeft(Numbered(new QLabel, ProgressControl::TimeLeft)),
      m_cancel(Numbered(new QPushButton(CancelText()), cancelButton)),
      m_everySecond(new QTimer(this)) {
    const KindTexts texts = textsOf(kind);
    setWindowTitle(texts.title);
    setWindowModality(Qt::WindowModal);
    // Without an owner it is a window of its own, which every task bar lists.
    if (!owner) setWindowFlags(Qt::Window | Qt::WindowTitleHint | Qt::WindowSystemMenuHint | Qt::WindowCloseButtonHint);
    setWindowFlag(Qt::WindowMinimizeButtonHint);
    m_usualPhase = texts.phase;
    m_phase->setText(m_usualPhase);
    m_bar->setAccessibleName(texts.title);
    m_bar->setTextVisible(false);
    m_item->setTextFormat(Qt::PlainText);
    // With Ignored, a long path cannot widen the window. showItem fits the text to the width that
    // the label has.
    m_item->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    // Keeps the line's room while no item is shown, so the rows below do not jump.
    m_item->setMinimumHeight(fontMetrics().lineSpacing());
    m_timeLeft->setAlignment(Qt::AlignRight);

    auto* grid = new QGridLayout(this);
    grid->setContentsMargins(20, 16, 20, 16);
    grid->setVerticalSpacing(10);
    grid->addWidget(m_phase, 0, 0, 1, 2);
    grid->addWidget(m_bar, 1, 0);
    grid->addWidget(m_cancel, 1, 1);
    grid->addWidget(m_item, 2, 0, 1, 2);
    auto* foot = new QHBoxLayout;
    foot->addWidget(m_counts);
    foot->addStretch();
    foot->addWidget(m_timeLeft);
    grid->addLayout(foot, 3, 0, 1, 2);
    grid->setColumnStretch(0, 1);
    grid->setRowStretch(4, 1);
    resize(fontMetrics().lineSpacing() * 28, sizeHint().height());

    KeepFromTyping(m_cancel);
    connect(m_cancel, &QPushButton::clicked, this, &ProgressDialog::reject);
    connect(m_everySecond, &QTimer::timeout, this, &ProgressDialog::showTimeLeft);
    m_everySecond->start(1000);
    // On X11 the session asks the program itself. GNOME takes the answer, but its own question stays on the screen, and
    // who says yes there ends the work unasked.
    if (IsWayland() || qEnvironmentVariable("XDG_CURRENT_DESKTOP").toUpper().contains("GNOME")) {
        // Waits a second, so that short jobs take no hold. If the user has cancelled by then,
        // reject has already run and nothing would release a hold taken now. With this as the
        // context, the call is dropped if the dialog is gone.
        QTimer::singleShot(1000, this, [this] {
            if (!m_cancelWanted) m_logoutHold.emplace(windowTitle());
        });
    }
    // Starts the clock and leaves the bar without a range until the job names its total.
    setTotal(0);
}

ProgressDialog::~ProgressDialog() {
    // Otherwise the progress last set by setPosition could outlast the dialog.
    ShowDockProgress({});
}

// Begins a new measurement. Bytes and clock start again together, as showTimeLeft divides one by
// the other.
void ProgressDialog::setTotal(uint64_t bytes) {
    m_total = bytes;
    m_done = 0;
    m_running.start();
    m_bar->setRange(0, barStep(bytes));  // without a range the bar only shows that something goes on
    m_bar->setValue(0);
    // After a cancel this label holds the notice about stopping, which must stay.
    if (!m_cancelWanted) m_timeLeft->clear();
}

void ProgressDialog::setPosition(uint64_t bytes) {
    m_done = bytes;
    m_bar->setValue(barStep(bytes));
    // The total is 0 until the job has named one, and must not be divided by.
    if (isVisible() && m_total) ShowDockProgress(static_cast<double>(m_done) / static_cast<double>(m_total));
}

// Folders, which end in a slash, are passed over. Names that come too soon are dropped, not
// queued: of three at 0, 50 and 210 milliseconds, the first and the third appear. The clock is not
// valid before the first name, which therefore shows at once.
void ProgressDialog::setItem(const std::string& path) {
    if (m_cancelWanted || path.ends_with('/') || (m_itemShown.isValid() && m_itemShown.elapsed() < itemInterval))
        return;
    m_itemShown.start();
    // The full path is kept, because resizeEvent has to shorten it anew for each width.
    m_itemPath = WithoutTurns(ToQString(path));
    showItem();
}

// A long path keeps its first folder and its name; a name that is too long itself loses its middle.
void ProgressDialog::showItem() {
    QString text = m_itemPath;
    const QFontMetrics metrics = m_item->fontMetrics();
    const qsizetype first = text.indexOf('/'), last = text.lastIndexOf('/');
    // "a/b/c/name.txt" becomes "a/.../name.txt". With one slash or none, first equals last and
    // there is no folder to leave out.
    if (metrics.horizontalAdvance(text) > m_item->width() && first != last)
        text = text.left(first + 1) + "..." + text.mid(last);
    m_item->setText(metrics.elidedText(text, Qt::ElideMiddle, m_item->width()));
}

void ProgressDialog::setCounts(int64_t itemsDone, int64_t itemsTotal) {
    if (!m_cancelWanted) m_counts->setText(QString("[ %1 / %2 ]").arg(std::max<int64_t>(itemsDone, 0)).arg(itemsTotal));
}

void ProgressDialog::setStatus(const std::string& text, bool may) {
    const QString status = ToQString(text);
    // An empty status, or one that repeats the window title, tells nothing new, so the usual phase
    // stands in. A text from tell goes before both for as long as it is not empty.
    const QString& phase = status.isEmpty() || status == windowTitle() ? m_usualPhase : status;
    if (!m_cancelWanted) m_phase->setText(m_told.isEmpty() ? phase : m_told);
    // Kept even after a cancel, as updateCancel leaves the button disabled then.
    m_mayCancel = may;
    updateCancel();
}

void ProgressDialog::tell(const QString& text) {
    m_told = text;
    m_isUnseen = false;
    if (!m_cancelWanted) m_phase->setText(text);
}

void ProgressDialog::updateCancel() {
    m_cancel->setEnabled(m_mayCancel && !m_cancelWanted);
}

// The button, Esc and the window's close button all lead here. QDialog::reject is deliberately not
// called, so the window stays until the job has really stopped. A second call, or one while
// cancelling is not allowed, does nothing.
void ProgressDialog::reject() {
    if (!m_mayCancel || m_cancelWanted) return;
    m_cancelWanted = true;
    m_logoutHold.reset();
    updateCancel();
    const QString stopping = "処理を中断しています...";
    setWindowTitle(stopping);
    m_timeLeft->setText(stopping + "しばらくお待ちください...");
}

// 50 MB in 10 seconds are 5 MB a second, so 100 MB more take 20 seconds. In the first second, or
// while nothing is done, the rate is 0 and the label stays as it is. If more is done than the
// total, 0 is shown, since the unsigned difference would wrap round.
void ProgressDialog::showTimeLeft() {
    const auto seconds = static_cast<uint64_t>(m_running.elapsed() / 1000);
    const uint64_t rate = seconds ? m_done / seconds : 0;
    if (m_cancelWanted || rate == 0) return;
    m_timeLeft->setText(timeText(m_total > m_done ? (m_total - m_done) / rate : 0));
}

void ProgressDialog::resizeEvent(QResizeEvent* event) {
    QDialog::resizeEvent(event);
    // The shown text was cut for the old width.
    showItem();
}

void ProgressDialog::changeEvent(QEvent* event) {
    QDialog::changeEvent(event);
    // The owner's window goes down with the dialog, as it would otherwise stay on the screen while
    // blocked. Without an owner there is nothing to take along.
    if (event->type() == QEvent::WindowStateChange && isMinimized() && parentWidget())
        parentWidget()->window()->showMinimized();
}
