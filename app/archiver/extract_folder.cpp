#include <algorithm>
#include <filesystem>

#include "app/archiver/arc.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace {
constexpr int64_t NoDoubledFolder = 1, NoFolderForOne = 2;           // NotMakeDoubleDir
constexpr int64_t DoubledUnasked = 0xFFFF, OneUnasked = 0xFFFF0000;  // NotAskMkDblDirMsg

}  // namespace

bool HasReceived(const ArcOperation& operation, const std::string& place) {
    const auto isIt = [&](const std::string& other) {
        std::error_code unknown;
        return EqualNoCase(other, place) && std::filesystem::equivalent(other, place, unknown);
    };
    return operation.received.contains(place) || std::ranges::any_of(operation.received, isIt);
}

bool CArc::ResolveExtractFolder(const ArcFile& file, const ArcEntryMap* entries, std::string& folder,
                                ArcOperation& operation) {
    if (!operation.choices.folderPerArchive.value_or(GetProfileInt({"Option", "MKFolder"}) != 0)) return true;
    const std::string own = MakeArchiveFolderPath(file.path, folder, operation.choices.withoutNumber.value_or(false));

    const int64_t exceptions = GetProfileInt({"Option", "NotMakeDoubleDir"});
    std::shared_ptr<ArcEntryMap> listed;
    if (!entries && exceptions & (NoDoubledFolder | NoFolderForOne)) {
        ArcFile read = file;
        const int code = ReadArchiveList(read, operation, listed);
        // Without the password that hides the names nothing comes out either.
        if (operation.cancel || code == ArcCancelled || code == ArcPasswordWrong) return false;
        entries = listed.get();
    }
    if (entries && entries->children(ArcEntryMap::None).size() == 1) {
        const uint32_t only = entries->children(ArcEntryMap::None).front();
        const std::string name(entries->name(only));
        // Macs store accents and voice marks apart, and mail and browsers put them together in the archive's name.
        // Beside a folder that is there nobody could tell the new one.
        const bool isSameName =
            name == LastPart(own) || (!IsThere(own) && NfdToNfcName(name, true) == NfdToNfcName(LastPart(own), true));
        const bool doubled = exceptions & NoDoubledFolder && entries->isFolder(only) && isSameName;
        const bool one = exceptions & NoFolderForOne;
        // Without folders, the only items of two archives of one run could take each other's place.
        const std::string item = std::filesystem::path(folder) / SanitizeExtractPath(name, folder).value_or("");
        if ((doubled || one) && !HasReceived(operation, item)) {
            const int64_t unasked = GetProfileInt({"Option", "NotAskMkDblDirMsg"});
            const bool asks = HasDisplay() && !(unasked & (doubled ? DoubledUnasked : OneUnasked));
            int& answer = operation.folderAnswers[doubled];
            if (!answer && asks) {
                answer = AppMessageBox(
                    ToQString("'" + LastPart(own) + "'\n\nフォルダを作成せずに、書庫の内容をそのまま展開しますか？"),
                    Box::YesNoCancel | Box::Question);
            }
            if (!answer || answer == Button::Yes) {
                operation.received.insert(item);
                return true;
            }
            if (answer != Button::No) {
                answer = 0;  // who goes on with the other archives is asked again
                operation.result = {.code = ArcCancelled};
                return false;
            }
        }
    }
    folder = own;
    return true;
}
