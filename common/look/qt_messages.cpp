#include "common/look/qt_messages.h"

#include <QCoreApplication>
#include <QString>
#include <QThread>
#include <chrono>
#include <cstdlib>
#include <iostream>
#include <thread>
#include <utility>

#include "common/look/gtk_theme.h"

namespace {

QtMessageHandler printMessage;
std::function<void()> atLossOfDisplay;  // belongs to the main thread

void actOnLoss() {
    if (const std::function<void()> act = std::exchange(atLossOfDisplay, {})) act();
}

// Under Wayland a thread that Qt has for drawing may be the first to notice, and would end the program.
void tellLossOfDisplay() {
    QCoreApplication* const application = QCoreApplication::instance();
    if (!application) return;
    if (QThread::currentThread() == application->thread()) return actOnLoss();
    const auto endByItself = [] {
        actOnLoss();
        std::_Exit(1);
    };
    QMetaObject::invokeMethod(application, endByItself, Qt::QueuedConnection);
    constexpr std::chrono::seconds longestWork(2);
    std::this_thread::sleep_for(longestWork);
}

void tellMessage(QtMsgType type, const QMessageLogContext& context, const QString& text) {
    // A display that is named but gone, as in a terminal that outlived its session.
    if (type == QtFatalMsg && text.contains("no Qt platform plugin could be initialized")) {
        std::cerr << "Kavoro: ディスプレイに接続できません。DISPLAY と WAYLAND_DISPLAY を確認してください。"
                  << std::endl;
        std::_Exit(1);
    }
    // Some sessions have no runtime folder, like those of sudo. Qt goes on without one.
    if (!text.startsWith("QStandardPaths: XDG_RUNTIME_DIR not set")) printMessage(type, context, text);
    if (text.startsWith("The Wayland connection ") || text.startsWith("The X11 connection broke")) tellLossOfDisplay();
}

}  // namespace

void FilterQtMessages() {
    const QtMessageHandler before = qInstallMessageHandler(tellMessage);
    if (before != tellMessage) printMessage = before;
}

AtLossOfDisplay::AtLossOfDisplay(std::function<void()> act) {
    atLossOfDisplay = std::move(act);
    WhenGtkLosesDisplay(tellLossOfDisplay);
}

AtLossOfDisplay::~AtLossOfDisplay() {
    atLossOfDisplay = {};
}
