#pragma once

#include <QDeadlineTimer>
#include <QObject>
#include <QTimer>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/archiver/tab.h"
#include "common/look/at_work.h"

class CMainFrame;

// Who numbers pages types on while the last name is still being written into a large archive. F2 opens the field for
// the next name also then, and that is stored as soon as the archive is free. The rows stay as they are until the user
// has ended what he types; only Home and End, and a page beyond these, go where the first and the last row will be. In
// a small archive the name is stored at once, and the renamed entry may have left its neighbours before the arrow key
// that leads on: for a moment that key goes to the neighbour which the user saw. It passes those that came there by the
// names he has just given on his way. Archives that other programs open wait as long: the arrow key and F2 are meant
// for this one.
class NextName : public QObject {
public:
    explicit NextName(CMainFrame& window);

    // What is typed meanwhile for the same entry finds it under its new name. False: that name cannot be, and the user
    // has been told; `about` comes first then.
    bool store(TabData& tab, uint32_t entry, const QString& typed, const QString& about = {});
    // For a name that is entered while the archive is at work.
    void storeLater(uint32_t entry, const QString& typed);

private:
    struct Name {
        std::shared_ptr<TabData> tab;
        ArcName entry;
        QString typed;
    };

    // The user names one entry after the other, with an arrow key in between. Entries are known by their paths.
    struct Way {
        std::weak_ptr<TabData> tab = {};
        int step = 0;                                           // of the key: 1 to the next row, -1 to the previous one
        std::string next = {};                                  // where it has led
        std::vector<std::string> named = {};                    // by their new paths
        std::string last = {};                                  // of these, until the key leads on
        std::vector<ArcName> beforeLast = {}, behindLast = {};  // one or none, which stood there while it was typed
        QDeadlineTimer end = {};
    };

    bool eventFilter(QObject* watched, QEvent* event) override;
    bool isStoring() const;                        // a name of the shown archive
    const QString* newName(uint32_t entry) const;  // null: it keeps its name
    // Also for a page from there. False: the list knows the way itself.
    bool selectOutermost(bool isLast, bool isPage);
    bool isOnWay(uint32_t entry) const;
    std::vector<ArcName> neighbour(uint32_t entry, int step) const;  // one or none
    bool selectNeighbour(const QKeySequence& arrow);                 // false: the list knows the way itself
    void follow();
    void mayShowProgress();
    void storeNext();

    CMainFrame& m_window;
    Name m_current;  // is being stored
    std::deque<Name> m_names;
    QTimer m_quiet;                  // since the last key
    QTimer m_moment;                 // since the last name was stored
    std::optional<AtWork> m_goesOn;  // for that moment
    Way m_way;
    bool m_isStored = false;  // the last name, and only the listing waits
};
