#pragma once

#include <QDialog>
#include <QLabel>
#include <QProgressBar>
#include <QVBoxLayout>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>

#include "common/look/controls.h"

// One line of text that is shortened in its middle when it is too long, and so never widens its dialog.
class StatusLine : public QLabel {
public:
    explicit StatusLine(int number, Qt::Alignment alignment = Qt::AlignLeft);

protected:
    void paintEvent(QPaintEvent* event) override;
};

// What the progress dialogs of the libraries share. The caller shows one, gives its work to RunOnWorker with
// stopFlag(), and lets the dialog die afterwards. Escape, the stop button and the close box only ask the work to stop.
// The owner takes no input meanwhile, and must outlive the dialog.
class WorkDialog : public QDialog {
public:
    void start();  // shows it, when there is a display

    std::atomic<bool>* stopFlag() { return &m_stop; }
    bool stopped() const { return m_stop; }

    void reject() override;

protected:
    WorkDialog(QWidget* owner, const QString& title);

    // For the worker's news: they are stored under `lock`, and showNews() is called with it five times a second.
    virtual void showNews() = 0;
    virtual void showStopping() {}
    void closeEvent(QCloseEvent* event) override;

    QProgressBar* makeBar();
    QPushButton* makeStopButton();
    static void showShare(QProgressBar* bar, uint64_t done, uint64_t total);

    std::mutex lock;
    QVBoxLayout* column;

private:
    QPushButton* m_stopButton = nullptr;
    std::atomic<bool> m_stop = false;
};

// A count of bytes as kilobytes, rounded up and grouped by three digits: "1,206".
std::string FormatKilobytes(uint64_t bytes);

// The numbers of the controls in these dialogs.
namespace WorkControl {
constexpr int Stop = 2, Bar = 1000, Name = 1001, Size = 1002, State = 1014, Subject = 1015, EscapeHint = 1024,
              Install = 1364, SaveOnly = 1365, InstallAndSave = 1366;
}
