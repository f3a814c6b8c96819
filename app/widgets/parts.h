#pragma once

#include <QGroupBox>
#include <QSlider>
#include <initializer_list>

class QAbstractButton;
class QLabel;
class QToolButton;

// Parts that the dialogs about new archives share.

// Side by side, without margins of its own; what can grow takes the room that is left, or with `packed` nobody.
QWidget* Row(std::initializer_list<QWidget*> parts, bool packed = true);
// A label whose access letter leads to the part.
QLabel* LabelFor(const QString& text, QWidget* part);
// Below each other, each behind its label.
struct Labelled {
    const char* text;
    QWidget* part;
};
QWidget* LabelledRows(std::initializer_list<Labelled> rows);
// Further in, below the box that it belongs to.
QWidget* Indented(QWidget* part);
// A small button with an icon of the theme; the tip is also its name for screen readers.
QToolButton* IconButton(int number, const char* icon, const QString& tip);
// The parts can be used only while the button is checked.
void EnabledBy(QAbstractButton* button, std::initializer_list<QWidget*> parts);

// A slider for the compression level, with its ends and its value in words. `slider` is its control number.
class LevelBox : public QGroupBox {
    Q_OBJECT

public:
    explicit LevelBox(int slider);

    void setRange(int least, int most, int level);
    int level() const { return m_slider->value(); }
    int most() const { return m_slider->maximum(); }
    void setMethod(const QString& method);  // stands before the level in the title; empty: none
    void setFixed(int level);               // shows a level that cannot be changed now

signals:
    void moved(int level);  // by the user

private:
    void showLevel(int level);

    QSlider* m_slider;
    QLabel *m_least, *m_most;
    QString m_method;
};
