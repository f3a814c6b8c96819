#include "app/operations/made_beside.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <iterator>
#include <map>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "app/archiver/may_change.h"
#include "app/core/volumes.h"
#include "app/document/document.h"
#include "app/document/tab_work.h"
#include "app/operations/batch.h"
#include "app/operations/put_back.h"
#include "app/operations/store_files.h"
#include "common/files/copy_origin.h"
#include "common/files/folders.h"
#include "common/files/in_use.h"
#include "common/files/laid_folder.h"
#include "common/files/opened_folders.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/text/path_words.h"

namespace fs = std::filesystem;

namespace {

// Whether a copy lies there, or above in the work folder, whose entry has moved on to an archive that is closed by now,
// or open in another window.
bool isBelowFolderOfClosed(const CKAVORODoc& document, const std::string& workFolder, fs::path folder) {
    std::error_code ignored;
    for (; folder != workFolder && IsBelow(folder, workFolder); folder = folder.parent_path()) {
        for (fs::directory_iterator file(folder, ignored), end; !ignored && file != end; file.increment(ignored)) {
            if (document.closedCopies().has(file->path())) return true;
        }
    }
    return false;
}

// Whether a window shows the archive from which that folder got its files, and will ask about what is new there.
bool isOpenElsewhere(const fs::path& workFolder) {
    return !ClosedAt(workFolder) || IsAdoptedByOthers(workFolder);
}

// Whether the tab's archive gets a file that lies beside no copy, as in a new folder. It goes with the copies that were
// laid together with the folders around it. Their entries may all have moved on to another archive; if only some have,
// the one where they were gets it, as soon as it is opened again.
bool getsFolderOf(const fs::path& file, const CKAVORODoc& document, const TabData& tab) {
    const std::string laid = LaidFolder::around(file).path;
    const auto isLaidThere = [&](const OpenedItem& item) { return !laid.empty() && IsBelow(item.file, laid); };
    const auto isHome = [&](const TabData& one) { return !one.workFolder.empty() && IsBelow(file, one.workFolder); };
    const TabData *home = nullptr, *owner = nullptr;
    for (const auto& one : document.tabs()) {
        if (isHome(*one)) home = one.get();
        if ((!owner || home == one.get()) && std::ranges::any_of(one->openedItems, isLaidThere)) owner = one.get();
    }
    if (!isHome(tab)) {
        if (owner != &tab || (!home && isOpenElsewhere(fs::path(laid).parent_path()))) return false;
        return !document.closedCopies().laidFolders().contains(laid);
    }
    return (!owner || owner == &tab) && !isBelowFolderOfClosed(document, tab.workFolder, file.parent_path());
}

// Where a file goes that lies beside none of the copies. An editor's dialog shows the folders around a copy as they
// were in the archive when it was opened. What is saved in another one of them, or in a new one, goes there, also when
// the user has renamed a folder above both since.
std::string placeAmongFolders(const TabData& tab, const fs::path& file) {
    const std::string shown = EntryPathOf(file);
    for (const OpenedItem& item : tab.openedItems) {
        fs::path before = fs::path(item.file).parent_path();
        std::string now = FolderOf(item.entry);
        while (!now.empty() && before.filename() == LastPart(now)) {
            before = before.parent_path();
            now = FolderOf(now);
        }
        if (now.empty() || !IsBelow(file, before)) continue;
        const std::string below = file.lexically_relative(before);
        const bool isGone = shown.size() > below.size() &&
                            tab.entries->find(shown.substr(0, shown.size() - below.size() - 1)) == ArcEntryMap::None;
        if (isGone) return PathIn(now, below);
    }
    return shown;
}

// Where the tab's copies are in its archive.
struct OwnCopies {
    struct InArchive {
        std::string folder;
        size_t fit;  // how much of the way to a copy there is that of its entry
    };
    std::unordered_set<std::string> files;
    std::unordered_map<std::string, InArchive> folders;    // those that hold copies
    std::unordered_map<std::string, InArchive> namesakes;  // copies, also without endings
};

OwnCopies copiesOf(const TabData& tab) {
    OwnCopies own;
    for (const OpenedItem& item : tab.openedItems) {
        // Of those that were opened together, some may have gone to other folders of the archive since. The one that
        // lies as in the archive tells best what the folder is.
        OwnCopies::InArchive here{FolderOf(item.entry), 0};
        if (item.file.ends_with("/" + item.entry)) here.fit = here.folder.size() + 1;
        const auto note = [&](std::unordered_map<std::string, OwnCopies::InArchive>& places, const fs::path& place) {
            OwnCopies::InArchive& best = places.try_emplace(place, here).first->second;
            if (here.fit > best.fit) best = here;
        };
        own.files.insert(item.file);
        note(own.folders, fs::path(item.file).parent_path());
        note(own.namesakes, item.file);  // some add their ending to the whole name
        note(own.namesakes, fs::path(item.file).replace_extension());
    }
    return own;
}

// Those of the other tabs and windows.
struct OthersCopies {
    std::unordered_set<std::string> files, folders;
    std::unordered_set<std::string> namesakes;  // the files, also without endings
};

OthersCopies copiesOfOthers(const CKAVORODoc& document, const TabData& tab) {
    OthersCopies others;
    const auto note = [&](const std::string& copy) {
        others.files.insert(copy);
        others.folders.insert(fs::path(copy).parent_path());
        others.namesakes.insert(copy);
        others.namesakes.insert(fs::path(copy).replace_extension());
    };
    for (const auto& one : document.tabs()) {
        if (one.get() != &tab) std::ranges::for_each(one->openedItems, note, &OpenedItem::file);
    }
    std::ranges::for_each(document.closedCopies().elsewhere(), note);
    return others;
}

}  // namespace

