/*
 * Moves the content of a dialog into a scroll area when its least size exceeds the free room of
 * the screen, and otherwise changes nothing but the polish.
 */
#include "common/look/small_screen.h"

#include <QDialog>
#include <QPointer>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>
#include <QStyle>
#include <QVBoxLayout>

void ScrollWhereScreenIsSmall(QDialog* dialog) {
    dialog->ensurePolished();
    QLayout* content = dialog->layout();
    const int title = dialog->style()->pixelMetric(QStyle::PM_TitleBarHeight, nullptr, dialog);
    const QSize room = dialog->screen()->availableSize() - QSize(0, title);
    if (!content) return;
    const QSize least = content->totalMinimumSize();
    if (least.height() <= room.height() && least.width() <= room.width()) return;

    const QPointer<QWidget> first = dialog->focusWidget();  // forgotten when it moves
    auto* area = new QScrollArea(dialog);
    auto* page = new QWidget(area);
    // Takes the layout with its widgets away from the dialog, which can't get a new one before.
    page->setLayout(content);
    area->setWidget(page);
    area->setWidgetResizable(true);
    area->setFrameShape(QFrame::NoFrame);
    area->setFocusPolicy(Qt::NoFocus);
    // Limits meant for the whole content would keep the dialog too large.
    dialog->setMinimumSize(0, 0);
    dialog->setMaximumSize(QWIDGETSIZE_MAX, QWIDGETSIZE_MAX);
    auto* around = new QVBoxLayout(dialog);
    around->setContentsMargins(0, 0, 0, 0);
    around->addWidget(area);
    // Without room for the bars, one bar would cover content and so call for the other.
    const QSize bars(area->verticalScrollBar()->sizeHint().width(), area->horizontalScrollBar()->sizeHint().height());
    dialog->resize((page->sizeHint() + bars).boundedTo(room));
    if (first) first->setFocus();
}
