#pragma once

#include <QElapsedTimer>
#include <QLabel>
#include <QProgressBar>
#include <QStatusBar>

class EntryListModel;
struct ArcOperation;
struct TabData;

// Left what is selected or being done, right the archive's counts or the progress.
class ArchiveStatusBar : public QStatusBar {
    Q_OBJECT

public:
    explicit ArchiveStatusBar(QWidget* parent = nullptr);

    void showCounts(const TabData& tab, const EntryListModel& rows);  // of the rows in view, and of the whole archive
    void showText(const QString& text);
    void showProgress(const ArcOperation* operation);  // null: idle

private:
    void resizeEvent(QResizeEvent* event) override;
    void shareRoom();

    QLabel* m_text;
    QLabel* m_counts;
    QProgressBar* m_progress;
    QElapsedTimer m_atWork;
};
