#include "app/operations/foreign_times.h"

#include <QCoreApplication>
#include <cstdint>
#include <cstdlib>
#include <ctime>

namespace {

// As the X11 protocol has it.
struct SelectionRequest {
    uint8_t type, unused;
    uint16_t sequence;
    uint32_t time;
};
constexpr uint8_t selectionRequest = 30, sentByClient = 0x80;

bool isTimeOfDay(uint32_t time) {
    constexpr int seconds = 60;
    return std::abs(static_cast<int32_t>(time - static_cast<uint32_t>(std::time(nullptr)))) < seconds;
}

}  // namespace

ForeignTimes::ForeignTimes() {
    qApp->installNativeEventFilter(this);
}

bool ForeignTimes::nativeEventFilter(const QByteArray& eventType, void* message, qintptr*) {
    if (eventType != "xcb_generic_event_t") return false;
    auto& request = *static_cast<SelectionRequest*>(message);
    if ((request.type & ~sentByClient) == selectionRequest && isTimeOfDay(request.time)) request.time = 0;
    return false;
}
