#include "app/operations/second_entry.h"

#include <xcb/xcb.h>

#include <QCoreApplication>
#include <QMouseEvent>
#include <chrono>
#include <string>
#include <thread>

#include "common/look/worker.h"
#include "common/look/x11.h"

using namespace std::chrono_literals;

namespace {

// Who enters at once has never left. A letter shows the place for attachments once the mouse has been over it.
constexpr auto leaving = 200ms, lookingAround = 100ms, longestAnswer = 2000ms;

// Such a window has the same name in all of these programs.
bool looksOnlyOnce(xcb_window_t window) {
    const std::string name = X11ClassOf(window);
    return name.starts_with("Navigator") || name.starts_with("Msgcompose");
}

}  // namespace

SecondEntry::SecondEntry() {
    if (!X11Connection()) return;
    m_answer = X11Atom("XdndStatus");
    qApp->installNativeEventFilter(this);  // until its end
}

void SecondEntry::make(QObject& window, const QMouseEvent& release) {
    if (m_target == 0 || !looksOnlyOnce(m_target)) return;
    const auto moveTo = [&](const QPointF& place) {
        QMouseEvent move(QEvent::MouseMove, place, place, Qt::NoButton, Qt::LeftButton, release.modifiers());
        QCoreApplication::sendEvent(&window, &move);
    };
    constexpr QPointF outside(-10, -10);  // of the screen, where no window is
    moveTo(outside);
    RunOnWorker([] { std::this_thread::sleep_for(leaving); });
    while (m_welcomes.try_acquire()) {
    }
    for (const int aside : {0, 1, 0}) {
        moveTo(release.globalPosition() + QPointF(aside, 0));
        const bool isWelcome = RunOnWorker([&] { return m_welcomes.try_acquire_for(longestAnswer); });
        if (!isWelcome) return;  // a busy page gets the drop later
        RunOnWorker([] { std::this_thread::sleep_for(lookingAround); });
    }
}

bool SecondEntry::nativeEventFilter(const QByteArray& eventType, void* message, qintptr*) {
    if (eventType != "xcb_generic_event_t") return false;
    const auto& answer = *static_cast<const xcb_client_message_event_t*>(message);
    if ((answer.response_type & ~X11SentByClient) != XCB_CLIENT_MESSAGE || answer.type != m_answer) return false;
    constexpr uint32_t accepts = 1;
    m_target = answer.data.data32[0];
    if (answer.data.data32[1] & accepts) m_welcomes.release();
    return false;
}
