/*
 * Builds the small groups of controls that dialogs are put together from: rows, labelled grids,
 * icon buttons and a titled slider for a level. Parts that are laid into a row or grid become
 * children of its widget and are deleted with it. The setters of LevelBox all end in showLevel,
 * which writes the title.
 */
#include "app/widgets/parts.h"

#include <QAbstractButton>
#include <QGridLayout>
#include <QSignalBlocker>
#include <QToolButton>
#include <memory>
#include <vector>

#include "app/widgets/control_numbers.h"
#include "common/look/controls.h"

QWidget* Row(std::initializer_list<QWidget*> parts, bool packed) {
    auto* row = new QWidget;
    auto* inside = new QHBoxLayout(row);
    inside->setContentsMargins(0, 0, 0, 0);
    for (QWidget* part : parts) inside->addWidget(part);
    // The stretch takes the spare width, so the parts stay together at the left.
    if (packed) inside->addStretch();
    return row;
}

QLabel* LabelFor(const QString& text, QWidget* part) {
    auto* label = new QLabel(text);
    // A row takes no focus itself, and its label's letter would then do nothing.
    label->setBuddy(part->focusProxy() ? part->focusProxy() : part);
    return label;
}

QWidget* LabelledRows(std::initializer_list<Labelled> rows) {
    auto* made = new QWidget;
    auto* grid = new QGridLayout(made);
    grid->setContentsMargins(0, 0, 0, 0);
    for (const Labelled& row : rows) {
        // Read once for both cells, because adding the label already raises the count. A new grid
        // counts one row, so the first pair goes into row 1 and row 0 stays empty.
        const int at = grid->rowCount();
        grid->addWidget(LabelFor(row.text, row.part), at, 0);
        grid->addWidget(row.part, at, 1);
    }
    // An empty third column takes the spare width.
    grid->setColumnStretch(2, 1);
    return made;
}

QWidget* Indented(QWidget* part) {
    QWidget* row = Row({part}, false);
    row->layout()->setContentsMargins(22, 0, 0, 0);
    return row;
}

QToolButton* IconButton(int number, const char* icon, const QString& tip) {
    auto* button = Numbered(new QToolButton, number);
    button->setIcon(QIcon::fromTheme(icon));
    button->setToolTip(tip);
    // The button shows no text, so a screen reader needs the tip as its name.
    button->setAccessibleName(tip);
    button->setAutoRaise(true);
    button->setFocusPolicy(Qt::TabFocus);
    return button;
}

void EnabledBy(QAbstractButton* button, std::initializer_list<QWidget*> parts) {
    // Copied because the array behind an initializer list ends with the call, while the connection
    // lasts as long as the button. The parts must still exist whenever it is toggled.
    const std::vector<QWidget*> all = parts;
    const auto follow = [all](bool on) {
        for (QWidget* part : all) part->setEnabled(on);
    };
    // The signal comes only with a change, so the present state is applied here.
    follow(button->isChecked());
    QObject::connect(button, &QAbstractButton::toggled, button, follow);
}

LevelBox::LevelBox(int slider)
    : m_slider(Numbered(new QSlider(Qt::Horizontal), slider)),
      m_least(new QLabel),
      m_most(Numbered(new QLabel, LevelControl::Most)) {
    m_slider->setTickPosition(QSlider::TicksBelow);
    m_slider->setTickInterval(1);
    m_slider->setPageStep(1);
    m_slider->setMinimumWidth(fontMetrics().lineSpacing() * 12);
    m_slider->setAccessibleName("圧縮レベル");
    auto* row = new QHBoxLayout(this);
    row->addWidget(new QLabel("スピード重視"));
    row->addWidget(m_least);
    row->addWidget(m_slider, 1);
    row->addWidget(m_most);
    row->addWidget(new QLabel("圧縮率重視"));
    connect(m_slider, &QSlider::valueChanged, this, [this](int level) {
        showLevel(level);
        emit moved(level);
    });
}

void LevelBox::setRange(int least, int most, int level) {
    // A new range can move the slider, and moved would then be emitted for a change that nobody
    // made with it. The title is therefore written by hand below.
    const QSignalBlocker quiet(m_slider);
    m_slider->setRange(least, most);
    m_slider->setValue(level);
    m_slider->setEnabled(true);
    m_least->setNum(least);
    m_most->setNum(most);
    // Asks the slider, which keeps its value in range: level 12 in a range of 1 to 9 is shown as
    // 9.
    showLevel(m_slider->value());
}

void LevelBox::setMethod(const QString& method) {
    m_method = method;
    showLevel(level());
}

// Only the title shows this level; the slider keeps its own value and stays disabled until
// setRange.
void LevelBox::setFixed(int level) {
    m_slider->setEnabled(false);
    showLevel(level);
}

void LevelBox::showLevel(int level) {
    // Method "Deflate" and level 5 give "圧縮レベル [Deflate: Level 5]"; without a method the brackets
    // hold just "Level 5".
    const QString method = m_method.isEmpty() ? QString() : m_method + ": ";
    setTitle(QString("圧縮レベル [%1Level %2]").arg(method).arg(level));
}
