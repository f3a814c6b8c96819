#include "app/widgets/fitting_area.h"

#include <QLayout>
#include <QScreen>
#include <QScrollBar>
#include <algorithm>

FittingArea::FittingArea(QWidget* content) {
    setWidget(content);
    setWidgetResizable(true);
    setFrameShape(QFrame::NoFrame);
    setFocusPolicy(Qt::NoFocus);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
}

QSize FittingArea::sizeHint() const {
    return widget()->sizeHint().expandedTo(minimumSizeHint());
}

QSize FittingArea::minimumSizeHint() const {
    constexpr int leastLines = 8;
    const QSize least = widget()->minimumSizeHint();
    return {least.width() + verticalScrollBar()->sizeHint().width(),
            std::min(least.height(), leastLines * fontMetrics().lineSpacing())};
}

void FitHeightToScreen(QWidget* dialog) {
    for (QScrollArea* area : dialog->findChildren<QScrollArea*>()) {
        if (QLayout* inside = area->widget()->layout()) inside->activate();
        area->updateGeometry();
    }
    dialog->layout()->activate();
    const QRect room = dialog->screen()->availableGeometry();
    const int frame = dialog->frameGeometry().height() - dialog->height();
    dialog->resize(dialog->width(), std::min(dialog->sizeHint().height(), room.height() - frame));
    const int below = dialog->frameGeometry().bottom() - room.bottom();
    if (below > 0) dialog->move(dialog->x(), dialog->y() - below);
}