std::vector<OpenedItem> MadeBeside(const CKAVORODoc& document, const TabData& tab) {
    const OwnCopies own = copiesOf(tab);
    const OthersCopies others = copiesOfOthers(document, tab);
    // Folders without copies, and what they are in the archive; nothing: another one gets what lies there. A program
    // may have made thousands of files in one.
    std::unordered_map<std::string, std::optional<std::string>> newFolders;
    std::vector<OpenedItem> made;
    for (const fs::path& file : WorkOf(tab)) {
        if (own.files.contains(file) || others.files.contains(file) || document.closedCopies().has(file)) continue;
        fs::path above = file.parent_path();
        while (!own.folders.contains(above) && !others.folders.contains(above) && above.has_relative_path())
            above = above.parent_path();
        const auto folder = own.folders.find(above);
        const bool isBesideOwn = folder != own.folders.end(), isBesideOthers = others.folders.contains(above);
        const bool isInOwnFolder = !tab.workFolder.empty() && IsBelow(file, tab.workFolder);
        if (!isBesideOwn && isBesideOthers) continue;
        if (!isBesideOwn) {
            const auto [place, isNew] = newFolders.try_emplace(file.parent_path());
            if (isNew && getsFolderOf(file, document, tab)) place->second = FolderOf(placeAmongFolders(tab, file));
            if (place->second) made.push_back({.entry = PathIn(*place->second, file.filename()), .file = file});
            continue;
        }
        // Entries that were opened together may lie in two archives by now. The one where they were gets it.
        bool isOfTab = isInOwnFolder || !isBesideOthers;
        // But the picture that a drawing was exported as goes with the drawing.
        const std::string plain = fs::path(file).replace_extension();
        const auto namesake = own.namesakes.find(plain);
        const bool isNamedAsOwn = namesake != own.namesakes.end();
        const bool isNamedAsOthers = others.namesakes.contains(plain) || document.closedCopies().hasNamed(plain);
        if (isNamedAsOwn != isNamedAsOthers) isOfTab = isNamedAsOwn;
        if (!isOfTab) continue;
        const std::string below = file.lexically_relative(above);
        const auto& place = isNamedAsOwn ? namesake : folder;
        made.push_back({.entry = PathIn(place->second.folder, below), .file = file});
    }
    return made;
}

