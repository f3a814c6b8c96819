#pragma once

#include <QScrollArea>

// Shows its content whole and without a frame where there is room, and scrolls it on a screen that is too low. What
// stands outside it, like a dialog's buttons, therefore stays in reach.
class FittingArea : public QScrollArea {
public:
    explicit FittingArea(QWidget* content);
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;
};

// The first size of a dialog: that one, or what the screen has room for. Left alone, Qt takes two thirds of the screen.
void ResizeWithinScreen(QWidget* dialog, QSize wanted);

// Gives a shown dialog the height that it wants, as far as the screen allows, and moves it up when it must.
void FitHeightToScreen(QWidget* dialog);
