#include "app/frame/window_title.h"

#include <QWidget>

#include "app/core/application.h"
#include "app/document/document.h"
#include "app/document/work_archives.h"
#include "app/views/entry_texts.h"
#include "common/files/folders.h"
#include "common/look/text.h"

namespace {

// Shortened in the middle when the window is too narrow.
QString archiveTitle(const CKAVORODoc& document, const QWidget& window) {
    const TabData& tab = document.current();
    std::error_code ignored;
    QString title = OneLine(ToQString(ShownPath(document, tab)));
    if (!tab.isNew && CheckFileWritable(tab.path, ignored) != Access::Changeable) {
        title += " (" + Tr(Str::WriteProtectedMark) + ")";
    }
    const std::string tag = archiveTag(tab.type, tab.tarKind, tab.headerKind, tab.path);
    if (!tag.empty()) title += " " + ToQString(tag);

    constexpr int buttons = 3 * 46 + 78;  // what the frame needs beside the text
    if (tab.isNew || window.fontMetrics().horizontalAdvance(title) + buttons <= window.width()) return title;
    const qsizetype firstEnd = title.indexOf('/', 1), nameStart = title.lastIndexOf('/');
    return firstEnd < 0 || nameStart <= firstEnd ? title : title.left(firstEnd + 1) + "..." + title.mid(nameStart);
}

}  // namespace

void ShowTitle(const CKAVORODoc& document, QWidget& window) {
    const QString program = CKAVOROApp::title();
    // Qt takes a single "[*]" for the place of its mark of unsaved changes.
    window.setWindowTitle(document.current().isFree()
                              ? program
                              : archiveTitle(document, window).replace("[*]", "[*][*]") + " - " + program);
}
