#pragma once

#include <QString>
#include <string>

#include "common/archives/host.h"
#include "common/files/times.h"

class QWidget;

// What work on a site asks its user. All of it belongs to the window thread.

// False when cancelled. `why` stands above the fields.
bool ShowLoginDialog(QWidget* owner, std::string& user, std::string& password, const std::string& why);

enum class TransferWay { Download, Upload };
// Yes, No, All, Newer or Cancel.
ZelborAnswer AskSiteOverwrite(QWidget* owner, TransferWay way, const ZelborItem& there, const ZelborItem& coming);

// "2024年01月31日 水曜日、12:00:00"
QString LongTimeText(FileTime time);

// What the desktop calls files of that name, and the name of their icon.
struct FileKind {
    QString text, icon;
};
FileKind FileKindOf(const std::string& name, bool isFolder);

namespace LoginControl {
constexpr int User = 1031, Password = 1032;
}
namespace OverwriteControl {
constexpr int All = 1002, Newer = 1004, There = 1007, Question = 1009, Cancel = 1101, Coming = 1102;
}
