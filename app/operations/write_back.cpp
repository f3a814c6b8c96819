#include "app/operations/write_back.h"

#include <algorithm>
#include <functional>

#include "app/archiver/arc.h"
#include "app/archiver/may_change.h"
#include "app/core/look_up.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "app/operations/batch.h"
#include "app/operations/later_runs.h"
#include "app/operations/made_beside.h"
#include "app/operations/older_archives.h"
#include "app/operations/put_back.h"
#include "app/operations/selection_stays.h"
#include "app/operations/site_copies.h"
#include "common/files/awaited_edits.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/text/path_words.h"

namespace {

// One name of a file that has several: the others would keep the old contents.
bool isHardLink(const TabData& tab, const OpenedItem& item) {
    const uint32_t entry = tab.entries ? tab.entries->findNamed(item.name()) : ArcEntryMap::None;
    return entry != ArcEntryMap::None && (*tab.entries)[entry].kind & EntryHardLink;
}

// Whether that is the last moment for what the user has put off.
bool offersPutOff(WriteBackWhen when) {
    return when == WriteBackWhen::Closing || when == WriteBackWhen::GivingAway || when == WriteBackWhen::SavingAs;
}

const char* afterNo(WriteBackWhen when) {
    return when == WriteBackWhen::SavingAs ? "変更は新しい書庫だけに保存できます。" : StaysOut;
}

// Whether the archive has no such entry any more.
bool hasLost(const TabData& tab, const OpenedItem& item) {
    return tab.entries->find(item.entry) == ArcEntryMap::None;
}

// The same where that is certain. An archive that is just being copied over is empty for a moment.
bool isTakenOut(const TabData& tab, const OpenedItem& item) {
    return !tab.isSite() && tab.listResult == ArcDone && tab.stamp.size > 0 && hasLost(tab, item);
}

// Whether no archive takes it any more.
bool isForElsewhere(const TabData& tab, const OpenedItem& item) {
    return item.older.empty() && isTakenOut(tab, item);
}

// An editor that saves by renaming leaves another file of the same name, and for a moment none.
std::vector<OpenedItem*> toOffer(TabData& tab, WriteBackWhen when) {
    std::vector<OpenedItem*> items = EditedItems(tab.openedItems);
    std::erase_if(items, [&](const OpenedItem* item) {
        if (isHardLink(tab, *item)) return true;
        // Nobody will miss it in the archive.
        const bool isForOthers = when == WriteBackWhen::GivingAway || when == WriteBackWhen::SavingAs;
        if (isForOthers && isTakenOut(tab, *item)) return true;
        // He has said where it goes, and a compiler writes it with each run. At the end he is asked once more.
        if (when != WriteBackWhen::Closing && item->isRefused && isForElsewhere(tab, *item)) return true;
        // The program that is being tried may write beside itself all the time.
        if (when != WriteBackWhen::Closing && item->way == OpenedItem::Beside) return true;
        return !offersPutOff(when) && ChangeTimeOf(item->file) == item->offered;
    });
    return items;
}

// Whether the archive takes no edits, for who cannot wait long: the mouse may be on its way with the entries.
bool isRefused(const TabData& tab) {
    const auto hasReason = [file = ArcFile(tab)] { return ReasonAgainstChange(file).has_value(); };
    return !TakesBack(tab) || LookUpAtOnce(hasReason).value_or(false);
}

constexpr size_t mostQuestions = 5;  // beyond it there is one for all

int askAboutAll(const CKAVORODoc& document, const TabData& tab, const std::vector<OpenedItem*>& items,
                WriteBackWhen when) {
    const QString count = QString::number(items.size());
    return AskAboutEdits("書庫内の " + count + " 個のファイルは変更されています。\n書庫を更新しますか？\n", items,
                         afterNo(when), EntryLines(items) + "\n" + ArchiveLine(document, tab));
}

// The archive takes no edits. Who has put one off may still believe to hand it on with the archive.
bool goesOnWithoutEdits(const CKAVORODoc& document, TabData& tab, const std::optional<std::string>& reason) {
    std::vector<OpenedItem*> missing = toOffer(tab, WriteBackWhen::GivingAway);
    std::erase_if(missing, [](const OpenedItem* item) {
        return item->isKnownMissing || item->offered != ChangeTimeOf(item->file);
    });
    if (missing.empty()) return true;
    const QString question =
        "編集したファイルは、この書庫に入っていません。このまま続けますか？\n"
        "※ 先に [名前を付けて保存] で ZIP などの形式を選ぶと、編集したファイルも新しい書庫に入れられます。\n";
    constexpr int flags = Box::OkCancel | Box::Warning | Box::SecondDefault;
    const QString text = WhyRefused(document, tab, reason) + question + EntryLines(missing);
    if (AppMessageBox(text, flags) != Button::Ok) return false;
    for (OpenedItem* item : missing) item->isKnownMissing = true;
    return true;
}

// After a Yes the user wants to keep his edits, as those in a mail's attachment, which takes none.
bool offerElsewhereAfter(const std::string& refusal, const std::vector<OpenedItem*>& items, WriteBackWhen when) {
    AppMessageBox(ToQString(refusal), Box::Warning);
    const QString question =
        ElsewhereQuestion + QString("\n") + EntryLines(items) +
        "\n\n※ 編集したファイルの入った新しい書庫は、[名前を付けて保存] で ZIP などの形式を選ぶと作成できます。";
    // Who puts that off, too, may still believe to hand his edits on with the archive.
    const bool isAnswered = OfferToSaveElsewhere(question, items, when);
    for (OpenedItem* item : items) item->isKnownMissing = isAnswered;
    return isAnswered;
}

// After a Cancel there are no more questions for now: neither about the others.
void putOffAll(TabData& tab) {
    for (OpenedItem& item : tab.openedItems) item.offered = ChangeTimeOf(item.file);
}

// For formats into which nothing is put back. An older archive comes first: who has made a tar.gz of it for others goes
// on with his own text.
bool offerElsewhere(const CKAVORODoc& document, TabData& tab, WriteBackWhen when, ArcOperation& operation) {
    const bool isGivenAway = when == WriteBackWhen::GivingAway, isClosing = when == WriteBackWhen::Closing;
    if (isGivenAway && !goesOnWithoutEdits(document, tab, RunOnWorker([&] { return ReasonAgainstChange(tab); })))
        return false;
    const std::vector<OpenedItem*> offered = toOffer(tab, isClosing ? when : WriteBackWhen::Returning);
    const std::optional<int> answer = AskAboutOlder(document, tab, offered, operation);
    if (answer == Button::Cancel) {
        putOffAll(tab);
        return false;
    }
    if (isClosing) return true;  // then there is one question about all that is left
    // With that question the user has read that this archive takes none.
    for (OpenedItem* item : offered)
        item->isKnownMissing = answer == Button::No && item->isEdited() && ChangeTimeOf(item->file) == item->offered;
    const std::vector<OpenedItem*> edited = toOffer(tab, WriteBackWhen::Returning);
    if (edited.empty()) return true;
    const bool isAnswered = OfferRefusedEdits(document, tab, edited, when);
    for (OpenedItem* item : edited) item->isKnownMissing = isAnswered;
    return isAnswered;
}

// Whether the user did not want this copy's last edit in the new archive, and has opened the entry from there since.
// The questions about the two copies would look the same.
bool isOpenedAnew(const TabData& tab, const OpenedItem& item) {
    return item.isRefused && std::ranges::any_of(tab.openedItems, [&](const OpenedItem& other) {
               return other.way == OpenedItem::Opened && other.entry == item.entry &&
                      other.older.size() < item.older.size();
           });
}

// Whether the user is asked about the older archive first, as when he has deleted the entry from the new one.
bool isForOlder(const TabData& tab, const OpenedItem& item, WriteBackWhen when) {
    return when != WriteBackWhen::SavingAs && !item.older.empty() && (hasLost(tab, item) || isOpenedAnew(tab, item));
}

// The answer about such an edit. Nothing: it is still to be offered to the tab's archive.
std::optional<int> askAboutOlderFirst(const CKAVORODoc& document, const TabData& tab, OpenedItem& item,
                                      WriteBackWhen when, ArcOperation& operation) {
    if (!isForOlder(tab, item, when)) return std::nullopt;
    const std::optional<int> answer = AskAboutOlder(document, tab, {&item}, operation);
    const bool isLeft = item.isEdited() && ChangeTimeOf(item.file) == item.offered;
    return answer == Button::No && isLeft && !hasLost(tab, item) ? std::nullopt : answer;
}

// The user's answer about one edit.
int askAbout(const CKAVORODoc& document, const TabData& tab, OpenedItem& item, WriteBackWhen when,
             ArcOperation& operation) {
    const bool wasOlderFirst = isForOlder(tab, item, when);
    if (const auto answer = askAboutOlderFirst(document, tab, item, when, operation)) return *answer;
    if (isTakenOut(tab, item)) {  // he would say No to updating the archive, and lose his work
        const QString question = WhyLost(item) + "\n\n" + ElsewhereQuestion + "\n" + ArchiveLine(document, tab);
        return OfferToSaveElsewhere(question, {&item}, when) ? Button::Ignore : Button::Cancel;
    }
    const int answer = AskAboutEdits(Tr(Str::OpenedFileChangedUpdateQuestion, item.entry), {&item}, afterNo(when),
                                     ArchiveLine(document, tab));
    if (answer != Button::No || when == WriteBackWhen::SavingAs || wasOlderFirst) return answer;
    return AskAboutOlder(document, tab, {&item}, operation).value_or(answer);
}

// Asks about edits of what was taken out of the archive: who says No to updating that would lose his work. False: the
// user cancelled.
bool offerTakenOut(const CKAVORODoc& document, TabData& tab, const std::vector<OpenedItem*>& items,
                   WriteBackWhen when) {
    if (items.empty()) return true;
    const QString why = items.size() == 1
                            ? WhyLost(*items.front())
                            : "次のファイルは、開いた後に書庫から削除されています。\n" + EntryLines(items);
    const QString question = why + "\n\n" + ElsewhereQuestion + "\n" + ArchiveLine(document, tab);
    if (!OfferToSaveElsewhere(question, items, when)) {
        putOffAll(tab);
        return false;
    }
    for (OpenedItem* item : items) item->isRefused = true;
    return true;
}

// Asks about these edits and puts them back. Nothing: all have been asked about. Else there are no more questions, and
// it tells whether what was to follow goes on.
std::optional<bool> offerBack(const CKAVORODoc& document, TabData& tab, std::vector<OpenedItem*> offered,
                              WriteBackWhen when, ArcOperation& operation) {
    const auto isForArchive = [&](const OpenedItem* item) { return !isForElsewhere(tab, *item); };
    const auto firstOut = std::stable_partition(offered.begin(), offered.end(), isForArchive);
    const std::vector<OpenedItem*> takenOut(firstOut, offered.end());
    offered.erase(firstOut, offered.end());
    std::optional<int> answerForAll;
    if (offered.size() > mostQuestions) answerForAll = askAboutAll(document, tab, offered, when);
    if (answerForAll == Button::No && when != WriteBackWhen::SavingAs)
        answerForAll = AskAboutOlder(document, tab, offered, operation).value_or(Button::No);
    // What is for the older archive was not meant by that. It comes last, so that its questions hold up nothing.
    const auto isMeant = [&](const OpenedItem* item) { return !isForOlder(tab, *item, when); };
    if (answerForAll == Button::Yes) std::stable_partition(offered.begin(), offered.end(), isMeant);
    for (size_t at = 0; at < offered.size(); ++at) {
        OpenedItem* const item = offered[at];
        // The click that brought the user back may have selected another entry, or opened the folder he needs next.
        const SelectionStays selectionStays(tab, tab.entries->find(item->entry));
        const bool hasMovedOn = tab.folderLeft.value_or(tab.currentFolder) != tab.currentFolder;
        std::optional<int> known = answerForAll;
        if (known == Button::Yes && !isMeant(item))
            known = askAboutOlderFirst(document, tab, *item, when, operation).value_or(*known);
        const int answer = known ? *known : askAbout(document, tab, *item, when, operation);
        if (answer == Button::No) {
            if (when != WriteBackWhen::SavingAs) GiveUpEdit(*item);  // else the new archive may get it
        } else if (answer == Button::Ignore) {
            // It stays edited, as what this archive could not take.
            continue;
        } else if (answer != Button::Yes) {
            putOffAll(tab);
            return false;
        } else if (const auto refusal = RunOnWorker([file = ArcFile(tab)] { return ReasonAgainstChange(file); })) {
            offered.erase(offered.begin(), offered.begin() + static_cast<std::ptrdiff_t>(at));
            return offerElsewhereAfter(*refusal, offered, when);
        } else if (PutBack(tab, *item, operation)) {
            if (when == WriteBackWhen::Returning && !hasMovedOn && selectionStays) tab.selectAfterLoad = item->name();
        } else if (WasCancelled(operation)) {  // then the others do not go back either
            offered.erase(offered.begin(), offered.begin() + static_cast<std::ptrdiff_t>(at));
            for (OpenedItem* left : offered) left->offered = ChangeTimeOf(left->file);
            TellOfKeptCopies(tab, offered, ArcCancelled);
            return true;
        }
    }
    return offerTakenOut(document, tab, takenOut, when) ? std::nullopt : std::optional(false);
}

}  // namespace

