#pragma once

#include <QDialog>
#include <QElapsedTimer>
#include <atomic>
#include <cstdint>
#include <optional>
#include <string>

#include "common/look/logout_hold.h"

class QLabel;
class QProgressBar;
class QPushButton;
class QTimer;

// What the dialog says it is doing.
enum class ProgressKind {
    Copy,
    Read,
    Extract,
    Test,
    Create,
    Update,
    Delete,
    Rewrite,
    Comment,
    Convert,
    Encrypt,
    Decrypt,
    Repair,
    Offsets,
    Split
};

// Shows how far an operation is: item, bar, counts and time left. Its owner window is blocked while it is shown, unless
// its maker makes it non-modal, and minimised with it. It belongs to the window thread; only cancelled() may be asked
// from anywhere. It goes away when it is destroyed.
class ProgressDialog : public QDialog {
    Q_OBJECT

public:
    ProgressDialog(QWidget* owner, ProgressKind kind);
    ~ProgressDialog() override;

    void setTotal(uint64_t bytes);  // starts the bar and the time again; 0: not known
    void setPosition(uint64_t bytes);
    void setItem(const std::string& path);
    void setCounts(int64_t done, int64_t total);
    void setStatus(const std::string& text, bool mayCancel);  // without a text the usual phase is shown
    void tell(const QString& text);                           // in place of any phase, from now on
    // The user wants to see none, unless there is something to tell in it.
    void keepUnseen() { m_isUnseen = true; }
    bool isUnseen() const { return m_isUnseen; }
    bool cancelled() const { return m_cancelWanted; }

    void reject() override;  // Esc, the title bar and the button: asks to cancel, the dialog stays

protected:
    void resizeEvent(QResizeEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    void showTimeLeft();
    void showItem();
    void updateCancel();

    QLabel* m_phase;
    QProgressBar* m_bar;
    QLabel* m_item;
    QLabel* m_counts;
    QLabel* m_timeLeft;
    QPushButton* m_cancel;
    QTimer* m_everySecond;
    QString m_usualPhase, m_told, m_itemPath;
    QElapsedTimer m_running, m_itemShown;
    std::optional<LogoutHold> m_logoutHold;
    uint64_t m_total = 0, m_done = 0;
    bool m_mayCancel = true, m_isUnseen = false;
    std::atomic<bool> m_cancelWanted = false;
};
