/*
 * Asks what is to become of edited copies of archive entries, and copies them to another folder or
 * gives them up as the answer says. AskAboutEdits notes in each item the change time of its copy
 * as it was when the question came up. GiveUpEdit compares with that note, so the note has to be
 * taken first. OfferRefusedEdits words the question for an archive that takes no changes and
 * leaves the rest to OfferToSaveElsewhere.
 */
#include "app/operations/edit_questions.h"

#include <algorithm>
#include <span>

#include "app/archiver/may_change.h"
#include "app/core/file_dialogs.h"
#include "app/document/work_archives.h"
#include "app/operations/copy_edits.h"
#include "app/operations/may_be_cut.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"

QString EntryLines(const std::vector<OpenedItem*>& items) {
    constexpr size_t mostNames = 10;
    QString lines;
    // `first` must not be asked for more than there is, hence the minimum. Ten items give ten
    // lines; eleven give ten lines and the dots.
    for (const OpenedItem* item : std::span(items).first(std::min(items.size(), mostNames)))
        lines += "\n" + ToQString(item->entry);
    return items.size() > mostNames ? lines + "\n..." : lines;
}

QString ArchiveLine(const CKAVORODoc& document, const TabData& tab) {
    return "\n書庫: " + ToQString(ShownPath(document, tab));
}

QString WhyRefused(const CKAVORODoc& document, const TabData& tab, const std::optional<std::string>& reason) {
    if (!reason) return {};
    // The reason names the path of the tab, which may differ from the one the user is shown.
    // OfferRefusedEdits looks for the shown one in this text.
    return ToQString(*reason).replace(ToQString(tab.path), ToQString(ShownPath(document, tab))) + "\n\n";
}

QString WhyLost(const OpenedItem& item) {
    return ToQString("'" + item.entry + "'\n\nこのファイルは、開いた後に書庫の中で変更または削除されています。");
}

int AskAboutEdits(const QString& question, const std::vector<OpenedItem*>& items, const char* afterNo,
                  const QString& names) {
    QString notes = QString("\n※ [いいえ]を選択すると、") + afterNo + "\n";
    std::vector<OpenedItem*> cut = items;
    // Thins out a copy of the list, as the loop below has to note the time of every item.
    std::erase_if(cut, [](const OpenedItem* item) { return !MayBeCut(*item); });
    if (!cut.empty())
        notes +=
            "\n※ 次のファイルは空か、ディスクの空き容量が足りずに途中までしか保存されていない可能性があります。"
            "編集したプログラムで確認してください。" +
            EntryLines(cut) + "\n";
    for (OpenedItem* item : items) {
        item->offered = ChangeTimeOf(item->file);
        item->isKnownMissing = false;
    }
    // A letter that was typed for the list may be the one of a button.
    const int flags = Box::YesNoCancel | (cut.empty() ? Box::Question : Box::Warning | Box::ThirdDefault);
    return AppMessageBox(question + notes + names, flags, nullptr, {.isSeenFirst = true});
}

void GiveUpEdit(OpenedItem& item) {
    // One reading serves for the comparison and for settling, so a save that comes after it is not
    // settled unseen.
    const LaidState now = RunOnWorker([&] { return StateNow(item.file); });
    if (now.changeTime != item.offered) return;
    item.settle(now);
    item.isRefused = true;
}

void TellOfKeptCopies(const TabData& tab, const std::vector<OpenedItem*>& items, int code) {
    QString text = "編集したファイルは残っています。書庫を閉じるときに保存できます。" + EntryLines(items);
    if (code != ArcCancelled) text.prepend(Tr(tab.isSite() ? Str::UploadFailed : Str::CouldNotCompress) + "\n\n");
    AppMessageBox(text, code == ArcCancelled ? Box::Information : Box::Warning);
}

bool OfferToSaveElsewhere(const QString& question, const std::vector<OpenedItem*>& items, WriteBackWhen when) {
    constexpr const char* isLost = "保存した内容は失われます。";
    // Who has saved a document beside the opened one takes that for its place, and a No for "not into the archive".
    const int answer = AskAboutEdits(question + "\n", items, when == WriteBackWhen::Closing ? isLost : StaysOut);
    if (answer != Button::Yes && answer != Button::No) return false;
    // The items stay unsettled here, which is what lets them be offered once more when the archive
    // closes.
    if (answer == Button::No && when != WriteBackWhen::Closing) return true;
    if (answer == Button::Yes) {
        const std::string folder =
            BrowseForFolder(nullptr, "保存先のフォルダ", GetProfileString({"Folders", "SaveDir"}));
        if (folder.empty()) return false;
        // The folder dialog may have been open for long. What is there now is what gets copied,
        // and a later save differs from this time, so GiveUpEdit leaves it pending.
        for (OpenedItem* item : items) item->offered = ChangeTimeOf(item->file);
        if (!CopyEditsTo(folder, items)) return false;
    }
    for (OpenedItem* item : items) GiveUpEdit(*item);
    return true;
}

bool OfferRefusedEdits(const CKAVORODoc& document, const TabData& tab, const std::vector<OpenedItem*>& items,
                       WriteBackWhen when) {
    // While its disk is asked, which may answer late, the window lives on.
    const std::optional<std::string> reason = RunOnWorker([&] { return ReasonAgainstChange(tab); });
    // Without a reason this is empty, so the archive is not named in it and gets its own line at
    // the end.
    const QString why = WhyRefused(document, tab, reason);
    // Not every reason names it, and other archives may have such entries, too.
    const bool isNamed = why.contains(ToQString(ShownPath(document, tab)));
    return OfferToSaveElsewhere(why + "書庫から開いたファイルが編集されています。別のフォルダに保存しますか？\n" +
                                    EntryLines(items) + (isNamed ? QString() : "\n" + ArchiveLine(document, tab)),
                                items, when);
}
