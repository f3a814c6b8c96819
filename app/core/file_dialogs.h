#pragma once

#include <QString>
#include <QWidget>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "common/archives/kinds.h"
#include "common/settings/setting.h"
#include "common/text/texts.h"

class QComboBox;
class QFileDialog;

// One of the formats under which a file can be saved; `value` is the caller's.
struct FormatChoice {
    QString description;
    QString extension;  // without the first dot
    int value = 0;
};

struct FileRequest {
    enum Mode { Open, OpenMany, Save };
    QWidget* owner = nullptr;
    QString title;
    std::string start;                               // the nearest folder that exists is shown
    std::vector<std::pair<QString, QString>> types;  // description and patterns ("*.zip *.lzh")
    Mode mode = Open;
    std::string name;                   // proposed when saving; with choices the next free one
    bool askOverwrite = true;           // off for callers with a question of their own
    std::vector<FormatChoice> choices;  // stand in place of `types`
    int choice = 0;                     // place in `choices`: preselected, and the answer
    // With choices: what else counts as an extension beside theirs. All that follows a dot does without them.
    std::function<bool(const std::string& name)> hasEnding = {};
};
// None: cancelled. A saved name without an extension gets that of the chosen type.
std::vector<std::string> ShowFileDialog(FileRequest& request);
inline std::vector<std::string> ShowFileDialog(FileRequest&& request) {
    return ShowFileDialog(request);
}

// Where a dialog that saves into that folder begins: the nearest one that is there, or the home when the disk does not
// answer. That is waited for, or a file would end where nobody looks for it.
std::string NearestFolder(const std::string& start);

// The types or choices as Qt's dialogs take them.
QStringList FileFilters(const FileRequest& request);

// Empty when cancelled.
std::string BrowseForFolder(QWidget* owner, const QString& title, const std::string& start);

// Gives Qt's own dialog our icons, places and columns. One that the desktop brings stays as it is.
void FurnishFileDialog(QFileDialog& dialog);

// Whether the end of the path was typed as on Windows, or is the address of a server: "D:\photos" and
// "smb://nas/photos" would become oddly named folders, and not lie where they are meant. Folders that are there may
// have such names, as Wine's "c:".
bool IsForeignPath(const std::string& folder);

// Asks whether a folder that the user typed is to be made. True when it is there; a failure is told with that text.
bool OfferToMakeFolder(QWidget* owner, const std::string& folder, Str failure = Str::CannotCreateFolder);

// Asks whether files that are there may be replaced. Of many names the first and the last stand for all.
bool AskToReplace(QWidget* owner, const std::vector<std::string>& names);

// Formats for saving an archive under another name. The first one is the archive's own (value KeepFormat: only copy);
// the others carry type and, for TAR, kind: FormatValue.
constexpr int KeepFormat = -1;
constexpr int FormatValue(ArchiveTypeCode type, TarArchiveKind kind = TarArchiveKind::NotTar) {
    return static_cast<int>(type) | (kind == TarArchiveKind::NotTar ? 0 : static_cast<int>(kind) << 16);
}
constexpr TarArchiveKind TarKindOf(int formatValue) {
    return static_cast<TarArchiveKind>(static_cast<uint32_t>(formatValue) >> 16);  // TarZst needs all 16 bits
}
std::vector<FormatChoice> ArchiveFormatChoices(ArchiveTypeCode current, TarArchiveKind kind, const QString& extension);

// Histories of combo boxes. Loading adds what the box does not hold yet; saving puts the text first and drops its older
// twin. With `folders` every entry ends in "/".
void LoadHistoryCombo(QComboBox* box, const Setting& list, bool folders = false);
void SaveHistoryCombo(QComboBox* box, const std::string& text, const Setting& list, size_t most = 20,
                      bool folders = false);
