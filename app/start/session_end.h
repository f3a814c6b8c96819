#pragma once

#include <QObject>
#include <map>
#include <string>

#include "common/files/file_stamp.h"

class CMainFrame;
class QSessionManager;

// The user logs out while a request works, which would end in its middle, and nobody would hear of it.
void HoldSessionForWork(QSessionManager& session);

// What the window does when the user logs out or shuts down: it asks its questions, and a refusal holds the session.
// Each desktop asks the programs at another moment.
class SessionEnd : public QObject {
public:
    // `isWaitedFor`: Plasma has fetched an archive for this program, and answers the session only when it has ended.
    SessionEnd(CMainFrame& window, bool isWaitedFor);
    // After the window has closed: why the logout did not go on, when Plasma has something to upload.
    void tellOfUpload() const;
    // Whether the session ends without waiting for anybody. What is said now would not be read.
    bool isDecided() const { return m_isDecided; }

    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void close(QSessionManager& session);

    CMainFrame& m_window;
    const bool m_isWaitedFor;
    bool m_isUploadDue = false, m_isDecided = false;
    std::map<std::string, FileStamp> m_fetched;  // by Plasma: as they were when they were opened
};
