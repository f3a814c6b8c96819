#include "app/shellops/hand_over.h"

#include <QCborArray>
#include <QWindow>
#include <algorithm>
#include <chrono>
#include <filesystem>
#include <set>
#include <thread>
#include <utility>

#include "common/archives/probe.h"
#include "common/archives/volumes.h"
#include "common/files/folders.h"
#include "common/instances/instances.h"
#include "common/look/message_box.h"
#include "common/look/x11.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace {

constexpr int64_t severalWindows = 1, tabs = 2;  // Option/ManyInstance

bool isFolder(const std::string& path) {
    std::error_code ignored;
    return std::filesystem::is_directory(path, ignored);
}

// A damaged archive is one by its name, and what can't be read may be one: opening it tells what is wrong. Each volume
// of a set stands for the whole.
bool isArchive(const std::string& given) {
    if (isFolder(given)) return false;
    const std::string path = archiveOfPart(given);
    std::error_code trouble;
    return byExtension(path).type != ArchiveTypeCode::Unknown ||
           probeArchive(path, ProbeDepth::Full, trouble).type != ArchiveTypeCode::Unknown || trouble;
}

QString resultOf(const std::optional<QCborMap>& answer) {
    return answer ? answer->value(QLatin1String("answer")).toString() : QString();
}

bool isTaken(const std::optional<QCborMap>& answer) {
    return resultOf(answer) == "opened" || resultOf(answer) == "waiting";
}

// That window stands on another display, where the user would not see it.
bool isElsewhere(const std::optional<QCborMap>& answer) {
    return resultOf(answer) == "elsewhere";
}

// The running windows, from the one on that shows the archive or would soon do so. One that extracts or packs may be at
// it for hours: it is waited for a little, and then the archive gets a window of its own. Another start that has
// waited, too, may have opened one meanwhile.
std::vector<Instance> windowsFor(const std::string& archive) {
    using std::chrono::steady_clock;
    constexpr std::chrono::seconds longestWait(10);
    constexpr std::chrono::milliseconds betweenLooks(200);
    std::set<std::string> atWork, silent;
    const auto isFree = [&](const Instance& window) {
        const std::optional<QCborMap> state = AskInstance(window, {{"request", "state"}}, 1000);
        // The work that keeps the machine busy also delays the window's answers.
        if (!state) return !atWork.contains(window.socket) && !silent.insert(window.socket).second;
        const QCborArray open = state->value(QLatin1String("archives")).toArray();
        const bool isWorking = state->value(QLatin1String("state")).toString() == "working";
        if (isWorking) atWork.insert(window.socket);
        return !isWorking || open.contains(QByteArray::fromStdString(archive));
    };
    for (const auto end = steady_clock::now() + longestWait; steady_clock::now() < end;) {
        std::vector<Instance> windows = OtherInstances();
        if (windows.empty()) return {};
        windows.erase(windows.begin(), std::ranges::find_if(windows, isFree));
        if (!windows.empty()) return windows;
        std::this_thread::sleep_for(betweenLooks);
    }
    return {};
}

// The pointer of an X11 desktop is busy until Qt says that the program has started, which it does with a first window.
void endBusyPointer() {
    if (!X11Connection()) return;
    QWindow unseen;
    unseen.setFlags(Qt::ToolTip | Qt::WindowTransparentForInput);
    unseen.setGeometry(-1, -1, 1, 1);
    unseen.show();
}

}  // namespace

bool SortGivenPaths(StartWishes& wishes) {
    std::vector<std::string>& paths = wishes.archives;
    if (paths.empty()) return true;
    std::erase_if(paths, [](const std::string& path) {
        if (IsThere(path) || IsFtpUrl(path)) return false;
        ShowSystemErrorBox(std::make_error_code(std::errc::no_such_file_or_directory), ToQString(path));
        return true;
    });
    if (paths.empty()) return false;

    constexpr int question = Box::YesNo | Box::Question;
    const bool several = paths.size() > 1;
    if (std::ranges::all_of(paths, isArchive)) {
        if (!several) return true;
        const bool inTabs = GetProfileInt({"Option", "ManyInstance"}) == tabs;
        const int answer = inTabs ? AppMessageBox(Str::OpenAllInTabsQuestion, question) : Button::No;
        if (answer != Button::No) return answer == Button::Yes;  // Esc packs nothing
    } else if (!several && !isFolder(paths.front())) {
        if (AppMessageBox(Str::NotAnArchiveCompressQuestion, question) != Button::Yes) return false;
    }
    wishes.files = std::exchange(paths, {});
    return true;
}

bool HandOverArchives(StartWishes& wishes) {
    std::vector<std::string>& archives = wishes.archives;
    const int64_t mode = GetProfileInt({"Option", "ManyInstance"});
    if (archives.empty() || wishes.ownWindow || mode == severalWindows) return false;
    if (archives.size() > 1 && mode != tabs) return false;
    const bool several = archives.size() > 1;
    const std::vector<Instance> others = several ? OtherInstances() : windowsFor(archives.front());
    auto window = others.begin();
    const std::string first = archives.front(), inside = wishes.inside;
    HandOverMode how = HandOverMode::Plain;
    while (!archives.empty() && window != others.end()) {
        const std::optional<QCborMap> answer = HandOver(*window, archives.front(), wishes.inside, how);
        if (isElsewhere(answer)) {
            ++window;
            continue;
        }
        if (!isTaken(answer)) break;
        archives.erase(archives.begin());
        wishes.inside.clear();
        how = HandOverMode::Tab;
    }
    // The first one is to be seen in the end, also when the window was busy and opens them one after another.
    if (archives.empty() && several) HandOver(*window, first, inside, HandOverMode::Plain);
    if (archives.empty()) endBusyPointer();
    return archives.empty();
}
