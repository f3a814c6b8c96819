/*
 * Lets tabs be dragged within the bar, onto other windows and out into a window of their own, and
 * takes what is dropped on the bar. Each window may be a process of its own, so a tab is not moved
 * as an object: the other process is asked to open the archive, and the tab here closes once it
 * has agreed. tearOff starts a process and awaitWindow waits for it, while receive and give agree
 * on a move between two running ones; both ways end in handOver. m_leaving holds the torn tabs
 * until then.
 */
#include "app/frame/tab_drags.h"

#include <unistd.h>

#include <QApplication>
#include <QDropEvent>
#include <QElapsedTimer>
#include <QMimeData>
#include <QMouseEvent>
#include <QPointer>
#include <QScreen>
#include <QTimer>
#include <QWindow>
#include <algorithm>
#include <optional>

#include "app/frame/archive_transfers.h"
#include "app/frame/lost_archives.h"
#include "app/frame/main_frame.h"
#include "app/frame/tab_bar.h"
#include "app/operations/drag_entries.h"
#include "app/operations/drag_run.h"
#include "app/operations/moved_copies.h"
#include "app/operations/save_as.h"
#include "app/operations/transfer_data.h"
#include "app/operations/write_back.h"
#include "app/views/columns.h"
#include "app/views/entry_view.h"
#include "app/views/name_field.h"
#include "app/views/right_drag.h"
#include "app/widgets/file_types.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/instances/instances.h"
#include "common/look/message_box.h"
#include "common/look/wayland.h"
#include "common/look/worker.h"
#include "common/modules/modules.h"
#include "common/process/launch.h"

namespace {

constexpr int outOfBar = 24;  // pixels above or below

// As "/move:left:right:top:bottom" has it: as large as this window, and on the screen as a whole.
std::string placeArgument(const QWidget& window, const QPoint& at) {
    const QRect screens = window.screen()->virtualGeometry();
    // On a screen from 0 to 1919 a window 800 wide asked for at 1500 goes to 1119. The left edge
    // is applied last, so a window wider than the screen starts there.
    const int left = std::max(std::min(at.x(), screens.right() - window.width()), screens.left());
    const int top = std::max(std::min(at.y(), screens.bottom() - window.height()), screens.top());
    std::string argument = "/move";
    // Right and bottom are the last pixels within, hence the -1: from 1119 with a width of 800 the
    // right is 1918.
    for (int number : {left, left + window.width() - 1, top, top + window.height() - 1})
        argument += ":" + std::to_string(number);
    return argument;
}

// What is selected in the shown folder, else the folder.
std::string insideOf(const TabData& tab) {
    const ArcEntryMap& entries = *tab.entries;
    const uint32_t folder = tab.shownFolder();
    if (entries.size() == 0) return {};
    const auto shown = entries.children(folder);
    const auto selected =
        std::find_if(shown.begin(), shown.end(), [&](uint32_t entry) { return entries.marks[entry] & MarkSelected; });
    if (selected != shown.end()) return entries.path(*selected);
    // With nothing selected, the path of the first entry tells the folder. Where there is no entry
    // to name, the tab's own folder is used.
    return shown.empty() || folder == ArcEntryMap::None ? tab.currentFolder : entries.path(shown.front());
}

// The running instances are asked for anew at each call, so it can be repeated until a process
// appears. Nothing is returned for one that is not among them.
std::optional<Instance> instanceOf(int64_t process) {
    const std::vector<Instance> others = OtherInstances();
    const auto found = std::ranges::find(others, process, &Instance::process);
    return found == others.end() ? std::nullopt : std::optional(*found);
}

// Tells where a drag ended under Wayland, which reports neither the mouse's place nor its release. Every drag leaves
// the window as it ends; only one that ended outside has left it a while before.
class LeaveWatch : public QObject {
public:
    explicit LeaveWatch(const QWidget& window) {
        // Counts as outside from the start, until a drag event shows that the mouse is over the
        // window.
        m_sinceLeft.start();
        window.windowHandle()->installEventFilter(this);
    }
    bool endedOutside() const {
        constexpr int aWhile = 100;  // milliseconds
        // A drag that ends inside gets its leave event just before this is asked, so too little
        // time has passed. One that left 300 milliseconds ago ended outside. After an enter or a
        // move the timer is invalid, which means inside.
        return m_sinceLeft.isValid() && m_sinceLeft.hasExpired(aWhile);
    }
    // Where the mouse was released before the drag could begin, as while a large archive was copied for it: the
    // compositor starts none any more.
    std::optional<QPoint> letGoAt() const { return m_letGoAt; }

protected:
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::DragEnter || event->type() == QEvent::DragMove) m_sinceLeft.invalidate();
        if (event->type() == QEvent::DragLeave) m_sinceLeft.start();
        if (event->type() == QEvent::MouseButtonRelease)
            m_letGoAt = static_cast<const QMouseEvent*>(event)->position().toPoint();
        // It only watches; the window still gets its events.
        return false;
    }

