#pragma once

#include <QAbstractNativeEventFilter>

// Some file managers ask for dropped files with the time of day where X11 wants its own clock. Qt would take that for
// its time, which then lies in the future, and could put nothing on the clipboard any more. While this object lives,
// such requests come without a time.
class ForeignTimes : public QAbstractNativeEventFilter {
public:
    ForeignTimes();
    bool nativeEventFilter(const QByteArray& eventType, void* message, qintptr* result) override;
};
