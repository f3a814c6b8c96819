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
        : QObject(window), window(window), place(place), header(header), columns(columns) {
        window->installEventFilter(this);
    }

private:
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (watched != window || event->spontaneous()) return false;
        if (event->type() == QEvent::Show && !std::exchange(restored, true)) restore();
        if (event->type() == QEvent::Hide) store();
        return false;
    }

    void restore() {
        const auto stored = [](const Setting& setting) { return QByteArray::fromStdString(GetProfileBinary(setting)); };
        if (header && columns) header->restoreState(stored(*columns));
        if (!window->restoreGeometry(stored(place))) centre();
        FitOnScreen(window);
    }

    // Qt does that for dialogs without a place, but only after this.
    void centre() {
        const QWidget* owner = window->parentWidget();
        const QRect around = owner ? owner->window()->frameGeometry() : window->screen()->availableGeometry();
        QRect middle = window->geometry();
        middle.moveCenter(around.center());
        window->setGeometry(middle);
    }

    void store() {
        ProfileTransaction together;
        if (header && columns) WriteProfileBinary(*columns, header->saveState().toStdString());
        WriteProfileBinary(place, window->saveGeometry().toStdString());
        together.commit();
    }

    QWidget* window;
    const Setting place;
    QPointer<QHeaderView> header;
    const std::optional<Setting> columns;
    bool restored = false;
};

}  // namespace

void FitOnScreen(QWidget* window) {
    if (window->isMaximized()) return;
    QRect place = window->geometry();
    const QScreen* screen = QGuiApplication::screenAt(place.center());
    QRect room = (screen ? screen : window->screen())->availableGeometry();
    room.setTop(room.top() + window->style()->pixelMetric(QStyle::PM_TitleBarHeight, nullptr, window));
    place.setSize(place.size().boundedTo(room.size()));
    place.moveBottomRight({std::min(place.right(), room.right()), std::min(place.bottom(), room.bottom())});
    place.moveTopLeft({std::max(place.left(), room.left()), std::max(place.top(), room.top())});
    window->setGeometry(place);
}

void KeepDialogPlace(QWidget* window, const Setting& place, QHeaderView* header,
                     const std::optional<Setting>& columns) {
    new PlaceKeeper(window, place, header, columns);
}
