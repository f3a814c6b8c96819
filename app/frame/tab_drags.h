#pragma once

#include <QPoint>
#include <QRubberBand>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/views/drop_area.h"
#include "common/instances/instances.h"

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
    // Whether a new window is still waiting for its tab. It stays empty when this one closes before.
    bool isHandingOver() const { return !m_leaving.empty(); }

    // A tab of another window was dropped on this one: asks that window to hand it over.
    void receive(const std::string& archive, int64_t owner);
    // For the other window: the tab goes there once the drag is over. False: it cannot.
    bool give(const std::string& archive, int64_t receiver);

signals:
    void handedOver();  // no window waits any more

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void dragOut(TabData& tab);
    void awaitWindow(TabData& tab, int64_t process);
    void handOver(const std::weak_ptr<TabData>& leaving, const std::string& inside,
                  const std::optional<Instance>& window, HandOverMode mode);
    void closeEmptyWindow();
    // The tab under the mouse. The room beside the tabs takes only those of other windows, as the shown tab does.
    TabData* takerOf(const QDropEvent& event) const;
    void follow(QDropEvent& event) override;
    void leave() override { m_frame->hide(); }
    void drop(QDropEvent& event) override;

    CMainFrame& m_window;
    CMyTabCtrl& m_bar;
    ArchiveTransfers& m_transfers;
    QRubberBand* m_frame;
    std::weak_ptr<TabData> m_dragged;                 // the tab that the mouse has taken out of the bar
    std::vector<std::shared_ptr<TabData>> m_leaving;  // each has a new window that is starting
};
