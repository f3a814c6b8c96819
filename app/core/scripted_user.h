#pragma once

#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QApplication>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QLineEdit>
#include <QPushButton>
#include <QTimer>
#include <QWidget>
#include <deque>
#include <vector>

#include "common/testing/window_tests.h"

// For tests: sits before the windows while the tested code runs, notes what message boxes say and presses a button by
// its control number. What the script doesn't foresee is closed.
class ScriptedUser {
public:
    struct Answer {
        int button;
        QString typed = {};  // into the first field
    };

    explicit ScriptedUser(std::deque<Answer> answers = {}) : m_answers(std::move(answers)) {
        QObject::connect(&m_timer, &QTimer::timeout, [this] { look(); });
        m_timer.start(1);
    }

    std::vector<QString> said;  // texts of the boxes, or the dialogs' titles

private:
    void look() {
        QWidget* window = QApplication::activeModalWidget();
        if (!window || !window->isVisible()) return;
        if (window->inherits("ProgressDialog")) return;  // no question; it appears whenever the machine is slow
        said.push_back(window->accessibleDescription().isEmpty() ? window->windowTitle()
                                                                 : window->accessibleDescription());
        if (m_answers.empty()) {
            window->close();
            return;
        }
        const Answer answer = m_answers.front();
        m_answers.pop_front();
        if (auto* field = window->findChild<QLineEdit*>(); field && !answer.typed.isEmpty())
            field->setText(answer.typed);
        if (auto* button = window->findChild<QAbstractButton*>(QString::number(answer.button)))
            button->click();
        else
            window->close();
    }

    std::deque<Answer> m_answers;
    QTimer m_timer;
};

// Chooses the type that begins so in the shown save dialog.
inline void ChooseFileType(QFileDialog& dialog, const QString& type) {
    auto* types = dialog.findChild<QComboBox*>("fileTypeCombo");
    const int place = types->findText(type, Qt::MatchStartsWith);
    ASSERT_GE(place, 0) << type.toStdString();
    types->setCurrentIndex(place);
    emit types->activated(place);
    emit types->textActivated(types->itemText(place));
}

// Answers the next save dialog: with the file type that begins so, and another name than the proposed one.
inline void ChooseInSaveDialog(const QString& type, const QString& name = {}) {
    WhenDialogOpens([type, name](QWidget* window) {
        auto* dialog = qobject_cast<QFileDialog*>(window);
        ASSERT_TRUE(dialog);
        ChooseFileType(*dialog, type);
        if (!name.isEmpty()) dialog->findChild<QLineEdit*>("fileNameEdit")->setText(name);
        dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save)->click();
    });
}
