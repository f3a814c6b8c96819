#include <QEvent>
#include <QGuiApplication>
#include <QHeaderView>
#include <QLayout>
#include <QPointer>
#include <QScreen>
#include <QStyle>
#include <string>

#include "common/look/look.h"
#include "common/settings/profile.h"

namespace {

std::string columnName(int column) {
    return "Column(" + std::to_string(column + 1) + ")";
}

// Lives as long as the window that it watches.
class PlaceKeeper : public QObject {
public:
    PlaceKeeper(QWidget* window, std::string section, QHeaderView* header)
        : QObject(window), window(window), section(std::move(section)), header(header) {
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
        if (header) {
            for (int i = 0; i < header->count(); ++i) {
                if (!HasProfileValue(section, columnName(i))) continue;
                const auto width = static_cast<int>(GetProfileInt(section, columnName(i)));
                if (width > 0) header->resizeSection(i, width);
            }
        }
        const int title = window->style()->pixelMetric(QStyle::PM_TitleBarHeight, nullptr, window);
        for (const char* name : {"Left", "Top", "Right", "Bottom"}) {
            if (!HasProfileValue(section, name)) {  // stays over the middle of its owner
                window->resize(window->size().boundedTo(window->screen()->availableSize() - QSize(0, title)));
                return;
            }
        }
        const auto read = [&](const char* name) { return static_cast<int>(GetProfileInt(section, name)); };
        const QPoint corner(read("Left"), read("Top"));
        const QSize least = window->minimumSize().expandedTo(window->minimumSizeHint());
        const QSize size = QSize(read("Right") - corner.x(), read("Bottom") - corner.y()).expandedTo(least);
        const QScreen* screen = QGuiApplication::screenAt(QRect(corner, size).center());
        if (!screen) screen = window->screen();
        const QRect room = screen->availableGeometry();
        const QSize fitting = size.boundedTo(room.size());
        const int top = room.top() + title;
        window->setGeometry({{qBound(room.left(), corner.x(), qMax(room.left(), room.right() + 1 - fitting.width())),
                              qBound(top, corner.y(), qMax(top, room.bottom() + 1 - fitting.height()))},
                             fitting});
    }

    void store() {
        ProfileTransaction together;
        if (header) {
            for (int i = 0; i < header->count(); ++i) WriteProfileInt(section, columnName(i), header->sectionSize(i));
        }
        const bool full = window->isMaximized() || window->isMinimized();
        // Without the frame: nobody knows its size when the window comes back.
        const QRect place = full ? window->normalGeometry() : window->geometry();
        WriteProfileInt(section, "Left", place.left());
        WriteProfileInt(section, "Top", place.top());
        WriteProfileInt(section, "Right", place.left() + place.width());
        WriteProfileInt(section, "Bottom", place.top() + place.height());
        together.commit();
    }

    QWidget* window;
    std::string section;
    QPointer<QHeaderView> header;
    bool restored = false;
};

}  // namespace

void KeepDialogPlace(QWidget* window, const char* section, QHeaderView* header) {
    new PlaceKeeper(window, section, header);
}
