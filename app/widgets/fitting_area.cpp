/*
 * Keeps dialogs usable on low screens by making their content scroll and by bounding their size.
 * FittingArea reports the full height of its content as its hint but only a few lines as its
 * minimum, so a layout may shrink it, and FitHeightToScreen() relies on these hints when it sizes
 * the dialog.
 */
#include "app/widgets/fitting_area.h"

#include <QLayout>
#include <QScreen>
#include <QScrollBar>
#include <QStyle>
#include <QWindow>
#include <algorithm>

FittingArea::FittingArea(QWidget* content) {
    setWidget(content);
    // The ground may be that of a tab.
    content->setAutoFillBackground(false);
    viewport()->setAutoFillBackground(false);
    setWidgetResizable(true);
    setFrameShape(QFrame::NoFrame);
    setFocusPolicy(Qt::NoFocus);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
}

QSize FittingArea::sizeHint() const {
    if (QLayout* inside = widget()->layout()) inside->activate();  // nobody does that before it is shown
    return widget()->sizeHint().expandedTo(minimumSizeHint());
}

QSize FittingArea::minimumSizeHint() const {
    constexpr int leastLines = 8;
    const QSize least = widget()->minimumSizeHint();
    // Nothing scrolls sideways, so the width must hold the content and the vertical bar beside it.
    return {least.width() + verticalScrollBar()->sizeHint().width(),
            std::min(least.height(), leastLines * fontMetrics().lineSpacing())};
}

void ResizeWithinScreen(QWidget* dialog, QSize wanted) {
    const QSize frame(0, 2 * dialog->style()->pixelMetric(QStyle::PM_TitleBarHeight));
    dialog->resize(wanted.boundedTo(dialog->screen()->availableSize() - frame));
}

void FitHeightToScreen(QWidget* dialog) {
    for (QScrollArea* area : dialog->findChildren<QScrollArea*>()) {
        if (QLayout* inside = area->widget()->layout()) inside->activate();
        // Makes the layout around the area ask for its hint again, which activate() below then
        // uses.
        area->updateGeometry();
    }
    dialog->layout()->activate();
    const QRect room = dialog->screen()->availableGeometry();
    // What frameGeometry() knows may be older than the frame that the desktop has put around the dialog.
    const QMargins frame = dialog->windowHandle()->frameMargins();
    dialog->resize(dialog->width(),
                   std::min(dialog->sizeHint().height(), room.height() - frame.top() - frame.bottom()));
    const QRect inside = dialog->geometry();
    // With a frame of 5 below, a dialog ending at 1090 on a screen ending at 1079 gives 1090 + 5 -
    // 1079 = 16 and goes up by 16. move() places the corner of the frame, hence the margins taken
    // off.
    const int below = inside.bottom() + frame.bottom() - room.bottom();
    if (below > 0) dialog->move(inside.left() - frame.left(), inside.top() - frame.top() - below);
}
