/*
 * Claims the document for one handler at a time: the constructor registers the operation if none
 * is running, finish() refreshes and logs, and the destructor releases the document.
 */
#include "app/document/running.h"

#include "app/document/document.h"
#include "app/document/work_archives.h"
#include "common/files/fresh_stamp.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"

RunningOperation::RunningOperation(CKAVORODoc& document, OperationKind kind)
    : m_document(&document), m_running(!document.m_operation) {
    this->kind = kind;
    if (m_running)
        document.begin(*this);
    else
        AppMessageBox(Str::ArchiverBusy, Box::Warning);
}

RunningOperation::~RunningOperation() {
    // A refused operation must not end the one that runs, and the pointer is null once the
    // document is gone.
    if (m_running && m_document) m_document->end();
}

bool RunningOperation::awaitDisk() {
    RunOnWorker([path = tab->path] { FreshFileStamp(path); }, &cancel);
    return !cancel;
}

void RunningOperation::finish() {
    if (!m_running || !m_document) return;
    if (changesArchive && tab) m_document->RefreshAfterChange(*tab, *this);
    const bool isSite = tab && tab->isSite();
    // The document is tested again below, as it may have gone during the refresh.
    if (GetProfileInt(isSite ? Setting("FtpSite", "LogOut") : Setting("Option", "LogOut")) && !log.empty() &&
        m_document) {
        emit m_document->logWanted(WithShownPaths(*m_document, log), counts);
    }
}
