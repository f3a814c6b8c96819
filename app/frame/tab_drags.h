#pragma once

#include <QPoint>
#include <QRubberBand>
#include <set>
#include <string>

#include "app/views/drop_area.h"

class ArchiveTransfers;
class CMainFrame;
class CMyTabCtrl;
class QDropEvent;
struct TabData;

// Tabs under the mouse. Along the bar they change places; out of the window they become a window of their own, or their
// archive goes to the program that takes it. Files and entries dropped on a tab go into its archive.
class TabDrags : public DropSteps {
    Q_OBJECT

public:
    TabDrags(CMainFrame& window, CMyTabCtrl& bar, ArchiveTransfers& transfers);

    // Into a new window there. The tab closes once that window has the archive.
    void tearOff(TabData& tab, const QPoint& place);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void dragOut(int index);
    void handToNewWindow(const TabData& tab, const std::set<std::string>& before);
    void follow(QDropEvent& event) override;
    void leave() override { m_frame->hide(); }
    void drop(QDropEvent& event) override;

    CMainFrame& m_window;
    CMyTabCtrl& m_bar;
    ArchiveTransfers& m_transfers;
    QRubberBand* m_frame;
    int m_pressed = -1;  // the tab that the mouse holds
    int m_dragged = -1;  // the one that has left the bar
};
