#include "app/operations/release_tab.h"

#include <filesystem>

#include "app/archiver/may_change.h"
#include "app/operations/save_as.h"
#include "app/operations/write_back.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"

namespace fs = std::filesystem;

namespace {

// An archive that was made here and has no place of its own yet is saved, or deleted when the user says so.
bool askSaveNewArchive(TabData& tab, ArcOperation& operation) {
    if (!tab.isNew || !IsThere(tab.path)) return true;
    const QString question = Tr(Str::SaveNewArchiveQuestion) + "\n\n" + ToQString(tab.title);
    const int answer = AppMessageBox(question, Box::YesNoCancel | Box::Question);
    if (answer == Button::Yes) {
        const std::string path = SaveArchive(tab, operation);
        if (path.empty()) return false;
        tab.path = path;  // in case it stays after all
        tab.isNew = false;
        return true;
    }
    if (answer != Button::No) return false;
    std::error_code ignored;
    fs::remove(tab.path, ignored);
    return true;
}

// Entries that were edited in other programs and are not in the archive yet.
bool askAboutEditedItems(TabData& tab) {
    constexpr size_t mostNames = 10;
    std::vector<OpenedItem*> edited;
    QString names;
    for (OpenedItem& item : tab.openedItems) {
        if (!IsThere(item.file) || !item.isEdited()) continue;
        edited.push_back(&item);
        if (edited.size() <= mostNames) names += "\n" + ToQString(item.entry);
    }
    if (edited.empty()) return true;
    const std::optional<std::string> reason = ReasonAgainstChange(tab);
    const QString why = reason ? ToQString(*reason) + "\n\n" : QString();
    return OfferToSaveElsewhere(
        why + "書庫から開いたファイルが編集されています。別のフォルダに保存しますか？\n" + names, edited);
}

}  // namespace

bool AskBeforeRelease(TabData& tab, ArcOperation& operation) {
    return WriteBackOpenedItems(tab, WriteBackWhen::Closing, operation) && askAboutEditedItems(tab) &&
           askSaveNewArchive(tab, operation);
}
