#include "common/look/controls.h"

#include <QApplication>
#include <QIcon>
#include <QTextDocument>
#include <QTimer>
#include <QValidator>
#include <QWindow>
#include <algorithm>
#include <cmath>
#include <memory>

#include "common/look/at_work.h"
#include "common/look/seen_first.h"
#include "common/look/small_screen.h"
#include "common/look/text.h"
#include "common/look/wayland.h"

QLabel* IconLabel(const QString& name, int size) {
    auto* label = new QLabel;
    label->setPixmap(QIcon::fromTheme(name).pixmap(QSize(size, size), label->devicePixelRatio()));
    label->setFixedSize(size, size);
    return label;
}

namespace {

// A click may give the keyboard to a window behind the dialog, which takes no input now: Wayland knows no modal
// windows, and under X11 Qt hands it on only to a dialog that blocks the whole program.
void keepKeyboard(QWidget* dialog) {
    QObject::connect(qApp, &QGuiApplication::focusWindowChanged, dialog, [dialog](const QWindow* window) {
        if (window && QApplication::activeModalWidget() == dialog && !dialog->isMinimized() &&
            window->isAncestorOf(dialog->windowHandle()))
            dialog->activateWindow();
    });
}

class WithoutLineBreaks : public QValidator {
public:
    using QValidator::QValidator;
    State validate(QString& text, int& cursor) const override {
        const auto isBreak = [](QChar letter) {
            return letter == '\n' || letter == '\r' || letter == QChar::LineSeparator ||
                   letter == QChar::ParagraphSeparator;
        };
        cursor -= static_cast<int>(std::count_if(text.cbegin(), text.cbegin() + cursor, isBreak));
        text.removeIf(isBreak);
        return Acceptable;
    }
};

}  // namespace

void DropLineBreaks(QLineEdit* field) {
    field->setValidator(new WithoutLineBreaks(field));
}

QLineEdit* PasswordField(const QString& text) {
    auto* field = new QLineEdit(text);
    field->setEchoMode(QLineEdit::Password);
    DropLineBreaks(field);
    return field;
}

TextPane::TextPane(const QString& text, int mostLines) : m_mostLines(mostLines) {
    setReadOnly(true);
    setTextInteractionFlags(Qt::TextSelectableByMouse);
    setFocusPolicy(Qt::ClickFocus);
    setFrameShape(NoFrame);
    setWordWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    viewport()->setAutoFillBackground(false);
    document()->setDocumentMargin(0);
    setMessage(text);
}

void TextPane::setMessage(const QString& text) {
    setPlainText(WithoutTurns(text));
    updateGeometry();
}

QSize TextPane::sizeHint() const {
    const int line = fontMetrics().lineSpacing();
    const std::unique_ptr<QTextDocument> copy(document()->clone());
    copy->setDefaultFont(font());
    copy->setTextWidth(-1);
    const int width = qBound(line * 14, static_cast<int>(std::ceil(copy->idealWidth())) + 1, line * 26);
    copy->setTextWidth(width);
    const int height = static_cast<int>(std::ceil(copy->size().height())), most = line * m_mostLines;
    return height <= most ? QSize(width, height) : QSize(width + 20, most);  // room for the scroll bar
}

// A bar that came while the dialog was still small would narrow the text, which then needs the bar for good.
void TextPane::resizeEvent(QResizeEvent* event) {
    const bool fits = sizeHint().height() < fontMetrics().lineSpacing() * m_mostLines;
    setVerticalScrollBarPolicy(fits ? Qt::ScrollBarAlwaysOff : Qt::ScrollBarAsNeeded);
    QTextEdit::resizeEvent(event);
}

QHBoxLayout* ButtonRow(std::initializer_list<QPushButton*> buttons) {
    auto* row = new QHBoxLayout;
    row->setSpacing(8);
    row->addStretch();
    for (QPushButton* button : buttons) {
        button->setMinimumWidth(button->fontMetrics().lineSpacing() * 5);
        row->addWidget(button);
    }
    (*buttons.begin())->setDefault(true);
    return row;
}

void KeepFromTyping(QPushButton* stopButton) {
    keepKeyboard(stopButton->window());
    LetBeSeenFirst(stopButton->window(), 0, Guarded::Keys);
    stopButton->setAutoDefault(false);
    stopButton->setDefault(false);
    stopButton->window()->setFocus();  // else Qt gives it to the dialog's first control
    // Only such a button takes Enter, and as long as it has the focus, it may. The focus also leaves a button that is
    // being destroyed and is no button any more.
    QObject* const watched = stopButton;
    QObject::connect(qApp, &QApplication::focusChanged, watched, [watched](const QWidget*, const QWidget* now) {
        if (auto* button = qobject_cast<QPushButton*>(watched)) button->setAutoDefault(now == button);
    });
}

QWidget* FrontWindow() {
    if (QWidget* modal = QApplication::activeModalWidget()) return modal;
    if (QWidget* active = QApplication::activeWindow()) return active;
    const QWidgetList windows = QApplication::topLevelWidgets();
    const auto shown = std::ranges::find_if(windows, [](const QWidget* window) {
        return window->windowType() == Qt::Window && window->isVisible() && !window->isMinimized();
    });
    return shown == windows.end() ? nullptr : *shown;
}

int RunDialog(QDialog* dialog) {
    const QPointer<QWidget> owner = dialog->parentWidget() ? dialog->parentWidget()->window() : nullptr;
    if (owner && owner->isMinimized()) owner->setWindowState(owner->windowState() & ~Qt::WindowMinimized);
    ScrollWhereScreenIsSmall(dialog);
    // When exec() has shown it.
    QTimer::singleShot(0, dialog, [dialog] {
        dialog->activateWindow();
        QApplication::alert(dialog);
    });
    if (IsWayland()) keepKeyboard(dialog);
    // Also between its closing and the return from it, when events may still come.
    const AtWork asking(AtWork::Handler);
    const int answer = dialog->exec();
    // The click that answers a dialog may also give it the keyboard, and Qt can learn of that when the dialog's window
    // has gone already. Under Wayland it would crash here, where it activates a window on behalf of that one.
    const QWindow* const focus = QGuiApplication::focusWindow();
    if (focus && !focus->handle()) return answer;
    // After a chain of dialogs some desktops would leave the keyboard with none of our windows.
    if (owner && owner->isVisible() && QApplication::applicationState() == Qt::ApplicationActive)
        owner->activateWindow();
    return answer;
}
