/*
 * Brings a window back to the place it had when it was last hidden, together with the layout of a
 * table header if one is given. An event filter owned by the window does both: the first show
 * restores, and each hide stores. What was restored or centred is then fitted to the screen.
 */
#include <QEvent>
#include <QGuiApplication>
#include <QHeaderView>
#include <QPointer>
#include <QScreen>
#include <QStyle>
#include <algorithm>

#include "common/look/look.h"
#include "common/settings/profile.h"

namespace {

// Lives as long as the window that it watches.
class PlaceKeeper : public QObject {
public:
    PlaceKeeper(QWidget* window, const Setting& place, QHeaderView* header, const std::optional<Setting>& columns)
        : QObject(window), m_window(window), m_place(place), m_header(header), m_columns(columns) {
        window->installEventFilter(this);
    }

private:
    bool eventFilter(QObject* watched, QEvent* event) override {
        // Spontaneous events come from the window system, for instance when the user minimises the
        // window. Only a show or hide by the program itself counts.
        if (watched != m_window || event->spontaneous()) return false;
        if (event->type() == QEvent::Show && !std::exchange(m_restored, true)) restore();
        if (event->type() == QEvent::Hide) store();
        return false;
    }

    void restore() {
        const auto stored = [](const Setting& setting) { return QByteArray::fromStdString(GetProfileBinary(setting)); };
        if (m_header && m_columns) m_header->restoreState(stored(*m_columns));
        // Also false when nothing is stored yet or the data can't be read.
        if (!m_window->restoreGeometry(stored(m_place))) centre();
        FitOnScreen(m_window);
    }

    // Qt does that for dialogs without a place, but only after this.
    void centre() {
        const QWidget* owner = m_window->parentWidget();
        const QRect around = owner ? owner->window()->frameGeometry() : m_window->screen()->availableGeometry();
        QRect middle = m_window->geometry();
        middle.moveCenter(around.center());
        m_window->setGeometry(middle);
    }

    void store() {
        // Columns and place are written in one transaction, so that they are committed together.
        ProfileTransaction together;
        if (m_header && m_columns) WriteProfileBinary(*m_columns, m_header->saveState().toStdString());
        WriteProfileBinary(m_place, m_window->saveGeometry().toStdString());
        together.commit();
    }

    QWidget* m_window;
    const Setting m_place;
    QPointer<QHeaderView> m_header;
    const std::optional<Setting> m_columns;
    bool m_restored = false;
};

}  // namespace

void FitOnScreen(QWidget* window) {
    if (window->isMaximized()) return;
    QRect place = window->geometry();
    const QScreen* screen = QGuiApplication::screenAt(place.center());
    QRect room = (screen ? screen : window->screen())->availableGeometry();
    // The geometry doesn't include the title bar, so the room for it is taken off at the top.
    // Otherwise a window at the upper edge could not be dragged.
    room.setTop(room.top() + window->style()->pixelMetric(QStyle::PM_TitleBarHeight, nullptr, window));
    place.setSize(place.size().boundedTo(room.size()));
    // The size is already bounded, so neither move pushes the opposite edge out. In a room from 0
    // to 1919, a window 400 wide at 1800 ends at 2199; its right edge moves to 1919 and its left
    // one to 1520.
    place.moveBottomRight({std::min(place.right(), room.right()), std::min(place.bottom(), room.bottom())});
    place.moveTopLeft({std::max(place.left(), room.left()), std::max(place.top(), room.top())});
    window->setGeometry(place);
}

// To be called before the window is first shown, because restoring waits for that event.
void KeepDialogPlace(QWidget* window, const Setting& place, QHeaderView* header,
                     const std::optional<Setting>& columns) {
    new PlaceKeeper(window, place, header, columns);
}
