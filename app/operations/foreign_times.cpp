#include "app/operations/foreign_times.h"

#include <QCoreApplication>
#include <cstdlib>
#include <ctime>

#include "common/look/x11.h"

namespace {

// As the X11 protocol has them: events of the mouse come through an extension and have their time elsewhere.
struct Event {
    uint8_t type, extension;
    uint16_t sequence;
    uint32_t time;
    uint16_t extensionType, device;
    uint32_t extensionTime;
};
constexpr uint8_t keyPress = 2, motion = 6, selectionRequest = 30, ofExtension = 35;

bool isTimeOfDay(uint32_t time) {
    constexpr int seconds = 60;
    return std::abs(static_cast<int32_t>(time - static_cast<uint32_t>(std::time(nullptr)))) < seconds;
}

}  // namespace

ForeignTimes::ForeignTimes() : QObject(qApp) {
    qApp->installNativeEventFilter(this);
}

void ForeignTimes::dragEnded() {
    m_hasEnded = true;
    if (m_wrong == 0) deleteLater();
}

// The clock runs in a circle, and later is what lies less than half of it ahead: half a round beyond the wrong time
// every right one is later again.
bool ForeignTimes::nativeEventFilter(const QByteArray& eventType, void* message, qintptr*) {
    if (eventType != "xcb_generic_event_t") return false;
    auto& event = *static_cast<Event*>(message);
    const uint8_t type = event.type & static_cast<uint8_t>(~X11SentByClient);
    if (type == selectionRequest && isTimeOfDay(event.time)) m_wrong = event.time;
    const bool isMouse = type == ofExtension && event.extensionType == motion;
    if (!m_hasEnded || m_wrong == 0 || !(isMouse || type == keyPress || type == motion)) return false;
    constexpr uint32_t halfRound = 0x7FFFFFFF;
    (isMouse ? event.extensionTime : event.time) = m_wrong + halfRound;
    m_wrong = 0;
    deleteLater();
    return false;
}
