#include "app/document/running.h"

#include "app/document/document.h"
#include "app/document/work_archives.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

RunningOperation::RunningOperation(CKAVORODoc& document, OperationKind kind)
    : document(&document), running(!document.m_operation) {
    this->kind = kind;
    if (running)
        document.begin(*this);
    else
        AppMessageBox(Str::ArchiverBusy, Box::Warning);
}

RunningOperation::~RunningOperation() {
    if (running && document) document->end();
}

void RunningOperation::finish() {
    if (!running || !document) return;
    if (changesArchive && tab) document->RefreshAfterChange(*tab, *this);
    const bool isSite = tab && tab->isSite();
    if (GetProfileInt(isSite ? Setting("FtpSite", "LogOut") : Setting("Option", "LogOut")) && !log.empty() &&
        document) {
        emit document->logWanted(WithShownPaths(*document, log), counts);
    }
}
