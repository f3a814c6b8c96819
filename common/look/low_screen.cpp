/*
 * Moves a dialog's whole layout into a scroll area if its minimum height exceeds the screen less
 * the title bar. A dialog that fits, or has no layout, stays as it is.
 */
#include "common/look/low_screen.h"

#include <QDialog>
#include <QPointer>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>
#include <QStyle>
#include <QVBoxLayout>

void ScrollWhereScreenIsLow(QDialog* dialog) {
    dialog->ensurePolished();
    QLayout* content = dialog->layout();
    const int title = dialog->style()->pixelMetric(QStyle::PM_TitleBarHeight, nullptr, dialog);
    const QSize room = dialog->screen()->availableSize() - QSize(0, title);
    if (!content || content->totalMinimumSize().height() <= room.height()) return;

    const QPointer<QWidget> first = dialog->focusWidget();  // forgotten when it moves
    auto* area = new QScrollArea(dialog);
    auto* page = new QWidget(area);
    // Takes the layout and its widgets from the dialog, which can have a new layout only after
    // that.
    page->setLayout(content);
    area->setWidget(page);
    area->setWidgetResizable(true);
    area->setFrameShape(QFrame::NoFrame);
    area->setFocusPolicy(Qt::NoFocus);
    // Limits set by the old layout would otherwise still hold against the resize below.
    dialog->setMinimumSize(0, 0);
    dialog->setMaximumSize(QWIDGETSIZE_MAX, QWIDGETSIZE_MAX);
    auto* around = new QVBoxLayout(dialog);
    around->setContentsMargins(0, 0, 0, 0);
    around->addWidget(area);
    const int width = page->sizeHint().width() + area->verticalScrollBar()->sizeHint().width();
    dialog->resize(QSize(width, room.height()).boundedTo(room));
    if (first) first->setFocus();
}
