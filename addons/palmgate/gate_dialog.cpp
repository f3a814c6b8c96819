/*
 * Puts questions from a worker thread to the user and carries the answers back. ask enables the
 * field and then waits on the worker; accept, in the window's thread, stores the text in m_answer
 * and raises m_answered, which ask takes down again. reject or the end of the program sets
 * cancelled, which ends the wait. Between questions the field is locked.
 */
#include "addons/palmgate/gate_dialog.h"

#include <QFormLayout>
#include <QLineEdit>
#include <chrono>
#include <thread>
#include <utility>

#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"

GateDialog::GateDialog(QWidget* owner)
    : QDialog(owner),
      m_prompt(new QLabel(this)),
      m_hint(Numbered(new QLabel(this), HintNumber)),
      m_field(Numbered(new QLineEdit(this), FieldNumber)),
      m_ok(Numbered(new QPushButton("&OK", this), Button::Ok)) {
    setWindowTitle("Kavoro");
    setModal(true);
    auto* cancel = Numbered(new QPushButton("キャンセル(&C)", this), Button::Cancel);
    connect(m_ok, &QPushButton::clicked, this, &GateDialog::accept);
    connect(cancel, &QPushButton::clicked, this, &GateDialog::reject);
    // The texts come from PAM modules; as plain text, a "<" in them is not taken for markup.
    for (QLabel* label : {m_prompt, m_hint}) label->setTextFormat(Qt::PlainText);
    m_hint->setWordWrap(true);

    auto* question = new QHBoxLayout;
    question->setSpacing(16);
    question->addWidget(IconLabel("dialog-password"));
    question->addWidget(new QLabel("この操作を続行するには認証が必要です。"), 1);
    auto* form = new QFormLayout;
    form->addRow(m_prompt, m_field);
    form->addRow(m_hint);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(20, 20, 20, 16);
    column->setSpacing(14);
    column->addLayout(question);
    column->addLayout(form);
    column->addLayout(ButtonRow({m_ok, cancel}));
    column->setSizeConstraint(QLayout::SetFixedSize);
    enableAnswer(false);
}

void GateDialog::enableAnswer(bool enabled) {
    m_field->clear();
    // Read-only and not disabled, because a disabled field could not keep the focus between two
    // questions.
    m_field->setReadOnly(!enabled);
    m_ok->setEnabled(enabled);
    m_field->setFocus();
}

// Polls, because RunOnWorker can only set a flag when the program is told to end.
std::optional<std::string> GateDialog::ask(const std::string& prompt, bool secret) {
    RunInWindow([&] {
        m_prompt->setText(ToQString(prompt).trimmed());
        m_field->setAccessibleName(m_prompt->text());
        m_field->setEchoMode(secret ? QLineEdit::Password : QLineEdit::Normal);
        enableAnswer(true);
    });
    // Taking the flag and clearing it in one step readies it for the next question. A cancel is
    // noticed after about 20 milliseconds at the latest.
    while (!m_answered.exchange(false)) {
        if (cancelled) return std::nullopt;
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    return std::exchange(m_answer, {});
}

void GateDialog::tell(const QString& text) {
    RunInWindow([&] { m_hint->setText(text); });
}

void GateDialog::accept() {
    // Read before enableAnswer, which empties the field.
    m_answer = FromQString(m_field->text());
    m_hint->clear();
    enableAnswer(false);
    // Set last: from here on the worker may move m_answer away.
    m_answered = true;
}

void GateDialog::reject() {
    cancelled = true;
    QDialog::reject();
}