private:
    std::optional<QPoint> m_letGoAt;
    QElapsedTimer m_sinceLeft;
};

}  // namespace

TabDrags::TabDrags(CMainFrame& window, CMyTabCtrl& bar, ArchiveTransfers& transfers)
    : DropSteps(&window),
      m_window(window),
      m_bar(bar),
      m_transfers(transfers),
      m_frame(new QRubberBand(QRubberBand::Rectangle, &bar)) {
    bar.setAcceptDrops(true);
    // The filter sees the bar's events first, so a drag out of it can begin before the bar handles
    // the move.
    bar.installEventFilter(this);
    const auto hasFile = [this](const QPoint& place) {
        const TabData* tab = m_bar.tabUnder(place);
        return tab && !tab->path.empty() && !m_window.document().operation();
    };
    connect(new RightDrag(bar, hasFile), &RightDrag::started, this, [this, hasFile](const QPoint& place) {
        // Asked again, because the tab or the operation may have changed since the button was
        // pressed.
        if (hasFile(place) && MayDrag(m_window, *m_bar.tabUnder(place)))
            DragArchiveFile(m_window.document(), &m_bar, *m_bar.tabUnder(place));
    });
}

bool TabDrags::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() == QEvent::MouseMove) {
        const auto& move = *static_cast<QMouseEvent*>(event);
        const bool isOut = !m_bar.rect().adjusted(-outOfBar, -outOfBar, outOfBar, outOfBar).contains(move.pos());
        // Fetched before the release is sent, which makes the bar forget it.
        TabData* const held = m_bar.heldTab();
        if (isOut && held && (move.buttons() & Qt::LeftButton)) {
            // The bar lets go of the tab, which it may have moved, before the drag begins.
            QMouseEvent release(QEvent::MouseButtonRelease, move.position(), move.globalPosition(), Qt::LeftButton,
                                Qt::NoButton, move.modifiers());
            // This passes through the filter again, but as a release it does not come back to this
            // branch. Outside the bar it hits no tab and no cross, so it closes nothing.
            QCoreApplication::sendEvent(&m_bar, &release);
            dragOut(*held);
            return true;
        }
    }
    return takeDragEvent(*event) || QObject::eventFilter(watched, event);
}

void TabDrags::dragOut(TabData& tab) {
    CKAVORODoc& document = m_window.document();
    if (AtWork::isHandler() || !MayDrag(m_window, tab)) return;
    auto* data = new QMimeData;
    // The process number and the path stand together, as in 4711/data/first.zip, so a receiving
    // window knows whom to ask for the tab.
    data->setData(tabFormat, QByteArray::number(getpid()) + QByteArray::fromStdString(tab.path));
    if (const QList<QUrl> urls = UrlsOfArchive(document, tab); !urls.isEmpty()) data->setUrls(urls);
    // Weak in both places, since the tab may be closed while the drag runs; drop finds it through
    // m_dragged.
    const std::weak_ptr<TabData> dragged = m_dragged = tab.weak_from_this();
    const QPixmap picture = DragPicture(m_bar, ArchiveIcon(tab.title), ToQString(tab.title));
    // Copied, as the tab may be gone when the untaken copies are removed.
    const std::string archive = tab.path;
    // This one watches for a release while the copies are prepared, before there is a drag that
    // could report it.
    const LeaveWatch beforeDrag(m_window);
    const std::function<bool()> giveCopies = GiveCopies(data, archive);
    // Read now, because the data belongs to the drag once that runs.
    const QList<QUrl> given = data->urls();
    const std::optional<QPoint> letGoAt = IsWayland() ? beforeDrag.letGoAt() : std::nullopt;
    // A second watch, so that the time spent on copies does not count as time outside the window.
    const LeaveWatch watch(m_window);
    DragRun::End end;
    if (letGoAt)
        delete data;
    else
        end = DragRun{&m_bar, data, picture, giveCopies}.run(Qt::CopyAction);
    m_dragged.reset();
    RemoveUntakenCopies(given, archive, end.action);
    const QPoint place = QCursor::pos();
    // The early release is a point within the window's own coordinates, so it is compared with
    // rect(). Without Wayland the mouse's place on the screen is compared with the frame, and the
    // button must really have been released, so a cancelled drag tears nothing off.
    const bool isOutside = letGoAt       ? !m_window.rect().contains(*letGoAt)
                           : IsWayland() ? watch.endedOutside()
                                         : end.isReleased && !m_window.frameGeometry().contains(place);
    if (!NameField::finishTyping()) return;  // the tab may leave with what the name is for
    TabData* const left = document.findTab(dragged);
    // A tab is torn off only when no target took the drag; otherwise a drop on another program
    // would open a window as well.
    if (left && end.action == Qt::IgnoreAction && isOutside) tearOff(*left, place);
}