namespace {

// An office program keeps a document open for writing as long as it shows it, and leaves a lock beside it. It writes
// the new state elsewhere first.
bool isHalfWritten(const fs::path& file) {
    const std::string lock = ".~lock." + file.filename().string() + "#";
    return IsBeingWritten(file) && !IsThere(file.parent_path() / lock);
}

// Whether the user has said No about it, and nobody has saved it since. What was half written then changes all the
// time.
bool isRefused(const TabData& tab, const std::string& file) {
    const auto told = tab.toldBeside.find(file);
    if (told == tab.toldBeside.end() || told->second == NoTime) return false;
    return told->second == ChangeTimeOf(file) || isHalfWritten(file);
}

}  // namespace

std::vector<OpenedItem> BesideToOffer(const CKAVORODoc& document, const TabData& tab, WriteBackWhen when) {
    std::vector<OpenedItem> made = MadeBeside(document, tab);
    if (when == WriteBackWhen::GivingAway) {
        std::erase_if(made, [&](const OpenedItem& item) { return isRefused(tab, item.file); });
        return made;
    }
    // A program that is being tried keeps its settings there, and may write something new at any time.
    if (std::ranges::count(tab.openedItems, OpenedItem::Beside, &OpenedItem::way) > 0) return {};
    std::erase_if(
        made, [&](const OpenedItem& item) { return tab.toldBeside.contains(item.file) || isHalfWritten(item.file); });
    return made;
}

