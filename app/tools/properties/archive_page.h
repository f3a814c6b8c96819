#pragma once

#include <QTimer>
#include <QWidget>
#include <string>

#include "app/archiver/entries.h"
#include "common/archives/probe.h"

class QLabel;
class QPlainTextEdit;

// The page about the archive file itself, with the engine's listing of it.
class CPropInfo : public QWidget {
public:
    enum Control { Icon = 1171, Name = 1064, Modified = 1065, Size = 1066, Count = 1067, Listing = 1086, Copy = 1009 };

    explicit CPropInfo(const QString& name);
    void showArchive(const ArcFile& archive, const ListTotals& totals);
    // A long listing appears piece by piece while the page stays usable; Copy takes all of it at any time.
    void showListing(std::string text);

private:
    void showMore();

    QLabel *m_size, *m_modified, *m_count;
    QPlainTextEdit* m_view;
    std::string m_listing;
    size_t m_shown = 0;  // bytes of the listing
    QTimer m_more;
};
