#pragma once

#include <QPointer>

#include "app/archiver/operation.h"
#include "common/look/at_work.h"

class CKAVORODoc;

// From a handler's first question to the refreshed window. While one runs, its tab cannot be closed or given another
// archive, and closing the window asks it to stop instead. It works for the tab that is shown when it begins; the user
// may switch meanwhile, so handlers use `tab` and not the document's current one.
struct RunningOperation : ArcOperation {
    RunningOperation(CKAVORODoc& document, OperationKind kind);  // false and a message while another one runs
    ~RunningOperation();                                         // idle again
    RunningOperation(const RunningOperation&) = delete;
    RunningOperation& operator=(const RunningOperation&) = delete;

    explicit operator bool() const { return m_running; }
    // For what needs the archive's disk, which may sleep or be gone: the window lives on until it answers. False: the
    // user has stopped it.
    bool awaitDisk();
    void finish();  // the log window when the setting LogOut is 1; lists again when the archive changed

private:
    const AtWork m_atWork{AtWork::Handler};
    QPointer<CKAVORODoc> m_document;
    bool m_running;
};
