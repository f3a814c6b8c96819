/*
 * Opens a help page in the user's browser: the online one if the setting asks for it and the
 * address can be reached, else the one in the program's folder, and its index if that page is
 * missing.
 */
#include <QDesktopServices>
#include <QUrl>

#include "common/base/places.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/text.h"
#include "common/look/worker.h"
#include "common/modules/download.h"
#include "common/modules/modules.h"
#include "common/settings/profile.h"

namespace {

// Without the update module there is no way to ask, and the program's own pages serve.
bool isOnline(const std::string& address) {
    ModuleTrouble ignored;
    const auto module = LoadArcLibrary("FRESHKIT.dll", "FreshkitGetVersion", 0, ignored);
    const auto connect = module ? module->function<decltype(Conncet)>("Conncet") : nullptr;
    return connect && RunOnWorker([&] { return connect(address.c_str()); });
}

}  // namespace

void ShowOnlineHelp(const QString& topic) {
    // "print.htm#margins" gives the page "print.htm" and the anchor "margins"; without a # the
    // anchor is empty.
    const QString page = topic.section('#', 0, 0), anchor = topic.section('#', 1);
    const std::string address = "https://" + WebFolder() + "help/" + FromQString(page);
    QUrl url;
    // The connection is tried last, only when the setting and the web folder allow it.
    if (GetProfileInt({"Option", "UseOnlineHelp"}) == 1 && !WebFolder().empty() && isOnline(address)) {
        url = QUrl(ToQString(address));
    } else {
        const std::filesystem::path folder = GetProgramFolder() / "help";
        std::error_code ignored;
        // An empty page would name the folder itself, which exists. A failing look at the disk
        // counts as a missing page.
        const bool exists = !page.isEmpty() && std::filesystem::exists(folder / ToPath(page), ignored);
        url = QUrl::fromLocalFile(ToQString(exists ? folder / ToPath(page) : folder / "index.htm"));
    }
    // Set on the finished URL, because in a local path a # would be taken as part of the file
    // name.
    if (!anchor.isEmpty()) url.setFragment(anchor);
    if (QDesktopServices::openUrl(url)) return;
    AppMessageBox("ヘルプを表示するブラウザが見つかりません。ヘルプは次の場所にあります。\n\n" +
                      url.toDisplayString(QUrl::PreferLocalFile),
                  Box::Warning);
}
