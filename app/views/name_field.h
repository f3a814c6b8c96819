#pragma once

#include <QAbstractItemView>
#include <QElapsedTimer>
#include <QLineEdit>
#include <QPointer>
#include <QTimer>
#include <functional>

#include "common/look/at_work.h"

// A field over a name in the list or the tree, in which the user types another one. Enter, Tab or going elsewhere takes
// it, unless only the extension is left of it; Esc doesn't. Nor does going elsewhere from a name that was refused and
// is still the same: the user has been told. Either way the field goes. It follows the rows beneath and goes with them:
// a name is never handed over once there are others.
class NameField : public QLineEdit {
    Q_OBJECT

public:
    enum Selected { Stem, Whole };  // Stem: up to the extension, which mostly stays
    // `place` tells where the name stands in the viewport now; nowhere: it is gone.
    NameField(QAbstractItemView& view, std::function<QRect()> place, const QString& name, Selected selected);

    // For a step of the user's that may change what the view shows, and does not move the keyboard: the name that is
    // being typed counts first. False: it cannot be, and the user goes on typing.
    static bool finishTyping();

    // For a click that may change what the view shows, and has just ended the typing: first the name is handed over.
    // Without a name it counts at once.
    static void afterTyping(QObject& context, const std::function<void()>& step);

    static bool isOpen() { return s_open; }
    // The user has ended the name, and whoever gets it has not heard of it yet.
    static bool isHandingOver() { return s_open && s_open->m_ended && s_open->m_taken; }
    // For what is about to change the rows beneath: waits until the user has ended what he types.
    static void letFinish();

signals:
    void entered(const QString& name);  // from the event loop or finishTyping(), because messages may follow

protected:
    bool event(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void inputMethodEvent(QInputMethodEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void follow();
    void leave();
    void end(bool taken);
    void handOver();

    inline static QPointer<NameField> s_open;  // one name at a time

    QAbstractItemView& m_view;
    std::function<QRect()> m_place;
    const QString m_before;
    const AtWork m_atWork{AtWork::User};  // until the name has been dealt with
    bool m_ended = false, m_taken = false, m_isRefused = false;
    QString m_composed;         // by an input method, and not part of the text yet
    bool m_isComposed = false;  // with an input method
};

// A second click on the one selected name, too slow for a double click, means to change it. One that brings the
// keyboard to the view, or the window to the front, is no second click, nor is the third of three quick ones. Whatever
// the user does next ends the waiting.
class SlowClick : public QObject {
    Q_OBJECT

public:
    // `label` tells where in a row the name stands.
    SlowClick(QAbstractItemView& view, std::function<QRect(const QModelIndex&)> label);

signals:
    void clicked();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    bool isSecond(const QMouseEvent& click) const;
    void wait(bool on);

    QAbstractItemView& m_view;
    const QObject* const m_viewport;  // sends events until the view is gone, which then can't be asked any more
    std::function<QRect(const QModelIndex&)> m_label;
    QTimer m_timer;
    QElapsedTimer m_sinceStir;  // since the view got the keyboard, or the last other click
    bool m_armed = false;
};
