/*
 * Publishes the application object through a file-wide pointer that does not own it; destroying an
 * object clears the pointer only if it still names that object.
 */
#include "app/core/application.h"

#include "common/look/text.h"
#include "common/modules/download.h"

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
    return WebFolder().empty() ? QString() : "https://" + ToQString(WebFolder());
}
