/*
 * The common part of progress dialogs that show the news of a worker. A timer takes the lock every
 * 200 milliseconds and has the subclass show what was stored. The stop button, Escape and the
 * close box all lead to reject(), which sets an atomic flag and leaves the dialog open.
 */
#include "common/look/work_dialog.h"

#include <QCloseEvent>
#include <QPainter>
#include <QTimer>
#include <algorithm>

#include "common/look/text.h"
#include "common/text/sizes.h"

namespace {
constexpr int newsInterval = 200;  // milliseconds
constexpr int barSteps = 1000, widthInLetters = 62;
}  // namespace

StatusLine::StatusLine(int number, Qt::Alignment alignment) {
    Numbered(this, number);
    setTextFormat(Qt::PlainText);
    setAlignment(alignment | Qt::AlignVCenter);
    // The layout ignores the width of the text, however long it is.
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    setFixedHeight(fontMetrics().lineSpacing() + 2);
}

void StatusLine::paintEvent(QPaintEvent*) {
    const QRect room = contentsRect();
    const QString shown = fontMetrics().elidedText(WithoutTurns(text()), Qt::ElideMiddle, room.width());
    QPainter(this).drawText(room, static_cast<int>(alignment()) | Qt::TextSingleLine, shown);
}

WorkDialog::WorkDialog(QWidget* owner, const QString& title) : QDialog(owner), column(new QVBoxLayout(this)) {
    setWindowTitle(title);
    setWindowModality(Qt::WindowModal);
    column->setContentsMargins(20, 20, 20, 16);
    column->setSpacing(10);
    // In a column a strut sets the least width.
    column->addStrut(LetterWidth(fontMetrics()) * widthInLetters);
    auto* timer = new QTimer(this);
    connect(timer, &QTimer::timeout, this, [this] {
        const std::lock_guard guard(lock);
        // Later news would overwrite what showStopping() has put there.
        if (!m_stop) showNews();
    });
    timer->start(newsInterval);
}

void WorkDialog::start() {
    {
        // Fills the dialog before it appears, and gives the lock back before show().
        const std::lock_guard guard(lock);
        showNews();
    }
    if (m_stopButton) KeepFromTyping(m_stopButton);
    if (HasDisplay()) show();
}

void WorkDialog::reject() {
    // QDialog::reject() is not called: it would hide the dialog while the work still runs.
    m_stop = true;
    showStopping();
}

void WorkDialog::closeEvent(QCloseEvent* event) {
    reject();
    event->ignore();
}

QProgressBar* WorkDialog::makeBar() {
    auto* bar = Numbered(new QProgressBar, WorkControl::Bar);
    bar->setRange(0, barSteps);
    bar->setTextVisible(false);
    return bar;
}

QPushButton* WorkDialog::makeStopButton() {
    m_stopButton = Numbered(new QPushButton("中止(&A)", this), WorkControl::Stop);
    connect(m_stopButton, &QPushButton::clicked, this, &WorkDialog::reject);
    return m_stopButton;
}

void WorkDialog::showShare(QProgressBar* bar, uint64_t done, uint64_t total) {
    // More done than expected stays at a full bar, and a total of 0 shows an empty one. 512 of
    // 1024 gives step 500.
    const double share = total == 0 ? 0 : static_cast<double>(std::min(done, total)) / static_cast<double>(total);
    bar->setValue(static_cast<int>(share * barSteps));
}

std::string FormatKilobytes(uint64_t bytes) {
    // 1025 bytes give 1 + 1 = 2. Adding 1023 before the division could overflow.
    return FormatThousands(bytes / 1024 + (bytes % 1024 != 0));
}