bool WriteBackOpenedItems(const CKAVORODoc& document, TabData& tab, WriteBackWhen when, ArcOperation& operation) {
    if (!TakesBack(tab)) return offerElsewhere(document, tab, when, operation);
    const auto reason =
        offersPutOff(when) ? RunOnWorker([&] { return ReasonAgainstChange(tab); }) : std::optional<std::string>();
    if (reason) {
        if (when == WriteBackWhen::Closing) return true;
        if (!goesOnWithoutEdits(document, tab, reason)) return false;
        when = WriteBackWhen::Returning;  // the user knows already what such an archive does not take
    }
    // Who is asked about one document may remember another, and save that first.
    constexpr int mostRounds = 3;  // some programs never stop saving
    std::vector<OpenedItem*> offered = toOffer(tab, when);
    for (int round = 0; round < mostRounds && !offered.empty(); ++round) {
        if (const auto end = offerBack(document, tab, std::move(offered), when, operation)) return *end;
        offered = toOffer(tab, WriteBackWhen::Returning);
        std::erase_if(offered, std::mem_fn(&OpenedItem::isKnownMissing));
    }
    return true;
}

bool AwaitsWriteBack(const CKAVORODoc& document, TabData& tab) {
    return !toOffer(tab, WriteBackWhen::Returning).empty() ||
           !BesideToOffer(document, tab, WriteBackWhen::Returning).empty() ||
           std::ranges::any_of(InnerTabs(document, tab),
                               [&](const auto& inner) { return AwaitsWriteBack(document, *inner); });
}

