#pragma once

#include <QString>
#include <optional>
#include <string>
#include <vector>

#include "app/archiver/tab.h"

class CKAVORODoc;

// The questions and messages about entries that were edited in other programs.

// When they are asked. SavingAs: before the archive is saved under another name. After a No the new one may still get
// the edits.
enum class WriteBackWhen { Returning, Working, SavingAs, GivingAway, Closing };

// The items' paths in the archive for a message, each on a line of its own; only the first of many.
QString EntryLines(const std::vector<OpenedItem*>& items);
// The last line of such a message. Many archives hold entries of the same names, and the question may lie over the
// window with another one.
QString ArchiveLine(const CKAVORODoc& document, const TabData& tab);

// In front of a question about edits that the archive does not take, for that reason. Empty for a cabinet, which takes
// other changes.
QString WhyRefused(const CKAVORODoc& document, const TabData& tab, const std::optional<std::string>& reason);

// Asks with Yes, No and Cancel, and notes which state of each item the user was asked about. `afterNo` says what a No
// does, and `names` come last.
constexpr const char* StaysOut = "変更は書庫に保存されません。";
int AskAboutEdits(const QString& question, const std::vector<OpenedItem*>& items, const char* afterNo,
                  const QString& names = {});
// After a No. What was saved during the question is offered again.
void GiveUpEdit(OpenedItem& item);

// Putting them back has ended with that ArcResult::code.
void TellOfKeptCopies(const TabData& tab, const std::vector<OpenedItem*>& items, int code);

// In front of that question when the archive has no such entry any more.
QString WhyLost(const OpenedItem& item);
constexpr const char* ElsewhereQuestion = "編集したファイルを別のフォルダに保存しますか？";
// For edited copies that cannot go back: `question` says why and asks whether to save them in another folder. A No
// gives them up, but before the archive closes it may mean "later", and they are offered once more. False: they are not
// saved, and the user did not say No either.
bool OfferToSaveElsewhere(const QString& question, const std::vector<OpenedItem*>& items,
                          WriteBackWhen when = WriteBackWhen::Closing);
// The question about those that the tab's archive does not take.
bool OfferRefusedEdits(const CKAVORODoc& document, const TabData& tab, const std::vector<OpenedItem*>& items,
                       WriteBackWhen when);
