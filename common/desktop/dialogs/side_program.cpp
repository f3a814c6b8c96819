/*
 * Sets up Qt for the small programs and gives them icons and a row of buttons. StartSideProgram
 * comes first, since Qt's widgets and pixmaps need its application object, which the caller owns
 * and has to keep for as long as Qt is used.
 */
#include "common/desktop/dialogs/side_program.h"

#include <QApplication>
#include <QLibraryInfo>
#include <QLocale>
#include <QTranslator>

#include "common/base/places.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/qt_messages.h"

bool SessionHasDisplay() {
    // One of the two is enough; a variable that is set but empty counts as missing.
    return !qEnvironmentVariableIsEmpty("DISPLAY") || !qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY");
}

std::unique_ptr<QCoreApplication> StartSideProgram(const QString& title, bool windows) {
    // Qt keeps referring to the count and the arguments for as long as the application lives, so
    // they must outlast this call.
    static int count = 1;
    static char name[] = "kavoro";
    static char* arguments[] = {name, nullptr};
    QCoreApplication::setApplicationName(title);
    FilterQtMessages();
    if (!windows) return std::make_unique<QCoreApplication>(count, arguments);

    auto application = std::make_unique<QApplication>(count, arguments);
    QApplication::setDesktopFileName("kavoro");
    QApplication::setQuitOnLastWindowClosed(false);  // these programs end when their work does
    if (GetUiLanguage() == 1) {
        QLocale::setDefault(QLocale(QLocale::Japanese, QLocale::Japan));
        // Belongs to the application and goes with it, whether the texts were found or not.
        auto* texts = new QTranslator(application.get());
        if (texts->load("qtbase_ja", QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
            QCoreApplication::installTranslator(texts);
    }
    StayOutOfSavedSessions();
    ApplyLook();
    QApplication::setWindowIcon(ProgramIcon());
    return application;
}

QIcon ProgramIcon(std::string_view name) {
    return QIcon(ToQString(GetProgramFolder() / "icons" / (std::string(name) + ".svg")));
}

QHBoxLayout* OkCancelRow(QDialog* dialog, const QString& ok, const QString& cancel) {
    auto* accept = Numbered(new QPushButton(ok, dialog), Button::Ok);
    // An empty name, which is the default, gives the usual Japanese one.
    auto* reject = Numbered(new QPushButton(cancel.isEmpty() ? "キャンセル" : cancel, dialog), Button::Cancel);
    QObject::connect(accept, &QPushButton::clicked, dialog, &QDialog::accept);
    QObject::connect(reject, &QPushButton::clicked, dialog, &QDialog::reject);
    return ButtonRow({accept, reject});
}