namespace {

// Whoever opened a readable entry may not know the password that others in the archive have.
std::optional<std::string> passwordFor(const TabData& tab, const std::string& file, ArcOperation& operation) {
    std::vector<OpenedItem> neighbours;
    std::ranges::copy_if(tab.openedItems, std::back_inserter(neighbours),
                         [&](const OpenedItem& item) { return IsBelow(file, fs::path(item.file).parent_path()); });
    return PasswordBeside(tab, std::move(neighbours), operation);
}

// It is an entry like the others now, and its program may save it once more. One that gave way to a namesake has
// another name there.
void takeAsOpened(TabData& tab, OpenedItem item, const LaidState& stored, const std::vector<ArcRenamed>& renamed) {
    const auto other = std::ranges::find(renamed, item.file, &ArcRenamed::source);
    if (other != renamed.end()) {
        item.entry = other->path;
        NameEntryOf(item.file, item.entry);
    }
    const bool isOthers = tab.entries->find(item.entry) != ArcEntryMap::None ||
                          std::ranges::find(tab.openedItems, item.entry, &OpenedItem::entry) != tab.openedItems.end();
    if (isOthers || item.isEdited()) return;
    NotePacked(tab, item, stored);
    tab.openedItems.push_back(std::move(item));
}

// Beside the entries that are there; one that has the name stays. The copies of one folder's entries may lie in several
// folders, and what is stored together keeps the way from there in its name.
void addToArchive(TabData& tab, const std::vector<OpenedItem*>& items, ArcOperation& operation) {
    std::map<std::pair<std::string, fs::path>, std::vector<OpenedItem*>> places;
    for (OpenedItem* item : items) places[{FolderOf(item->entry), fs::path(item->file).parent_path()}].push_back(item);
    const ArcChoices usual = operation.choices;
    operation.choices.overwrite = Overwrite::Rename;
    operation.choices.filter = {0, 0};  // the user chose these files
    for (const auto& [place, made] : places) {
        std::vector<std::string> files;
        std::vector<LaidState> states;
        for (const OpenedItem* item : made) {
            files.push_back(item->file);
            states.push_back(RunOnWorker([&] { return StateNow(item->file); }));
        }
        const std::optional<std::string> known = operation.password;
        const std::optional<std::string> password = passwordFor(tab, files.front(), operation);
        if (password) operation.password = password;
        const StoredFiles stored = StoreFiles(tab, files, place.first, operation);
        if (password) operation.password = known;
        if (!stored.done() && !stored.isNothingNew()) continue;
        for (size_t at = 0; at < made.size(); ++at) {
            made[at]->settle(states[at]);
            takeAsOpened(tab, *made[at], states[at], stored.result.renamed);
        }
    }
    operation.choices = usual;
}

// Whether it may be the entry itself, extracted beside the opened one.
bool looksLike(const ArcEntry& entry, const std::string& file) {
    constexpr FileTime mostRounding = 2'000'000'000;  // a DOS time has steps of two seconds
    const FileStamp now = fileStamp(file);
    return static_cast<int64_t>(now.size) == entry.size && entry.writeTime != NoTime &&
           std::abs(now.writeTime - entry.writeTime) < mostRounding;
}

// Those of which the archive has an older state, mostly the last export of the same document. Of several entries or new
// files of one name nobody knows which it is.
std::vector<OpenedItem*> newStatesAmong(const TabData& tab, const std::vector<OpenedItem*>& items,
                                        ArcOperation& operation) {
    std::vector<OpenedItem*> newStates;
    const std::shared_ptr<const ArcEntryMap> entries = EntriesNow(tab, operation);
    if (!entries) return newStates;
    std::unordered_set<uint32_t> replaced;
    for (OpenedItem* item : items) {
        const uint32_t old = entries->find(item->entry);
        if (old == ArcEntryMap::None || entries->findNext(old) != ArcEntryMap::None) continue;
        const ArcEntry& entry = (*entries)[old];
        if (entry.kind & (EntryFolder | EntryHardLink) || looksLike(entry, item->file)) continue;
        if (!replaced.insert(old).second) continue;
        item->entry = entries->path(old);
        item->packed = entry;
        item->archive = tab.isSite() ? tab.stamp : entries->stamp;
        newStates.push_back(item);
    }
    return newStates;
}

// The program that wrote them saw no older states, and has asked nothing.
int askToReplace(const CKAVORODoc& document, const TabData& tab, const std::vector<OpenedItem*>& newStates) {
    const QString question =
        "書庫に同じ名前のファイルがあります。上書きしますか？\n\n"
        "※ [いいえ]を選択すると、「名前 (1)」のような別の名前で追加します。\n";
    return AppMessageBox(question + EntryLines(newStates) + "\n" + ArchiveLine(document, tab),
                         Box::YesNoCancel | Box::Question | Box::SecondDefault, nullptr, {.isSeenFirst = true});
}

// False: the user cancelled.
bool addOrReplace(const CKAVORODoc& document, TabData& tab, std::vector<OpenedItem*> items, ArcOperation& operation) {
    const std::vector<OpenedItem*> newStates = newStatesAmong(tab, items, operation);
    const int answer = newStates.empty() ? Button::No : askToReplace(document, tab, newStates);
    if (answer != Button::Yes && answer != Button::No) return false;
    if (answer == Button::Yes)
        std::erase_if(items, [&](OpenedItem* item) { return std::ranges::count(newStates, item); });
    addToArchive(tab, items, operation);
    if (answer == Button::No) return true;
    for (OpenedItem* item : newStates) {
        if (!WasCancelled(operation) && PutBack(tab, *item, operation)) tab.openedItems.push_back(*item);
    }
    return true;
}

}  // namespace

bool OfferMade(const CKAVORODoc& document, TabData& tab, std::vector<OpenedItem>& made, ArcOperation& operation) {
    std::vector<OpenedItem*> items = EditedItems(made);
    std::erase_if(items, [&](const OpenedItem* item) { return isRefused(tab, item->file); });
    for (const OpenedItem* item : items) tab.toldBeside[item->file] = NoTime;
    if (items.empty() || !TakesBack(tab) || RunOnWorker([&] { return ReasonAgainstChange(tab); })) return true;
    const QString question =
        "書庫から開いたファイルと同じ場所に、新しいファイルが保存されています。書庫に追加しますか？\n";
    const QString names = EntryLines(items) + "\n";
    for (OpenedItem* item : items) item->offered = ChangeTimeOf(item->file);
    const int answer = AppMessageBox(question + names + ArchiveLine(document, tab), Box::YesNoCancel | Box::Question,
                                     nullptr, {.isSeenFirst = true});
    if (answer == Button::Yes) return addOrReplace(document, tab, items, operation);
    if (answer == Button::No) {
        for (const OpenedItem* item : items) tab.toldBeside[item->file] = item->offered;
    }
    return answer == Button::No;
}
