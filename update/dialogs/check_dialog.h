#pragma once

#include "common/look/work_dialog.h"

// Dialogs 103 and 104: two centred lines while something short is fetched, and the hint that Escape stops it.
class CheckDialog : public WorkDialog {
public:
    enum Kind { WithSiteHint, Small };
    CheckDialog(QWidget* owner, Kind kind);

    void setTexts(const QString& subject, const QString& state);  // from any thread

private:
    void showNews() override;
    void showStopping() override;

    QString m_subject, m_state;
    StatusLine *m_subjectLine, *m_stateLine, *m_escapeLine;
};
