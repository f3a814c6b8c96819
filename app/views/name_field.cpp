#include "app/views/name_field.h"

#include <QApplication>
#include <QEventLoop>
#include <QKeyEvent>
#include <QMimeDatabase>
#include <QMouseEvent>
#include <QScrollBar>
#include <algorithm>

#include "common/look/compositions.h"
#include "common/look/controls.h"
#include "common/look/look.h"

// ".txt" of "a.txt", but not ".htaccess" of "my.htaccess", which is a name of its own.
static bool IsBareExtension(const QString& text, const QString& name) {
    return text.startsWith('.') && ('.' + QMimeDatabase().suffixForFileName(name)).endsWith(text);
}

NameField::NameField(QAbstractItemView& view, std::function<QRect()> place, const QString& name, Selected selected)
    : QLineEdit(name, view.viewport()), m_view(view), m_place(std::move(place)), m_before(name) {
    // While a message is still in front, an earlier field does not notice that the keyboard goes.
    if (s_open) s_open->end(false);
    s_open = this;
    setObjectName("name");
    setAccessibleName("名前");
    setFont(view.font());
    setAutoFillBackground(true);
    setAcceptDrops(false);  // files are meant for the folder beneath, not for its name
    DropLineBreaks(this);   // one in front of the extension would be hard to find
    for (const QScrollBar* bar : {view.verticalScrollBar(), view.horizontalScrollBar()})
        connect(bar, &QScrollBar::valueChanged, this, &NameField::follow);
    connect(view.model(), &QAbstractItemModel::modelReset, this, [this] {
        end(false);
        m_taken = false;
    });
    connect(view.model(), &QAbstractItemModel::layoutChanged, this, &NameField::follow);
    connect(this, &QLineEdit::textChanged, this, &NameField::follow);
    follow();
    show();
    setFocus();
    qApp->installEventFilter(this);
    const qsizetype dot = name.lastIndexOf('.');
    if (selected == Whole || dot <= 0)
        selectAll();
    else
        setSelection(0, static_cast<int>(dot));
}

// As wide as the text with what is being composed, within the view.
void NameField::follow() {
    const QRect name = m_place();
    if (name.isEmpty()) return end(false);
    const int room = m_view.viewport()->width() - name.left() - 2;
    const int wanted = fontMetrics().horizontalAdvance(text() + m_composed) + 3 * LetterWidth(fontMetrics()) + 8;
    const int height = std::max(name.height(), fontMetrics().height() + 6);
    setGeometry(name.left(), name.center().y() - height / 2 + 1, std::min(room, std::max(name.width(), wanted)),
                height);
}

void NameField::leave() {
    // What an input method is composing belongs to the name. Another window that comes to the front breaks it off, and
    // often only the extension is left then, which nobody has typed as a name.
    if (hasFocus()) EndComposition();
    const bool isBroken = m_isComposed && text().startsWith('.') && m_before.endsWith(text());
    if (!m_ended && isBroken) setText(m_before);
    end(!m_isRefused || text() != m_before);
}

void NameField::end(bool taken) {
    if (std::exchange(m_ended, true)) return;
    m_taken = taken;
    // The key that should have cut or deleted the entry has met the field of a second click. Enter was to confirm that.
    if (taken && IsBareExtension(text(), m_before)) setText(m_before);
    const bool hadFocus = window()->focusWidget() == this;  // even if another window has the keyboard now
    hide();
    if (hadFocus) m_view.setFocus();
    if (!taken) return handOver();
    // When the key or click that ended it is done: whoever gets the name may ask a question.
    QMetaObject::invokeMethod(this, &NameField::handOver, Qt::QueuedConnection);
}

void NameField::handOver() {
    if (s_open == this) s_open.clear();
    deleteLater();
    if (!std::exchange(m_taken, false)) return;
    const QString name = text();
    emit entered(name);
    if (s_open && s_open->m_before == name) s_open->m_isRefused = true;  // so it is shown once more
}

bool NameField::finishTyping() {
    if (s_open) {
        s_open->leave();
        if (s_open) s_open->handOver();
    }
    return !s_open;  // a refused name is typed again
}

void NameField::letFinish() {
    for (bool goesOn = true; s_open && goesOn;) {
        QEventLoop loop;
        connect(s_open, &QObject::destroyed, &loop, &QEventLoop::quit);
        goesOn = loop.exec() == 0;  // else the program ends
    }
}

void NameField::afterTyping(QObject& context, const std::function<void()>& step) {
    if (s_open)
        QMetaObject::invokeMethod(&context, step, Qt::QueuedConnection);
    else
        step();
}

