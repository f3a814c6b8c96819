#include "app/operations/release_tab.h"

#include <algorithm>
#include <filesystem>
#include <iterator>

#include "app/core/look_up.h"
#include "app/core/volumes.h"
#include "app/document/document.h"
#include "app/operations/made_beside.h"
#include "app/operations/save_as.h"
#include "app/operations/site_copies.h"
#include "app/operations/write_back.h"
#include "common/files/copy_origin.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"

namespace fs = std::filesystem;

namespace {

// Whether it is but a copy of what lies in the archive that it was opened from. Who is asked all the same gets used to
// saying No.
bool isInOuterArchive(const TabData& tab) {
    if (tab.outer.path.empty()) return false;
    const auto isUnchanged = [inner = tab.path, outer = tab.outer] {
        return fileStamp(inner) == outer.inner && fileStamp(outer.path) == outer.stamp;
    };
    return LookUpAtOnce(isUnchanged).value_or(false);
}

// An archive that was made here and has no place of its own yet is saved, or deleted when the user says so.
bool askSaveNewArchive(const CKAVORODoc& document, TabData& tab, ArcOperation& operation) {
    if (!tab.isNew || !IsThere(tab.path)) return true;
    if (isInOuterArchive(tab)) {
        RemoveUnsavedArchive(tab.path);
        return true;
    }
    QString question = Tr(Str::SaveNewArchiveQuestion) + "\n\n" + ToQString(tab.title);
    // Who was asked before whether to update this one takes his edits for stored in the archive that he closed.
    const std::string outer = NamedArchiveOf(fs::path(tab.path).parent_path());
    if (!outer.empty()) question += ToQString("\n\n※ '" + outer + "' を閉じた後の変更は、その書庫には入っていません。");
    const int answer = AppMessageBox(question, Box::YesNoCancel | Box::Question, nullptr, {.isSeenFirst = true});
    if (answer == Button::Yes) return SaveArchive(document, tab, operation).has_value();
    if (answer != Button::No) return false;
    RemoveUnsavedArchive(tab.path);
    return true;
}

// What other programs have edited or made, and is not in the archive yet.
bool askAboutTheRest(const CKAVORODoc& document, TabData& tab, std::vector<OpenedItem>& made) {
    std::vector<OpenedItem*> left = EditedItems(tab.openedItems);
    std::ranges::move(EditedItems(made), std::back_inserter(left));
    if (left.empty() || OfferRefusedEdits(document, tab, left, WriteBackWhen::Closing)) return true;
    // Who reads that it would be lost may want it in the archive after all.
    for (auto& [file, refused] : tab.toldBeside) refused = NoTime;
    return false;
}

bool askAboutAll(const CKAVORODoc& document, TabData& tab, ArcOperation& operation) {
    if (!WriteBackOpenedItems(document, tab, WriteBackWhen::Closing, operation)) return false;
    std::vector<OpenedItem> made = MadeBeside(document, tab);
    return OfferMade(document, tab, made, operation) && askAboutTheRest(document, tab, made) &&
           askSaveNewArchive(document, tab, operation);
}

}  // namespace

bool AskBeforeRelease(const CKAVORODoc& document, TabData& tab, ArcOperation& operation) {
    const bool mayGo = askAboutAll(document, tab, operation);
    if (tab.isSite()) FollowLastUploads(tab, operation);
    return mayGo;
}
