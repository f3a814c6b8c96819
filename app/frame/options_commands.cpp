#include "app/frame/options_commands.h"

#include <QEvent>
#include <algorithm>
#include <array>

#include "app/archiver/arc.h"
#include "app/core/application.h"
#include "app/core/look_up.h"
#include "app/core/show_options.h"
#include "app/document/work_archives.h"
#include "app/frame/bar_picture.h"
#include "app/frame/main_frame.h"
#include "app/options/export_settings.h"
#include "app/options/options_dialog.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

// What the listing of an archive depends on.
std::array<int64_t, 4> listingSettings() {
    return {GetProfileInt({"Option", "SkipMacRes"}), GetProfileInt({"Option", "NfdToNfc"}),
            GetProfileInt({"Option", "OldCodePage"}), GetProfileInt({"Tar32", "ExtractTarInOneStep"})};
}

// Does to a window's tabs what a change of the settings asks for.
class TabFollower : public QObject {
public:
    explicit TabFollower(CMainFrame& frame) : QObject(&frame), m_frame(frame), m_document(frame.document()) {
        frame.installEventFilter(this);
    }

    void follow() {
        const int64_t mostTabs = std::max<int64_t>(GetProfileInt({"Option", "MaxTab"}), 2);
        if (std::exchange(m_mostTabs, mostTabs) != mostTabs) closeSurplusTabs();
        followListing();
    }

private:
    // Another program's window may have changed the settings. After this event, with which they are read again.
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::WindowActivate)
            QMetaObject::invokeMethod(this, &TabFollower::followListing, Qt::QueuedConnection);
        return false;
    }

    // The options can also be opened from the dialogs of an operation.
    void followListing() {
        if (std::exchange(m_listing, listingSettings()) != m_listing) m_document.whenAtRest([this] { listAgain(); });
    }

    // The first ones go, but never the one that is shown.
    void closeSurplusTabs() {
        const auto& tabs = m_document.tabs();
        if (std::ssize(tabs) <= m_mostTabs) return;
        if (std::ranges::any_of(tabs, [](const auto& tab) { return !tab->path.empty() && IsWorkCopy(tab->path); })) {
            AppMessageBox(Str::TabLimitAfterRestart, Box::Warning, &m_frame);
            return;
        }
        // One whose archive is being listed stays a moment longer.
        std::vector<std::shared_ptr<TabData>> surplus(tabs.begin(), tabs.begin() + (std::ssize(tabs) - m_mostTabs + 1));
        std::erase(surplus, m_document.current().shared_from_this());
        surplus.resize(static_cast<size_t>(std::ssize(tabs) - m_mostTabs));
        for (const auto& tab : surplus) {
            if (m_document.findTab(tab) && !m_document.closeTab(*tab)) return;
        }
    }

    // Each as soon as its disk answers: one that is dead would keep the others waiting.
    void listAgain() {
        for (const auto& tab : m_document.tabs()) {
            if (tab->path.empty() || tab->isSite()) continue;
            const auto list = [this, listed = tab->weak_from_this()] {
                TabData* const open = m_document.findTab(listed);
                if (!open) return;
                GetArc().ForgetArchive(open->path);
                open->namesCodePage = 0;
                m_document.refresh(*open);
            };
            LookUp(
                this, [path = tab->path] { return IsThere(path); },
                [this, list](bool isThere) {
                    if (isThere) m_document.whenAtRest(list);
                });
        }
    }

    CMainFrame& m_frame;
    CKAVORODoc& m_document;
    int64_t m_mostTabs = GetProfileInt({"Option", "MaxTab"});
    std::array<int64_t, 4> m_listing = listingSettings();
};

}  // namespace

void BindOptionsCommands(CMainFrame& frame, CKAVOROApp& application) {
    CommandTable& commands = frame.commands();
    commands.bind(Cmd::ShowOptions, [&frame] {
        const bool isSite = frame.document().current().isSite();
        RunOptionsDialog(&frame, isSite ? OptionsPage::FtpHosts : OptionsPage::ShownLast, OptionsPage::All);
    });
    commands.bind(Cmd::ShowTabOptions, [&frame] { RunOptionsDialog(&frame, OptionsPage::Tabs, OptionsPage::Tabs); });
    commands.bind(Cmd::ExportSettings, [&frame] { ExportSettings(frame.document(), &frame); });

    QObject::connect(&application, &CKAVOROApp::settingsApplied, new TabFollower(frame), &TabFollower::follow);
    QObject::connect(&application, &CKAVOROApp::settingsApplied, new BarPicture(frame), &BarPicture::read);
}
