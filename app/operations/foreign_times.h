#pragma once

#include <QAbstractNativeEventFilter>
#include <QObject>
#include <cstdint>

// Some file managers ask for dragged files with the time of day where X11 wants the time of its own clock. Qt goes by
// the latest time it has met, so its clock then stands in the future, and the desktop lets it put nothing on the
// clipboard any more. One of these accompanies each drag and sets the clock right afterwards.
class ForeignTimes : public QObject, public QAbstractNativeEventFilter {
public:
    ForeignTimes();
    void dragEnded();  // deletes itself once there is nothing left to do

    bool nativeEventFilter(const QByteArray& eventType, void* message, qintptr* result) override;

private:
    uint32_t m_wrong = 0;  // the time that was met; 0: none
    bool m_hasEnded = false;
};
