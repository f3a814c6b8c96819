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
    // The icon with the question beside it.
    void addQuestion(QLabel* icon, TextPane* text) {
        auto* row = new QHBoxLayout;
        row->setSpacing(16);
        row->addWidget(icon, 0, Qt::AlignTop);
        row->addWidget(text, 1, Qt::AlignVCenter);
        column->addLayout(row);
    }
    // A field below its label; what belongs to it can be added.
    QVBoxLayout* addField(const QString& text, QWidget* field) {
        auto* label = new QLabel(text);
        label->setBuddy(field);
        auto* rows = new QVBoxLayout;
        rows->setSpacing(6);
        rows->addWidget(label);
        rows->addWidget(field);
        column->addLayout(rows);
        return rows;
    }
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
    return "キャンセル(&C)";
}
