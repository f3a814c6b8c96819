#pragma once

#include <QDialog>
#include <atomic>
#include <optional>
#include <string>

class QLabel;
class QLineEdit;
class QPushButton;

// Shows PAM's questions and hints one after the other. It stays open while a worker talks to PAM; Cancel hides it.
class GateDialog : public QDialog {
public:
    static constexpr int FieldNumber = 1006, HintNumber = 1014;

    explicit GateDialog(QWidget* owner);

    // For the worker. ask() waits for the user; nothing when they cancelled.
    std::optional<std::string> ask(const std::string& prompt, bool secret);
    void tell(const QString& text);

    std::atomic<bool> cancelled = false;

private:
    void accept() override;
    void reject() override;
    void enableAnswer(bool enabled);

    QLabel *m_prompt, *m_hint;
    QLineEdit* m_field;
    QPushButton* m_ok;
    std::string m_answer;  // the worker's once m_answered is set
    std::atomic<bool> m_answered = false;
};
