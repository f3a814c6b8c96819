/*
 * Makes two kinds of ready-made label: one that runs a callback when its link is followed, one for
 * small wrapped remarks.
 */
#include "app/widgets/link_label.h"

#include <QLabel>
#include <utility>

#include "common/look/controls.h"

QLabel* LinkLabel(int number, const QString& text, std::function<void()> follow) {
    // The text is escaped so that "a<b" is shown as it stands and not read as markup.
    auto* label = Numbered(new QLabel("<a href=\"#\">" + text.toHtmlEscaped() + "</a>"), number);
    label->setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
    QObject::connect(label, &QLabel::linkActivated, label, std::move(follow));
    return label;
}

QLabel* NoteLabel(const QString& text) {
    auto* label = new QLabel(text);
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    QFont small = label->font();
    small.setPointSizeF(QFontInfo(small).pointSizeF() * 0.92);
    label->setFont(small);
    return label;
}