LackingEdits EditsLackingIn(const CKAVORODoc& document, const std::string& archive) {
    LackingEdits lacking = LackingEdits::None;
    for (const auto& tab : document.tabs()) {
        if (OutermostArchive(tab->path) != archive) continue;
        const std::vector<OpenedItem*> missing = toOffer(*tab, WriteBackWhen::GivingAway);
        if (missing.empty()) continue;
        // What could not be put back is offered again before this window gives the archive away.
        if (!isRefused(*tab)) return LackingEdits::Some;
        const auto isKnown = [](const OpenedItem* item) {
            return item->isKnownMissing && item->offered == ChangeTimeOf(item->file);
        };
        if (!std::ranges::all_of(missing, isKnown)) lacking = LackingEdits::Refused;
    }
    const bool isClosed = !document.findTab(archive) && ArchivesToGetEdits(document.closedCopies()).contains(archive);
    return isClosed ? LackingEdits::SomeOfClosed : lacking;
}

bool LacksWhatWasMade(const CKAVORODoc& document, const TabData& tab) {
    const auto lacksSome = [&](const auto& inner) { return LacksWhatWasMade(document, *inner); };
    return (!BesideToOffer(document, tab, WriteBackWhen::GivingAway).empty() && !isRefused(tab)) ||
           std::ranges::any_of(InnerTabs(document, tab), lacksSome);
}

