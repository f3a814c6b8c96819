/*
 * Binds the about box, home page and update commands, and looks for a newer version in the
 * background at the start. A worker thread does the asking and leaves its finding in a future,
 * which a timer on the window's thread polls four times a second. So windows are touched on their
 * own thread only. The shared stop flag is the one thing both threads use while the search runs.
 */
#include "app/frame/update_commands.h"

#include <QApplication>
#include <QDesktopServices>
#include <QThreadPool>
#include <QTimer>
#include <QUrl>
#include <future>
#include <memory>
#include <thread>

#include "app/core/application.h"
#include "app/frame/bring_to_front.h"
#include "app/frame/main_frame.h"
#include "app/frame/notification_icon.h"
#include "app/options/about_dialog.h"
#include "app/tools/update/update_check.h"
#include "common/instances/instances.h"
#include "common/look/text.h"
#include "common/settings/profile.h"

namespace {

using namespace std::chrono_literals;

class StartUpCheck : public QTimer {
public:
    explicit StartUpCheck(CMainFrame& frame) : QTimer(&frame), m_frame(frame) {
        // The task holds its own share of the flag and nothing of this object, because a detached
        // worker may outlive it.
        std::packaged_task<UpdateFinding()> task([stop = m_stop] {
            const auto module = LoadUpdateModule();
            // Without the module the finding is empty, which later counts as no offer.
            return module ? FindUpdate(QuietFetcher(*module, stop.get())) : UpdateFinding();
        });
        m_finding = task.get_future();
        m_worker = std::thread(std::move(task));
        connect(this, &QTimer::timeout, this, [this] { tellWhenReady(); });
        start(250ms);
    }

    // The network stops at once. A keyring that is asking for its password does not, and is not waited for.
    ~StartUpCheck() override {
        *m_stop = true;
        // After get() the future is no longer valid and must not be waited on, hence the order of
        // the tests. The worker has delivered by then, so join() returns soon.
        if (!m_finding.valid() || m_finding.wait_for(1s) == std::future_status::ready)
            m_worker.join();
        else
            m_worker.detach();
    }

private:
    // The finding waits until the user is at this window and has nothing else going on there.
    void tellWhenReady() {
        if (m_finding.wait_for(0s) != std::future_status::ready || !m_frame.isActiveWindow() || AtWork::isAnybody())
            return;
        // get() works once. The question below may run an event loop, in which another timeout
        // would find the future used up.
        stop();
        const std::optional<UpdateOffer> offer = m_finding.get().offer;
        if (!offer) return;
        // The notification has room for the first line of the question alone.
        if (offer->isProgram() && QSystemTrayIcon::isSystemTrayAvailable())
            m_frame.notification().tell(offer->question().section('\n', 0, 0));
        else if (const auto module = LoadUpdateModule())
            OfferUpdate(&m_frame, *module, *offer, true);
    }

    CMainFrame& m_frame;
    const std::shared_ptr<std::atomic<bool>> m_stop = std::make_shared<std::atomic<bool>>(false);
    std::future<UpdateFinding> m_finding;
    std::thread m_worker;
};

}  // namespace

void BindUpdateCommands(CMainFrame& frame) {
    CommandTable& commands = frame.commands();
    commands.bind(Cmd::ShowAbout, [&frame] { ShowAboutDialog(&frame); });
    if (!HasUpdateSite()) {
        // They stay unbound as well.
        for (Cmd command : {Cmd::OpenHomePage, Cmd::CheckForUpdate}) commands.action(command)->setVisible(false);
        return;
    }
    commands.bind(Cmd::OpenHomePage, [] { QDesktopServices::openUrl(QUrl(CKAVOROApp::webBase())); });
    commands.bind(Cmd::CheckForUpdate, [&frame] {
        BringToFront(frame);
        // While the icon tells of a newer version, the site has been asked already.
        CheckLatestVersionOnline(&frame, frame.notification().isVisible());
    });
}

void StartUpdateCheck(CMainFrame& frame) {
    if (!HasUpdateSite()) return;
    QThreadPool::globalInstance()->start(RemoveOldDownloads);
    // The window is its parent and deletes it, which runs the destructor that stops the search.
    if (GetProfileInt({"Option", "CheckLatestVersion"}) != 0 && OtherInstances().empty()) new StartUpCheck(frame);
}