// The tab under the mouse takes the drop. On the free part of the bar only a tab from another
// window finds a taker, the shown tab; anything else gets null and is refused by follow.
TabData* TabDrags::takerOf(const QDropEvent& event) const {
    if (TabData* const tab = m_bar.tabUnder(event.position().toPoint())) return tab;
    const bool isFromOtherWindow = event.source() != &m_bar && event.mimeData()->hasFormat(tabFormat);
    return isFromOtherWindow ? &m_window.document().current() : nullptr;
}

void TabDrags::follow(QDropEvent& event) {
    const int index = m_bar.tabAt(event.position().toPoint());
    Qt::DropAction action = Qt::IgnoreAction;
    if (index >= 0 && event.source() == &m_bar)
        action = Qt::CopyAction;  // the only one that the drag allows
    else if (TabData* const taker = takerOf(event))
        action = m_transfers.actionFor(event, *taker);
    event.setDropAction(action);
    event.setAccepted(action != Qt::IgnoreAction);
    m_frame->setGeometry(m_bar.tabRect(index));
    // The frame marks a single tab, so it stays hidden on the free part even when the drop is
    // accepted there.
    m_frame->setVisible(index >= 0 && event.isAccepted());
}

// Relies on follow having accepted the same place: a drag from elsewhere then has a taker, and one
// from this bar is over a tab, so neither null nor -1 is used.
void TabDrags::drop(QDropEvent& event) {
    const QPoint place = event.position().toPoint();
    if (event.source() != &m_bar)
        m_transfers.take(event, *takerOf(event));
    else if (const TabData* dragged = m_window.document().findTab(m_dragged))
        m_bar.moveTab(static_cast<int>(m_window.document().placeOf(*dragged)), m_bar.tabAt(place));
}

void TabDrags::tearOff(TabData& tab, const QPoint& place) {
    CKAVORODoc& document = m_window.document();
    // Keeps the data alive should the tab be closed during the questions below, so that findTab
    // can still be asked for it.
    const std::shared_ptr<TabData> torn = tab.shared_from_this();
    if (std::ranges::count(m_leaving, torn)) return;  // it has its window already
    // This tab leaves and one has to stay, besides those already on their way. With one leaving,
    // three tabs are enough and two are not.
    if (document.tabs().size() < m_leaving.size() + 2) {
        AppMessageBox(Str::NeedsTwoTabs, Box::Warning, &m_window);
        return;
    }
    if (tab.isSite() || AtWork::isHandler() || !WriteBackOpenedItems(document, tab)) return;
    if (tab.isNew && IsThere(tab.path)) {  // it has to be somewhere before another window can show it
        // Saving works on the document's shown tab, so this one has to be shown first.
        document.selectTab(tab);
        SaveArchiveAs(document, &m_window);
        // Still new means that it was not saved, and the tab stays here.
        if (tab.isNew) return;
    }
    if (!document.findTab(torn)) return;  // closed while something was asked or saved
    std::error_code trouble;
    const int64_t process = StartProcess({.arguments = {GetProgramFolder() / "kavoro", placeArgument(m_window, place)},
                                          .folder = UserFolder(UserPlace::Home),
                                          .forget = true},
                                         trouble);
    if (trouble) {
        ShowSystemErrorBox(trouble, {}, &m_window);
        return;
    }
    // There is no archive to hand over. The new program was given only its place, so closing the
    // tab here is all that is left.
    if (!tab.hadFile()) {
        document.closeTab(tab);
        return;
    }
    // Has to come before awaitWindow, which calls insideOf, and that reads the selection from the
    // marks of the entries.
    m_window.list().storeSelection();
    awaitWindow(tab, process);
}

// Until the program that was started for it answers.
void TabDrags::awaitWindow(TabData& tab, int64_t process) {
    constexpr int pause = 100, longest = 15000;  // milliseconds
    // From here on tearOff refuses this tab and counts it as gone.
    m_leaving.push_back(tab.shared_from_this());
    auto* timer = new QTimer(this);
    // What is selected is noted now, as it may change in up to 15 seconds of waiting. The tab is
    // held weakly, and `waited` lives on in the lambda from one look to the next.
    const auto look = [this, timer, process, leaving = tab.weak_from_this(), inside = insideOf(tab),
                       waited = 0]() mutable {
        waited += pause;
        const std::optional<Instance> window = instanceOf(process);
        // After 150 looks it goes on without a window. handOver must run even then, for it takes
        // the tab off m_leaving.
        if (!window && waited < longest) return;
        timer->stop();
        timer->deleteLater();
        m_window.document().whenIdle(
            [this, leaving, inside, window] { handOver(leaving, inside, window, HandOverMode::Here); });
    };
    connect(timer, &QTimer::timeout, this, look);
    timer->start(pause);
}

