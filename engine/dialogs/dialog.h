#pragma once

#include <QDialog>
#include <QPointer>
#include <QVBoxLayout>

#include "common/look/controls.h"
#include "common/look/look.h"

// What the engine's dialogs have in common: a title, a column of rows and the same room around them.
class EngineDialog : public QDialog {
public:
    EngineDialog(QWidget* owner, const QString& title) : QDialog(owner), column(new QVBoxLayout(this)) {
        setWindowTitle(title);
        column->setContentsMargins(20, 20, 20, 16);
        column->setSpacing(16);
    }

protected:
    QPushButton* addAnswer(const QString& text, int number) {
        auto* button = Numbered(new QPushButton(text, this), number);
        connect(button, &QPushButton::clicked, this, [this, number] { done(number); });
        return button;
    }
    QVBoxLayout* column;
};

// The buttons that most dialogs have.
constexpr int okButton = 1, cancelButton = 2;

inline QString CancelText() { return Label("キャンセル(&C)", "&Cancel"); }

// A dialog that may lose its owner, and with it its life, while it is open.
template <typename Dialog>
class Shown {
public:
    template <typename... Values>
    explicit Shown(Values&&... values) : dialog(new Dialog(std::forward<Values>(values)...)) {}
    ~Shown() { delete dialog; }
    Shown(const Shown&) = delete;
    Shown& operator=(const Shown&) = delete;

    // The number of the button; `closed` when there was none, and without a display.
    int ask(int closed = cancelButton) const {
        if (!HasDisplay()) return closed;
        const int answer = dialog->exec();
        return dialog && answer != QDialog::Rejected ? answer : closed;
    }
    Dialog* operator->() const { return dialog; }

private:
    QPointer<Dialog> dialog;
};
