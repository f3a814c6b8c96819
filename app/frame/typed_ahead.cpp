#include "app/frame/typed_ahead.h"

#include <QApplication>
#include <algorithm>
#include <utility>

#include "app/frame/main_frame.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"

namespace {

// The user goes on with the next entry at once, and needs no look at what has come of the last.
bool isStepOfMany(const ArcOperation* operation) {
    constexpr OperationKind kinds[] = {OperationKind::Rename, OperationKind::Delete, OperationKind::NewFolder,
                                       OperationKind::NewFile};
    return operation && std::ranges::find(kinds, operation->kind) != std::end(kinds);
}

}  // namespace

TypedAhead::TypedAhead(CMainFrame& window) : QObject(&window), m_window(window) {
    connect(&window.document(), &CKAVORODoc::busyChanged, this, &TypedAhead::follow);
}

void TypedAhead::follow() {
    ArcOperation* const operation = m_window.document().operation();
    if (!isStepOfMany(operation)) return;
    operation->mayOpenWindow = false;  // the progress would take the keyboard from the list, and the next keys with it
    if (std::exchange(m_isOn, true)) return;
    qApp->installEventFilter(this);
    typeWhenIdle();
}

// And not for a question, a menu or the folder to extract into.
bool TypedAhead::isForList() const {
    const QWidget* focus = m_window.focusWidget();
    return m_window.isActiveWindow() && !QApplication::activeModalWidget() && !QApplication::activePopupWidget() &&
           (m_window.list().isAncestorOf(focus) || m_window.tree().isAncestorOf(focus) || focus == &m_window.tree());
}

bool TypedAhead::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::MouseButtonPress) m_keys.clear();  // they meant what was selected before
    const bool isKey = event->type() == QEvent::KeyPress || event->type() == QEvent::ShortcutOverride;
    const bool isFirst = m_keys.empty();
    if (!isKey || event == m_typed || (isFirst && !isStepOfMany(m_window.document().operation()))) return false;
    const auto& key = *static_cast<QKeyEvent*>(event);
    const bool opensMenu = key.key() == Qt::Key_Alt || key.modifiers() & Qt::AltModifier;
    if (key.key() == Qt::Key_Escape || opensMenu || !isForList()) {
        m_keys.clear();
        return false;
    }
    event->accept();  // or it would become a command at once
    const bool isOneEnterTooMany = isFirst && (key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter);
    if (event->type() == QEvent::KeyPress && !isOneEnterTooMany) m_keys.emplace_back(key.clone());
    return true;
}

// Each key gets a turn of the event loop, because a name is handed over in the one after its Enter.
void TypedAhead::typeWhenIdle() {
    const auto wait = [this] { m_window.document().whenIdle([this] { typeNext(); }); };
    QMetaObject::invokeMethod(this, wait, Qt::QueuedConnection);
}

void TypedAhead::typeNext() {
    if (!m_keys.empty() && isForList()) {
        const std::unique_ptr<QKeyEvent> key = std::move(m_keys.front());
        m_keys.pop_front();
        press(*m_window.focusWidget(), *key);
        return typeWhenIdle();
    }
    m_keys.clear();
    m_isOn = false;
    qApp->removeEventFilter(this);
}

// As the desktop brings a key: the widget may claim it, else it is a command, else the widget gets it after all.
void TypedAhead::press(QWidget& target, QKeyEvent& key) {
    const auto send = [&](QKeyEvent& own) {
        m_typed = &own;
        QCoreApplication::sendEvent(&target, &own);
        m_typed = nullptr;
    };
    QKeyEvent offer(QEvent::ShortcutOverride, key.key(), key.modifiers(), key.text());
    offer.ignore();
    send(offer);
    const QKeySequence keys(key.keyCombination());
    const QList<QAction*> actions = offer.isAccepted() ? QList<QAction*>() : m_window.actions();
    const auto command = std::ranges::find_if(
        actions, [&](const QAction* action) { return action->isEnabled() && action->shortcuts().contains(keys); });
    if (command != actions.end())
        (*command)->trigger();
    else
        send(key);
}
