#pragma once

#include <QKeyEvent>
#include <QObject>
#include <deque>
#include <memory>

class CMainFrame;

// Who numbers pages types on while the last name is still being written into the archive. What he types for the list
// meanwhile is kept, and typed again when the list is ready. Without it F2 was lost, the list looked for the name, and
// the next F2 gave its name to the wrong page.
class TypedAhead : public QObject {
public:
    explicit TypedAhead(CMainFrame& window);

private:
    bool eventFilter(QObject* watched, QEvent* event) override;
    bool isForList() const;
    void follow();
    void typeWhenIdle();
    void typeNext();
    void press(QWidget& target, QKeyEvent& key);

    CMainFrame& m_window;
    std::deque<std::unique_ptr<QKeyEvent>> m_keys;
    const QEvent* m_typed = nullptr;  // our own, which goes to its widget
    bool m_isOn = false;
};
