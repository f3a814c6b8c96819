#include "app/core/recent_documents.h"

#include <QThreadPool>

#include "app/core/desktop.h"
#include "app/core/recent_files.h"

void NoteRecentDocument(const std::string& archive) {
    if (CMyRecent().most() > 0) QThreadPool::globalInstance()->start([archive] { AddToRecentDocuments(archive); });
}
