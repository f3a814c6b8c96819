/*
 * Runs an event loop that ends once a change of the clipboard's data finds this program no longer
 * its owner.
 */
#include "app/core/clipboard.h"

#include <QClipboard>
#include <QGuiApplication>

void ServeClipboard() {
    QClipboard* clipboard = QGuiApplication::clipboard();
    if (!clipboard->ownsClipboard()) return;
    QObject listener;
    QObject::connect(clipboard, &QClipboard::dataChanged, &listener, [clipboard] {
        if (!clipboard->ownsClipboard()) QCoreApplication::exit();
    });
    QCoreApplication::exec();
}
