#include "app/frame/lost_archives.h"

#include <QTimer>
#include <algorithm>
#include <chrono>
#include <ctime>
#include <filesystem>
#include <map>
#include <set>
#include <span>
#include <tuple>

#include "app/core/application.h"
#include "app/core/look_up.h"
#include "app/document/renamed_archives.h"
#include "app/document/work_archives.h"
#include "app/frame/main_frame.h"
#include "app/frame/program_menus.h"
#include "app/frame/tab_bar.h"
#include "app/frame/window_title.h"
#include "app/operations/nested_edits.h"
#include "app/operations/write_back.h"
#include "common/archives/command.h"
#include "common/files/folders.h"
#include "common/files/times.h"
#include "common/look/message_box.h"

namespace {

struct FileNow {
    bool isThere = false;
    FileStamp stamp;
    Access access = Access::Changeable;
    std::map<std::string, std::string> renamed;  // when it is missing, of the open archives in its folder
};

FileNow lookAt(const std::string& path, std::vector<ArcFile> open) {
    std::error_code ignored;
    FileNow file{IsThere(path), fileStamp(path), CheckFileWritable(path, ignored), {}};
    const std::filesystem::path folder = std::filesystem::path(path).parent_path();
    // Others may lie on a disk that does not answer.
    std::erase_if(open, [&](const ArcFile& one) { return std::filesystem::path(one.path).parent_path() != folder; });
    if (!file.isThere) file.renamed = FindRenamed(open);
    return file;
}

constexpr int64_t longestPause = 3;  // seconds between two writes of a download or copy

// Whether it still goes on. It would be called damaged with each look, and closing that message brings the next one.
bool isArriving(const TabData& tab, const FileStamp& now) {
    return tab.listResult != ArcDone && now != tab.stamp &&
           now.writeTime > FromUnixTime(std::time(nullptr) - longestPause);
}

// The last piece may have come just before the user did, who would else keep looking at half a list.
void lookAgainSoon(CMainFrame& window) {
    const QString name = "arrival";
    auto* timer = window.findChild<QTimer*>(name);
    if (!timer) {
        timer = new QTimer(&window);
        timer->setObjectName(name);
        timer->setSingleShot(true);
        QObject::connect(timer, &QTimer::timeout, &window, [&window] {
            if (window.isActiveWindow()) CheckShownArchive(window);  // else he comes back to it
        });
    }
    timer->start(std::chrono::seconds(longestPause + 1));
}

void check(CMainFrame& window, TabData& tab, const FileNow& file) {
    CKAVORODoc& document = window.document();
    if (tab.isSite() || file.isThere) {
        const FileStamp before = tab.stamp;
        if (!tab.isSite() && before == FileStamp{}) OfferAfterAbsence(document, tab);
        WriteBackThroughout(document, tab);
        if (tab.stamp != before) return;
        if (isArriving(tab, file.stamp)) return lookAgainSoon(window);
        if (document.refreshIfChanged(tab, file.stamp)) return;
        tab.access = file.access;
        ShowTitle(document, window);
        window.commands().update();
    } else if (document.followRenamed(file.renamed)) {
        CheckShownArchive(window);
    } else if (tab.stamp != file.stamp) {
        CloseLostArchives(window);
    }
}

// What a command would work on now. Putting back an entry may change the order of the list.
std::tuple<const TabData*, std::string, std::multiset<std::string>> whatIsMeant(CMainFrame& window) {
    const TabData& tab = window.document().current();
    std::multiset<std::string> entries;
    for (const uint32_t entry : MeantEntries(window)) entries.insert(tab.entries->path(entry));
    return {&tab, tab.currentFolder, entries};
}

}  // namespace

void CheckShownArchive(CMainFrame& window) {
    CKAVORODoc& document = window.document();
    TabData& shown = document.current();
    if (shown.path.empty()) return;
    if (shown.fileLook != TabData::FileLook::None) {
        shown.fileLook = TabData::FileLook::RunningAndWantedAgain;
        return;
    }
    shown.fileLook = TabData::FileLook::Running;
    const auto take = [&window, &document, asked = shown.weak_from_this(), path = shown.path,
                       stamp = shown.stamp](const FileNow& file) {
        TabData* const tab = document.findTab(asked);
        if (!tab) return;
        const auto look = std::exchange(tab->fileLook, TabData::FileLook::None);
        const bool isOld = look == TabData::FileLook::RunningAndWantedAgain || AtWork::isAnybody() ||
                           tab->path != path || tab->stamp != stamp;
        document.whenAtRest([&window, asked, file, isOld] {
            TabData& current = window.document().current();
            if (isOld)
                CheckShownArchive(window);
            else if (window.document().findTab(asked) == &current)
                check(window, current, file);
        });
    };
    LookUp(
        &window, [path = shown.path, open = document.listedArchives()] { return lookAt(path, open); }, take);
}

bool PutBackBeforeWork(CMainFrame& window) {
    CKAVORODoc& document = window.document();
    TabData& tab = document.current();
    // It may have been renamed in a file manager, from which the very same click has brought him back.
    if (tab.hadFile()) document.followRenamed(&tab);
    if (!AwaitsWriteBack(document, tab)) return true;
    const auto meant = whatIsMeant(window);
    const bool isLost = !tab.isSite() && document.lookAtFile(tab) == FileStamp{};
    return (isLost || WriteBackOpenedItems(document, tab, WriteBackWhen::Working)) && whatIsMeant(window) == meant;
}

bool PutBackBeforeTaking(CMainFrame& window, const std::vector<uint32_t>& entries) {
    OfferPutOffEdits(window.document(), window.document().current(), entries);
    return PutBackBeforeWork(window);
}

bool MayDrag(CMainFrame& window, TabData& tab, const std::vector<uint32_t>& entries) {
    CKAVORODoc& document = window.document();
    if (document.operation()) return true;
    OfferPutOffEdits(document, tab, entries);
    const bool isGivenAway = entries.empty() && !tab.isSite();
    const bool lacksMade = isGivenAway && LacksWhatWasMade(document, tab);
    if (!lacksMade && !AwaitsWriteBack(document, tab)) return true;
    document.whenAtRest([&window, &document, lacksMade, dragged = tab.weak_from_this()] {
        TabData* const open = document.findTab(dragged);
        if (!open || !SwitchToTab(document, *open)) return;
        if (lacksMade)
            WriteBackOpenedItems(document, *open, WriteBackWhen::GivingAway);
        else
            CheckShownArchive(window);
    });
    return false;
}

void CloseLostArchives(CMainFrame& window) {
    CKAVORODoc& document = window.document();
    // So far only those in the folder of the shown one were looked for under other names.
    if (document.followRenamed() && IsThere(document.current().path)) return CheckShownArchive(window);
    const std::vector<std::shared_ptr<TabData>> lost = document.lostTabs();
    constexpr size_t mostNames = 10;  // what is wrong with them stands behind the last one
    std::string names;
    for (const auto& tab : std::span(lost).first(std::min(lost.size(), mostNames)))
        names += (names.empty() ? "" : "\n") + ShownPath(document, *tab);
    if (lost.size() > mostNames) names += "\n...";
    AppMessageBox(Tr(Str::NamedItemNotFound, names), Box::Error, &window);
    for (const auto& tab : lost) {
        if (!document.findTab(tab)) continue;  // closed by the user while another one was closing
        if (IsThere(tab->path)) continue;      // its disk is back, as after a suspend, or it was made anew
        window.application().recentFiles().remove(tab->path);
        tab->stamp = fileStamp(tab->path);  // told once, also when the user keeps the tab for its edited entries
        document.closeTab(*tab);
    }
}
