/*
 * Passes an archive's path to the desktop from a thread of Qt's global pool, unless the history
 * settings forbid it.
 */
#include "app/core/recent_documents.h"

#include <QThreadPool>

#include "app/core/desktop.h"
#include "app/core/recent_files.h"
#include "common/settings/profile.h"

void NoteRecentDocument(const std::string& archive) {
    if (CMyRecent().most() == 0 || GetProfileInt({"Option", "RemoveDirHist"})) return;
    QThreadPool::globalInstance()->start([archive] { AddToRecentDocuments(archive); });
}