bool NameField::event(QEvent* event) {
    const int key = event->type() == QEvent::ShortcutOverride || event->type() == QEvent::KeyPress
                        ? static_cast<QKeyEvent*>(event)->key()
                        : 0;
    // The window has commands on these keys.
    if (event->type() == QEvent::ShortcutOverride &&
        (key == Qt::Key_Escape || key == Qt::Key_Return || key == Qt::Key_Enter)) {
        event->accept();
        return true;
    }
    // The next field is that of the folder to extract into, which would take what the user types for the next entry.
    if (event->type() == QEvent::KeyPress && (key == Qt::Key_Tab || key == Qt::Key_Backtab)) {
        end(true);
        return true;
    }
    return QLineEdit::event(event);
}

void NameField::keyPressEvent(QKeyEvent* event) {
    switch (event->key()) {
        case Qt::Key_Escape:
            return end(false);
        case Qt::Key_Return:
        case Qt::Key_Enter:
            return end(true);
        case Qt::Key_Up:
        case Qt::Key_Down:
            return;  // not through the list beneath
        default:
            QLineEdit::keyPressEvent(event);
            event->accept();
    }
}

void NameField::inputMethodEvent(QInputMethodEvent* event) {
    m_composed = event->preeditString();
    m_isComposed |= !m_composed.isEmpty();
    QLineEdit::inputMethodEvent(event);
    if (!m_composed.isEmpty()) follow();
}

void NameField::focusOutEvent(QFocusEvent* event) {
    QLineEdit::focusOutEvent(event);
    // A menu or another program: the user comes back.
    if (event->reason() != Qt::ActiveWindowFocusReason && event->reason() != Qt::PopupFocusReason) leave();
}

// The click that brings the window back may go elsewhere in it. Under Wayland it comes before the window gets the
// keyboard, so the field is never told that it has lost it.
bool NameField::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() == QEvent::MouseButtonPress && window()->focusWidget() != this) leave();
    return QLineEdit::eventFilter(watched, event);
}

SlowClick::SlowClick(QAbstractItemView& view, std::function<QRect(const QModelIndex&)> label)
    : QObject(&view), m_view(view), m_viewport(view.viewport()), m_label(std::move(label)) {
    m_timer.setSingleShot(true);
    connect(&m_timer, &QTimer::timeout, this, [this] {
        wait(false);
        emit clicked();
    });
    view.viewport()->installEventFilter(this);
    view.installEventFilter(this);
}

bool SlowClick::isSecond(const QMouseEvent& click) const {
    // The click has given the view its keyboard by now, or the desktop has, shortly before. Or it is the third of a
    // quick hand, whose second one has opened the entry.
    const bool wasQuiet =
        m_view.hasFocus() && m_sinceStir.isValid() && m_sinceStir.hasExpired(QApplication::doubleClickInterval());
    const QModelIndex index = m_view.indexAt(click.pos());
    const QItemSelection selection = m_view.selectionModel()->selection();
    const auto isThatRow = [&](const QItemSelectionRange& range) {
        return range.top() == index.row() && range.height() == 1;
    };
    return click.button() == Qt::LeftButton && click.modifiers() == Qt::NoModifier && wasQuiet && index.isValid() &&
           m_label(index).contains(click.pos()) && index == m_view.currentIndex().siblingAtColumn(0) &&
           !selection.isEmpty() && std::ranges::all_of(selection, isThatRow);
}

// Commands come from keys, menus and buttons, so all of the program's windows are watched for as long as it takes.
void SlowClick::wait(bool on) {
    if (on) {
        m_timer.start(QApplication::doubleClickInterval());
        qApp->installEventFilter(this);
    } else {
        m_timer.stop();
        qApp->removeEventFilter(this);
    }
}

bool SlowClick::eventFilter(QObject* watched, QEvent* event) {
    const bool isHere = watched == m_viewport || watched == parent();
    switch (event->type()) {
        case QEvent::MouseButtonPress:
            wait(false);
            m_armed = isHere && isSecond(*static_cast<QMouseEvent*>(event));
            break;
        case QEvent::MouseButtonRelease:
            if (!isHere) break;
            if (std::exchange(m_armed, false))
                wait(true);
            else
                m_sinceStir.start();  // comes after what a double click has opened, however long that took
            break;
        case QEvent::MouseMove:
            if (static_cast<QMouseEvent*>(event)->buttons()) m_armed = false;
            break;
        case QEvent::FocusIn:
            if (isHere) m_sinceStir.start();
            break;
        case QEvent::MouseButtonDblClick:
        case QEvent::ShortcutOverride:
        case QEvent::KeyPress:
        case QEvent::FocusOut:
        case QEvent::Wheel:
            wait(false);
            m_armed = false;
            break;
        default:
            break;
    }
    return QObject::eventFilter(watched, event);
}
