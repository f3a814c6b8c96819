/*
 * Shows two changing lines and a stop hint while a worker fetches something. The worker only
 * stores new texts under the lock with setTexts; showNews moves them into the labels, which belong
 * to the window's thread, and showStopping replaces them once the user wants to stop.
 */
#include "update/dialogs/check_dialog.h"

#include "common/look/text.h"

CheckDialog::CheckDialog(QWidget* owner, Kind kind)
    : WorkDialog(owner, "Kavoro"),
      m_subjectLine(new StatusLine(WorkControl::Subject, Qt::AlignHCenter)),
      m_stateLine(new StatusLine(WorkControl::State, Qt::AlignHCenter)),
      m_escapeLine(new StatusLine(WorkControl::EscapeHint, Qt::AlignHCenter)) {
    m_escapeLine->setText("※ ESC キーでチェックを中止");
    // The order of this list is the order on the screen.
    for (StatusLine* line : {m_subjectLine, m_stateLine, m_escapeLine}) column->addWidget(line);
    if (kind == Small) return;
    auto* hint = new QLabel("チェックが遅い場合は、[接続設定] - [高度な設定]  から、接続先を変更してみてください。");
    hint->setWordWrap(true);
    column->addWidget(hint);
}

void CheckDialog::setTexts(const QString& newSubject, const QString& newState) {
    const std::lock_guard guard(lock);
    m_subject = newSubject;
    m_state = newState;
}

void CheckDialog::showNews() {
    m_subjectLine->setText(m_subject);
    m_stateLine->setText(m_state);
}

void CheckDialog::showStopping() {
    m_subjectLine->clear();
    m_escapeLine->clear();
    m_stateLine->setText(Tr(Str::Stopping));
}
