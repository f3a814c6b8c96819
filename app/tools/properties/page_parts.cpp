/*
 * Makes the small building blocks from which the sheet's pages and dialogs are put together, so
 * that icons, names and values look alike in them. The parts come without a parent and get one
 * when the caller adds them to a layout.
 */
#include "app/tools/properties/page_parts.h"

#include <QFormLayout>
#include <QFrame>
#include <QHBoxLayout>
#include <QLabel>

#include "common/look/controls.h"

QLabel* PictureLabel(const QIcon& icon, int number) {
    constexpr int edge = 48;
    auto* label = Numbered(new QLabel, number);
    // The pixmap is asked for at the screen's pixel ratio to stay sharp, while the label keeps 48
    // logical pixels.
    label->setPixmap(icon.pixmap(QSize(edge, edge), label->devicePixelRatioF()));
    label->setFixedSize(edge, edge);
    label->setAlignment(Qt::AlignCenter);
    return label;
}

QLayout* NameRow(QWidget* icon, const QString& name, int nameNumber) {
    constexpr int mostLines = 3;
    auto* row = new QHBoxLayout;
    row->setSpacing(16);
    row->addWidget(icon);
    row->addWidget(Numbered(new TextPane(name, mostLines), nameNumber), 1, Qt::AlignVCenter);
    return row;
}

QLabel* AddValueRow(QFormLayout* form, const QString& label, const QString& value, int number) {
    constexpr int longLine = 60;  // characters; a link's target must not make the sheet wider than the screen
    auto* shown = Numbered(new QLabel, number);
    // Names and link targets can hold markup such as <b>, which has to appear as it stands.
    shown->setTextFormat(Qt::PlainText);
    shown->setText(value);
    shown->setTextInteractionFlags(Qt::TextSelectableByMouse);
    // Decided once from the first value: 60 characters stay on one line, 61 wrap. The Ignored
    // policy keeps the text's own width from widening the form.
    if (value.size() > longLine) {
        shown->setWordWrap(true);
        shown->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    }
    form->addRow(label, shown);
    return shown;
}

QWidget* SeparatorLine() {
    auto* line = new QFrame;
    line->setFrameShape(QFrame::HLine);
    line->setFrameShadow(QFrame::Sunken);
    return line;
}
