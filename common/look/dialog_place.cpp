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

constexpr SettingName columnNames[] = {"Column(1)", "Column(2)", "Column(3)", "Column(4)", "Column(5)", "Column(6)"};

// Lives as long as the window that it watches.
class PlaceKeeper : public QObject {
public:
    PlaceKeeper(QWidget* window, SettingSection section, QHeaderView* header)
        : QObject(window), window(window), section(section), header(header) {
        window->installEventFilter(this);
    }

private:
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (watched != window || event->spontaneous()) return false;
        if (event->type() == QEvent::Show && !std::exchange(restored, true)) restore();
        if (event->type() == QEvent::Hide) store();
        return false;
    }

    int columns() const { return std::min<int>(header->count(), std::size(columnNames)); }

    void restore() {
        if (header) {
            for (int i = 0; i < columns(); ++i) {
                if (!HasProfileValue({section, columnNames[i]})) continue;
                const auto width = static_cast<int>(GetProfileInt({section, columnNames[i]}));
                if (width > 0) header->resizeSection(i, width);
            }
        }
        const int title = window->style()->pixelMetric(QStyle::PM_TitleBarHeight, nullptr, window);
        for (SettingName name : {SettingName("Left"), {"Top"}, {"Right"}, {"Bottom"}}) {
            if (!HasProfileValue({section, name})) {  // stays over the middle of its owner
                window->resize(window->size().boundedTo(window->screen()->availableSize() - QSize(0, title)));
                return;
            }
        }
        const auto read = [&](SettingName name) { return static_cast<int>(GetProfileInt({section, name})); };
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
            for (int i = 0; i < columns(); ++i) WriteProfileInt({section, columnNames[i]}, header->sectionSize(i));
        }
        const bool full = window->isMaximized() || window->isMinimized();
        // Without the frame: nobody knows its size when the window comes back.
        const QRect place = full ? window->normalGeometry() : window->geometry();
        WriteProfileInt({section, "Left"}, place.left());
        WriteProfileInt({section, "Top"}, place.top());
        WriteProfileInt({section, "Right"}, place.left() + place.width());
        WriteProfileInt({section, "Bottom"}, place.top() + place.height());
        together.commit();
    }

    QWidget* window;
    SettingSection section;
    QPointer<QHeaderView> header;
    bool restored = false;
};

}  // namespace

void KeepDialogPlace(QWidget* window, SettingSection section, QHeaderView* header) {
    new PlaceKeeper(window, section, header);
}
