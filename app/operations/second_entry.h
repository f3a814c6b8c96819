#pragma once

#include <QAbstractNativeEventFilter>
#include <cstdint>
#include <semaphore>

class QMouseEvent;
class QObject;

// Under X11, Firefox, Thunderbird and their kin look at dragged files when the mouse enters their window. One that is
// not there yet is no file to them: a field for uploads stays empty, or the browser leaves the page and opens it there,
// and a letter gets a link in place of an attachment. One of these accompanies each drag and lets it enter such a
// window again when the files have been made. Elsewhere it does nothing.
class SecondEntry : public QAbstractNativeEventFilter {
public:
    SecondEntry();

    // The files are there. `release` has reached `window`, and waits behind this.
    void make(QObject& window, const QMouseEvent& release);

    bool nativeEventFilter(const QByteArray& eventType, void* message, qintptr*) override;

private:
    uint32_t m_answer = 0;  // an atom
    uint32_t m_target = 0;  // the window that answered last
    std::counting_semaphore<> m_welcomes{0};
};
