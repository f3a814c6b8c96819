#include "common/look/qt_messages.h"

#include <QString>
#include <QtGlobal>
#include <cstdlib>
#include <iostream>

namespace {

QtMessageHandler printMessage;

void tellMessage(QtMsgType type, const QMessageLogContext& context, const QString& text) {
    // A display that is named but gone, as in a terminal that outlived its session.
    if (type == QtFatalMsg && text.contains("no Qt platform plugin could be initialized")) {
        std::cerr << "Kavoro: ディスプレイに接続できません。DISPLAY と WAYLAND_DISPLAY を確認してください。"
                  << std::endl;
        std::_Exit(1);
    }
    // Some sessions have no runtime folder, like those of sudo. Qt goes on without one.
    if (!text.startsWith("QStandardPaths: XDG_RUNTIME_DIR not set")) printMessage(type, context, text);
}

}  // namespace

void FilterQtMessages() {
    const QtMessageHandler before = qInstallMessageHandler(tellMessage);
    if (before != tellMessage) printMessage = before;
}
