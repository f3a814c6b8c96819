#include "app/core/application.h"

#include "common/base/language.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

CKAVOROApp* living = nullptr;

size_t recentCount() {
    return static_cast<size_t>(GetProfileInt({"Option", "Recent File Count"}));
}

}  // namespace

CKAVOROApp::CKAVOROApp() : m_recent(recentCount()) {
    living = this;
    connect(this, &CKAVOROApp::settingsApplied, this, [this] { m_recent.setMost(recentCount()); });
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
