#include <QDesktopServices>
#include <QUrl>

#include "common/base/places.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/text.h"
#include "common/modules/modules.h"
#include "common/settings/profile.h"

void ShowOnlineHelp(const QString& topic) {
    const QString page = topic.section('#', 0, 0), anchor = topic.section('#', 1);
    const QString host = KAVORO_WEB_HOST;
    QUrl url;
    if (GetProfileInt({"Option", "UseOnlineHelp"}) == 1 && !host.isEmpty()) {
        url = QUrl("https://" + host + (GetUiLanguage() ? "/archiver/help/" : "/en/archiver/help/") + page);
    } else {
        const std::filesystem::path folder = GetProgramFolder() / "help";
        std::error_code ignored;
        const bool exists = !page.isEmpty() && std::filesystem::exists(folder / ToPath(page), ignored);
        url = QUrl::fromLocalFile(ToQString(exists ? folder / ToPath(page) : folder / "index.htm"));
    }
    if (!anchor.isEmpty()) url.setFragment(anchor);
    if (QDesktopServices::openUrl(url)) return;
    AppMessageBox("ヘルプを表示するブラウザが見つかりません。ヘルプは次の場所にあります。\n\n" +
                      url.toDisplayString(QUrl::PreferLocalFile),
                  Box::Warning);
}