void OfferPutOffEdits(const CKAVORODoc& document, TabData& tab, const std::vector<uint32_t>& entries) {
    const auto isTaken = [&](const OpenedItem& item) {
        const auto holdsIt = [&](uint32_t entry) { return IsWithin(item.entry, tab.entries->path(entry)); };
        return entries.empty() || std::ranges::any_of(entries, holdsIt);
    };
    for (const auto& inner : InnerTabs(document, tab)) {
        const auto item = std::ranges::find(tab.openedItems, inner->path, &OpenedItem::file);
        if (item != tab.openedItems.end() && isTaken(*item)) OfferPutOffEdits(document, *inner, {});
    }
    std::vector<OpenedItem*> edited = toOffer(tab, WriteBackWhen::GivingAway);
    std::erase_if(edited, [&](const OpenedItem* item) {
        // Deleted or replaced since then: the edit can never go back there.
        const bool isListed = tab.isSite() || item->packed.size == notListed;
        if (!isListed && tab.entries->findNamed(item->name()) == ArcEntryMap::None) return true;
        return !isTaken(*item);
    });
    // What such an archive does not take, the user may know already.
    if (!edited.empty() && isRefused(tab)) std::erase_if(edited, std::mem_fn(&OpenedItem::isKnownMissing));
    for (OpenedItem* item : edited) item->offered = NoTime;
}

void OfferAfterAbsence(const CKAVORODoc& document, TabData& tab) {
    OfferPutOffEdits(document, tab, {});
    std::erase_if(tab.toldBeside, [](const auto& told) { return told.second == NoTime; });  // a No stands
}

bool WriteBackOpenedItems(CKAVORODoc& document, TabData& tab, WriteBackWhen when) {
    if (document.operation()) return true;
    const std::shared_ptr<TabData> asked = tab.shared_from_this();
    for (const auto& inner : InnerTabs(document, tab)) {
        if (document.findTab(inner) && !WriteBackOpenedItems(document, *inner, when)) return false;
    }
    if (!document.findTab(asked)) return false;  // closed meanwhile
    if (toOffer(tab, when).empty() && BesideToOffer(document, tab, when).empty()) return true;
    document.followExchanged();
    RunningOperation running(document, OperationKind::WriteBack);
    running.tab = &tab;
    bool goesOn = WriteBackOpenedItems(document, tab, when, running);
    if (goesOn) {
        // A price list that was saved in another format holds the new prices, and the entry the old ones.
        std::vector<OpenedItem> made = BesideToOffer(document, tab, when);
        goesOn = OfferMade(document, tab, made, running);
    }
    running.finish();
    FollowListing(tab);
    if (tab.isSite()) FollowLastUploads(tab, running);  // in folders that the tab does not list
    return goesOn;
}
