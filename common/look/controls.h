#pragma once

#include <QDialog>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPointer>
#include <QPushButton>
#include <QTextEdit>
#include <initializer_list>
#include <utility>

#include "common/look/look.h"
#include "common/text/texts.h"

// Small parts that all dialogs are made of. A control's number is its objectName, so that tests find it.

template <typename Control>
Control* Numbered(Control* control, int number) {
    control->setObjectName(QString::number(number));
    return control;
}

// The freedesktop icon of that name as a label of 48 pixels, sharp on every screen.
QLabel* IconLabel(const QString& name, int size = 48);

// Drops line breaks, with which many copied texts end: a plain field keeps them without showing them, so that a search
// finds nothing, a file gets another name than the one shown, the right password opens nothing, and a new one could
// never be typed again.
void DropLineBreaks(QLineEdit* field);

// Masks what is typed and drops line breaks.
QLineEdit* PasswordField(const QString& text = {});

// Text that is read, not changed: breaks long names where it must, can be selected and copied, takes the colours of the
// dialog around it and scrolls when it is taller than `mostLines`.
class TextPane : public QTextEdit {
public:
    explicit TextPane(const QString& text, int mostLines = 24);
    void setMessage(const QString& text);
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    int m_mostLines;
};

// The row of buttons at the foot of a dialog: pushed to the right, the first one is the default. They must be children
// of the dialog already, or it does not learn of its default.
QHBoxLayout* ButtonRow(std::initializer_list<QPushButton*> buttons);

// For the button that stops work, in a dialog that opens by itself and takes the keyboard: who types on for the window
// below, or in another program, would press it with the next Space or Enter. Those press it only after Tab has chosen
// it, and an Esc in the midst of typing doesn't count: LetBeSeenFirst. The mouse always stops the work.
void KeepFromTyping(QPushButton* stopButton);

// The window that a question belongs to when its caller names none: the open dialog, else the active window, else one
// that is shown, because none is active while the program starts or one box follows another.
QWidget* FrontWindow();

// Shows the dialog in front of everything, also when its owner was minimised, and waits for its answer.
int RunDialog(QDialog* dialog);

// A dialog that may lose its owner, and with it its life, while it is open. Without an owner it gets the FrontWindow:
// one that belongs to none can vanish behind the others, and the program seems to hang.
template <typename Dialog>
class Shown {
public:
    template <typename... Values>
    explicit Shown(Values&&... values) : m_dialog(new Dialog(std::forward<Values>(values)...)) {}
    ~Shown() { delete m_dialog; }
    Shown(const Shown&) = delete;
    Shown& operator=(const Shown&) = delete;

    // The number of the button; `closed` when there was none, and without a display.
    int ask(int closed) const {
        if (!HasDisplay()) return closed;
        if (!m_dialog->parentWidget()) m_dialog->setParent(FrontWindow(), m_dialog->windowFlags());
        const int answer = RunDialog(m_dialog);
        return m_dialog && answer != QDialog::Rejected ? answer : closed;
    }
    Dialog* operator->() const { return m_dialog; }

private:
    QPointer<Dialog> m_dialog;
};
