#include "engine/dialogs/progress.h"

#include <QEvent>
#include <QGridLayout>
#include <QProgressBar>
#include <QTimer>
#include <algorithm>
#include <limits>

#include "common/look/dock_progress.h"
#include "common/look/message_box.h"
#include "engine/dialogs/control_numbers.h"
#include "engine/dialogs/dialog.h"

namespace {

constexpr uint64_t unit = 10240;   // bytes a step of the bar
constexpr int itemInterval = 200;  // milliseconds between two names

struct KindTexts {
    QString title, phase;
};

KindTexts textsOf(ProgressKind kind) {
    const QString title = "進捗状況", copying = Tr(Str::Copying);
    const QString updating = Tr(Str::UpdatingArchiveKind, "").trimmed(), converting = "変換中...";
    switch (kind) {
        case ProgressKind::Copy:
            return {copying, "チェック..."};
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

int barStep(uint64_t bytes) {
    return static_cast<int>(std::min<uint64_t>(bytes / unit, std::numeric_limits<int>::max()));
}

// "残り時間 1時間 5分 3秒"
QString timeText(uint64_t seconds) {
    QString text = "残り時間 ";
    const uint64_t hours = seconds / 3600, minutes = seconds / 60 % 60;
    if (hours >= 48) return {};
    if (hours) text += QString("%1時間 ").arg(hours);
    if (hours || minutes) text += QString("%1分 ").arg(minutes);
    return text + QString("%1秒").arg(seconds % 60);
}

}  // namespace

ProgressDialog::ProgressDialog(QWidget* owner, ProgressKind kind)
    : QDialog(owner),
      phase(Numbered(new QLabel, ProgressControl::Phase)),
      bar(Numbered(new QProgressBar, ProgressControl::Bar)),
      item(Numbered(new QLabel, ProgressControl::Item)),
      counts(Numbered(new QLabel, ProgressControl::Counts)),
      timeLeft(Numbered(new QLabel, ProgressControl::TimeLeft)),
      cancel(Numbered(new QPushButton(CancelText()), cancelButton)),
      everySecond(new QTimer(this)) {
    const KindTexts texts = textsOf(kind);
    setWindowTitle(texts.title);
    setWindowModality(Qt::WindowModal);
    // Without an owner it is a window of its own, which every task bar lists.
    if (!owner) setWindowFlags(Qt::Window | Qt::WindowTitleHint | Qt::WindowSystemMenuHint | Qt::WindowCloseButtonHint);
    setWindowFlag(Qt::WindowMinimizeButtonHint);
    usualPhase = texts.phase;
    phase->setText(usualPhase);
    bar->setAccessibleName(texts.title);
    bar->setTextVisible(false);
    item->setTextFormat(Qt::PlainText);
    item->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    item->setMinimumHeight(fontMetrics().lineSpacing());
    timeLeft->setAlignment(Qt::AlignRight);

    auto* grid = new QGridLayout(this);
    grid->setContentsMargins(20, 16, 20, 16);
    grid->setVerticalSpacing(10);
    grid->addWidget(phase, 0, 0, 1, 2);
    grid->addWidget(bar, 1, 0);
    grid->addWidget(cancel, 1, 1);
    grid->addWidget(item, 2, 0, 1, 2);
    auto* foot = new QHBoxLayout;
    foot->addWidget(counts);
    foot->addStretch();
    foot->addWidget(timeLeft);
    grid->addLayout(foot, 3, 0, 1, 2);
    grid->setColumnStretch(0, 1);
    grid->setRowStretch(4, 1);
    resize(fontMetrics().lineSpacing() * 28, sizeHint().height());

    connect(cancel, &QPushButton::clicked, this, &ProgressDialog::reject);
    connect(everySecond, &QTimer::timeout, this, &ProgressDialog::showTimeLeft);
    everySecond->start(1000);
    setTotal(0);
}

ProgressDialog::~ProgressDialog() {
    ShowDockProgress({});
}

void ProgressDialog::setTotal(uint64_t bytes) {
    total = bytes;
    done = 0;
    running.start();
    bar->setRange(0, barStep(bytes));  // without a range the bar only shows that something goes on
    bar->setValue(0);
    if (!cancelWanted) timeLeft->clear();
}

void ProgressDialog::setPosition(uint64_t bytes) {
    done = bytes;
    bar->setValue(barStep(bytes));
    if (isVisible() && total) ShowDockProgress(static_cast<double>(done) / static_cast<double>(total));
}

void ProgressDialog::setItem(const std::string& path) {
    if (cancelWanted || path.ends_with('/') || (itemShown.isValid() && itemShown.elapsed() < itemInterval)) return;
    itemShown.start();
    itemPath = WithoutTurns(ToQString(path));
    showItem();
}

// A long path keeps its first folder and its name; a name that is too long itself loses its middle.
void ProgressDialog::showItem() {
    QString text = itemPath;
    const QFontMetrics metrics = item->fontMetrics();
    const qsizetype first = text.indexOf('/'), last = text.lastIndexOf('/');
    if (metrics.horizontalAdvance(text) > item->width() && first != last)
        text = text.left(first + 1) + "..." + text.mid(last);
    item->setText(metrics.elidedText(text, Qt::ElideMiddle, item->width()));
}

void ProgressDialog::setCounts(int64_t itemsDone, int64_t itemsTotal) {
    if (!cancelWanted) counts->setText(QString("[ %1 / %2 ]").arg(std::max<int64_t>(itemsDone, 0)).arg(itemsTotal));
}

void ProgressDialog::setStatus(const std::string& text, bool may) {
    const QString status = ToQString(text);
    if (!cancelWanted) phase->setText(status.isEmpty() || status == windowTitle() ? usualPhase : status);
    mayCancel = may;
    updateCancel();
}

void ProgressDialog::updateCancel() {
    cancel->setEnabled(mayCancel && !cancelWanted);
}

void ProgressDialog::reject() {
    if (!mayCancel || cancelWanted) return;
    cancelWanted = true;
    updateCancel();
    const QString stopping = "処理を中断しています...";
    setWindowTitle(stopping);
    timeLeft->setText(stopping + "しばらくお待ちください...");
}

void ProgressDialog::showTimeLeft() {
    const auto seconds = static_cast<uint64_t>(running.elapsed() / 1000);
    const uint64_t rate = seconds ? done / seconds : 0;
    if (cancelWanted || rate == 0) return;
    timeLeft->setText(timeText(total > done ? (total - done) / rate : 0));
}

void ProgressDialog::resizeEvent(QResizeEvent* event) {
    QDialog::resizeEvent(event);
    showItem();
}

void ProgressDialog::changeEvent(QEvent* event) {
    QDialog::changeEvent(event);
    if (event->type() == QEvent::WindowStateChange && isMinimized() && parentWidget())
        parentWidget()->window()->showMinimized();
}
