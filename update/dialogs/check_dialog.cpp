#include "update/dialogs/check_dialog.h"

#include "common/look/text.h"

CheckDialog::CheckDialog(QWidget* owner, Kind kind)
    : WorkDialog(owner, "Kavoro"),
      subjectLine(new StatusLine(WorkControl::Subject, Qt::AlignHCenter)),
      stateLine(new StatusLine(WorkControl::State, Qt::AlignHCenter)),
      escapeLine(new StatusLine(WorkControl::EscapeHint, Qt::AlignHCenter)) {
    escapeLine->setText("※ ESC キーでチェックを中止");
    for (StatusLine* line : {subjectLine, stateLine, escapeLine}) column->addWidget(line);
    if (kind == Small) return;
    auto* hint = new QLabel("チェックが遅い場合は、[接続設定] - [高度な設定]  から、接続先を変更してみてください。");
    hint->setWordWrap(true);
    column->addWidget(hint);
}

void CheckDialog::setTexts(const QString& newSubject, const QString& newState) {
    const std::lock_guard guard(lock);
    subject = newSubject;
    state = newState;
}

void CheckDialog::showNews() {
    subjectLine->setText(subject);
    stateLine->setText(state);
}

void CheckDialog::showStopping() {
    subjectLine->clear();
    escapeLine->clear();
    stateLine->setText(Tr(Str::Stopping));
}
