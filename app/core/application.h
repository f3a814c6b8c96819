#pragma once

#include <QObject>

#include "app/core/recent_files.h"

// What the running program knows that belongs to no window.
class CKAVOROApp : public QObject {
    Q_OBJECT

public:
    static QString title() { return "Kavoro"; }
    static QString version();
    static QString webBase();  // the maker's pages; empty when the build names no host

    static CKAVOROApp* current();  // the one that lives; null when there is none

    CKAVOROApp();
    ~CKAVOROApp() override;

    CMyRecent& recentFiles() { return m_recent; }

signals:
    void settingsApplied();

private:
    CMyRecent m_recent;
};
