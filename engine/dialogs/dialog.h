#pragma once

#include <QDialog>
#include <QVBoxLayout>

#include "common/look/controls.h"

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

inline QString CancelText() {
    return Label("キャンセル(&C)", "&Cancel");
}
