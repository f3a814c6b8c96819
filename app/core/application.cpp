#include "app/core/application.h"

#include "common/base/language.h"
#include "common/look/message_box.h"

namespace {

CKAVOROApp* living = nullptr;

}  // namespace

CKAVOROApp::CKAVOROApp() {
    living = this;
}

CKAVOROApp::~CKAVOROApp() {
    if (living == this) living = nullptr;
}

CKAVOROApp* CKAVOROApp::current() {
    return living;
}

QString CKAVOROApp::version() {
    return KAVORO_VERSION;
}

QString CKAVOROApp::webBase() {
    const QString host = KAVORO_WEB_HOST;
    if (host.isEmpty()) return {};
    return "https://" + host + (GetUiLanguage() ? "/archiver/" : "/en/archiver/");
}

void CKAVOROApp::showAbout(QWidget* owner) {
    AppMessageBox(title() + " " + version() + "\n\n書庫をフォルダのように開き、解凍し、作るためのプログラムです。",
                  Box::Information, owner);
}