void TabDrags::handOver(const std::weak_ptr<TabData>& leaving, const std::string& inside,
                        const std::optional<Instance>& window, HandOverMode mode) {
    CKAVORODoc& document = m_window.document();
    if (TabData* const leaver = document.findTab(leaving); leaver && window) {
        // Copied before the wait, after which the tab may no longer exist.
        const std::vector<OpenedItem> items = leaver->openedItems;
        const MovedCopies copies = LeaveCopies(document, *leaver);
        // The other window may first want something of this one, as what is on the clipboard.
        const std::optional<QCborMap> answer = RunOnWorker(
            [&, archive = leaver->path] { return HandOver(*window, archive, inside, mode, copies.folder); });
        // No answer at all becomes an empty text and counts as not taken.
        const QString taken = answer ? (*answer)[QLatin1String("answer")].toString() : QString();
        // Looked up again, since this window goes on handling events while the worker waits and
        // the tab may have been closed.
        TabData* const tab = document.findTab(leaving);
        const bool isTaken = taken == "opened" || taken == "waiting";
        if (isTaken) document.closedCopies().goElsewhere(items);
        // When the other window did not take it, the tab stays and gets back the copies that
        // LeaveCopies had set aside.
        if (tab && !isTaken)
            TakeOverCopies(document, *tab, copies.folder);
        else if (const bool isLast = document.tabs().size() == 1; tab && document.closeTab(*tab) && isLast)
            QMetaObject::invokeMethod(this, &TabDrags::closeEmptyWindow, Qt::QueuedConnection);
    }
    // A tab that leaves through give was not on the list, so nothing is erased for it. For a torn
    // one the list's own pointer has kept the tab alive, and lock() finds it.
    std::erase(m_leaving, leaving.lock());
    // Sent when no torn tab is waiting any longer, also after a hand-over that failed.
    if (m_leaving.empty()) emit handedOver();
}

// Its only tab has gone to another one. The search may still be at work, and something new may have been opened.
void TabDrags::closeEmptyWindow() {
    const auto isOther = [this](const QWidget* window) {
        const bool isWindow = window->windowType() == Qt::Window || window->windowType() == Qt::Dialog;
        return isWindow && window->isVisible() && window != &m_window;
    };
    const CKAVORODoc& document = m_window.document();
    // The one tab left has to be free, for something may have been opened since the call was
    // queued. Any other visible window or dialog keeps this one open, while popups and tips do not
    // count.
    if (document.tabs().size() == 1 && document.tabs().front()->isFree() &&
        std::ranges::none_of(QApplication::topLevelWidgets(), isOther))
        m_window.close();
}

// Asks the owner to hand its tab over, so that its state can come along. If the owner is gone or
// does not agree, the archive is simply opened here from its path.
void TabDrags::receive(const std::string& archive, int64_t owner) {
    const auto openHere = [this, archive] { m_window.openArchives({archive}); };
    const std::optional<Instance> other = instanceOf(owner);
    if (!other || !m_window.hasRoomFor(archive)) return openHere();  // which tells that there is no room
    const QCborMap request = {
        {"request", "give"}, {"archive", QByteArray::fromStdString(archive)}, {"process", getpid()}};
    // The answer comes later, when this object may be gone. openHere uses it, so the guarded
    // pointer is tested first.
    AskInstance(*other, request, [window = QPointer(this), openHere](const std::optional<QCborMap>& answer) {
        const bool isComing = answer && answer->value(QLatin1String("answer")).toString() == "done";
        if (window && !isComing) openHere();
    });
}

// Returns whether the tab will be handed over, not whether it has been; that waits until the
// document is at rest. An archive without a tab, a new one, an unknown receiver and a closing
// document are refused at once.
bool TabDrags::give(const std::string& archive, int64_t receiver) {
    CKAVORODoc& document = m_window.document();
    TabData* const tab = document.findTab(archive);
    const std::optional<Instance> window = instanceOf(receiver);
    if (!tab || tab->isNew || !window || document.isClosing()) return false;
    document.whenAtRest([this, &document, leaving = tab->weak_from_this(), window] {
        TabData* const given = document.findTab(leaving);
        // The tab may have closed while waiting or during the question about edited entries, so it
        // is looked up before and after.
        if (!given || !WriteBackOpenedItems(document, *given) || !document.findTab(leaving)) return;
        m_window.list().storeSelection();
        handOver(leaving, insideOf(*given), window, HandOverMode::Plain);
    });
    return true;
}
