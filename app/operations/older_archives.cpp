#include "app/operations/older_archives.h"

#include <QScopedValueRollback>
#include <algorithm>

#include "app/archiver/arc.h"
#include "app/archiver/may_change.h"
#include "app/core/look_up.h"
#include "app/document/document.h"
#include "app/document/work_archives.h"
#include "app/operations/batch.h"
#include "app/operations/edit_questions.h"
#include "app/operations/put_back.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/text/path_words.h"

namespace {

// The tab's archive was saved under another name since the items were opened. Gives those whose edits the older one at
// that place of `OpenedItem::older` can take, and lists that in `older`. None: it is no place for them.
std::vector<OpenedItem*> findInOlder(const CKAVORODoc& document, const TabData& tab, std::vector<OpenedItem*> items,
                                     size_t at, TabData& older, ArcOperation& operation) {
    std::erase_if(items, [&](const OpenedItem* item) {
        if (item->older.size() <= at || item->older[at]->archive.path == tab.path) return true;
        return ChangeTimeOf(item->file) == item->older[at]->item.offered;  // he was asked before he saved the archive
    });
    if (items.empty()) return {};
    static_cast<ArcFile&>(older) = items.front()->older[at]->archive;
    older.title = LastPart(older.path);
    if (!HasPlaceToStay(document, older)) return {};
    // One from inside another reaches its place only through that.
    std::vector<ArcFile> changed{older};
    for (const TabData* outer = ParentTab(document, older); outer && !outer->isSite();
         outer = ParentTab(document, *outer))
        changed.push_back(*outer);
    // The disk of the older one may have gone for good since then, as that of an office at home.
    const auto mayTakeThem = [changed] {
        return std::ranges::all_of(changed, [](const ArcFile& file) {
            return TakesBack(file) && IsThere(file.path) && !ReasonAgainstChange(file);
        });
    };
    if (!LookUpAtOnce(mayTakeThem, WaitForDisk).value_or(false)) return {};
    const int code = GetArc().ReadArchiveList(older, operation, older.entries);
    // Who does not know its password goes on with his other edits.
    if (!operation.cancel) operation.result = {};
    if (code != ArcDone) return {};
    // Where it has another text by now, the edit can be saved elsewhere.
    std::erase_if(items, [&](const OpenedItem* item) {
        const OlderCopy& copy = *item->older[at];
        return copy.archive.path != older.path || older.entries->find(copy.item.entry) == ArcEntryMap::None;
    });
    return items;
}

int askAboutOlderCopies(const QString& why, const std::vector<OpenedItem*>& copies, size_t at,
                        const std::string& older) {
    // It follows a question about the other archive, and must not look like the same one.
    const QString archive = at == 0 ? "元の書庫" : "最初の書庫";
    const bool isOne = copies.size() == 1;
    const QString edits =
        isOne ? ToQString("'" + copies.front()->entry + "' ") : QString::number(copies.size()) + " 個のファイル";
    const QString names = isOne ? QString() : EntryLines(copies) + "\n";
    return AskAboutEdits(why + edits + "の変更を、" + archive + "に保存しますか？\n", copies, StaysOut,
                         names + "\n" + archive + ": " + ToQString(older));
}

// Gives the user's answer about that older archive, and takes what it has got out of `edited`. Ignore: not all could be
// stored there, as he knows. Nothing: it is no place for the edits.
std::optional<int> askAboutOneOlder(const CKAVORODoc& document, const TabData& tab, std::vector<OpenedItem*>& edited,
                                    size_t at, ArcOperation& operation) {
    const QScopedValueRollback<std::optional<std::string>> ownPassword(operation.password, std::nullopt);
    TabData older;
    const std::vector<OpenedItem*> items = findInOlder(document, tab, edited, at, older, operation);
    if (operation.cancel) return Button::Cancel;  // as when the window is closed meanwhile: no answer about the edit
    if (items.empty()) return std::nullopt;
    std::vector<OpenedItem*> copies;
    for (const OpenedItem* item : items) copies.push_back(&item->older[at]->item);
    // Who was not asked about the new archive must still hear that it stays without them.
    const QString why =
        TakesBack(tab) ? QString() : WhyRefused(document, tab, RunOnWorker([&] { return ReasonAgainstChange(tab); }));
    const int answer = askAboutOlderCopies(why, copies, at, ShownPath(document, older));
    for (OpenedItem* item : items) item->offered = item->older[at]->item.offered;
    if (answer == Button::No) return answer;
    bool areStored = true;
    for (OpenedItem* item : items) {
        OpenedItem& copy = item->older[at]->item;
        if (answer == Button::Yes && !WasCancelled(operation) && PutBack(older, copy, operation)) {
            item->settle(copy.stamp);
            item->isRefused = true;
        }
        if (!copy.isEdited()) {
            GiveUpEdit(*item);  // it may have been saved elsewhere
            std::erase(edited, item);
            continue;
        }
        copy.offered = NoTime;
        areStored = false;
    }
    if (areStored) return Button::Yes;
    return answer == Button::Yes && !WasCancelled(operation) ? Button::Ignore : Button::Cancel;
}

}  // namespace

std::optional<int> AskAboutOlder(const CKAVORODoc& document, const TabData& tab, std::vector<OpenedItem*> edited,
                                 ArcOperation& operation) {
    std::optional<int> answer;
    for (size_t at = 0; at < 2; ++at) {
        const std::optional<int> one = askAboutOneOlder(document, tab, edited, at, operation);
        if (one && one != Button::No && one != Button::Yes) return one;
        if (one) answer = Button::No;
    }
    return answer;
}
