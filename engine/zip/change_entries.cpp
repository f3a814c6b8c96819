/*
 * Carries out changes that concern the headers or the comment of a ZIP archive, by writing it anew
 * from its old entries. Deleting and renaming get a ChangePlan, which follow turns into one Fate
 * for each old entry; changing attributes and converting names fill the fates themselves.
 * writeAnew then takes the entries over in their old order, between begin and commit of NewZip.
 * Editing the comment goes its own way through the same steps, as it keeps all entries as they
 * are.
 */
#include "engine/zip/change_entries.h"

#include <algorithm>
#include <unordered_set>

#include "common/text/coding.h"
#include "common/text/names.h"
#include "common/text/texts.h"
#include "engine/frontend/change_plan.h"
#include "engine/frontend/selection.h"
#include "engine/zip/new_archive.h"
#include "engine/zip/zip_handler.h"

namespace {

// The upper 16 bits of the external attributes hold the Unix mode, hence the shift. 0222 lets
// owner, group and others write, 0200 the owner alone.
constexpr uint32_t writeBits = 0222u << 16, ownerWrites = 0200u << 16;

// Entries of Unix systems say in their mode, too, whether they can be written.
uint32_t withAttributes(const ZipEntry& entry, const EntryChange& change) {
    const uint32_t attributes = change.attributesFor(entry.external & ZipDosBits);
    const uint32_t external = (entry.external & ~ZipDosBits) | (attributes & ZipDosBits);
    // The mode is left alone when it is missing, when it belongs to a link, or when the change
    // says nothing about read-only.
    if (entry.mode() == 0 || entry.isLink() || !(change.meantAttributes & AttributeReadOnly)) return external;
    if (attributes & AttributeReadOnly) return external & ~writeBits;
    // A mode that lets anybody write stays as it is. Otherwise only the owner gets the right back:
    // 0100444 becomes 0100644, not 0100666.
    return external & writeBits ? external : external | ownerWrites;
}

// The paths of all old entries, a folder's with "/" at its end.
std::vector<std::string> pathsOf(const NewZip& zip) {
    ZipNames names;
    std::vector<std::string> paths;
    paths.reserve(zip.oldCount());
    for (uint32_t index = 0; index < zip.oldCount(); ++index) paths.emplace_back(names.path(zip.oldEntry(index)));
    return paths;
}

// What becomes of an old entry.
struct Fate {
    bool dropped = false;
    std::optional<ZipHeaderChange> change;
};

// A fate belongs to the old entry with the same index, so there must be one for each of them: the
// loop ends with the fates, and entries behind that would not be kept.
int writeAnew(EngineRun& run, NewZip& zip, const std::vector<Fate>& fates) {
    const auto isTouched = [](const Fate& fate) { return fate.dropped || fate.change; };
    const auto touched = std::ranges::count_if(fates, isTouched);
    // Failures from the time when the fates were made must not be hidden behind "nothing to do".
    if (touched == 0) return run.outcome() == ArcDone ? ArcNothingToDo : run.outcome();
    uint64_t bytes = 0;
    for (uint32_t index = 0; index < fates.size(); ++index) bytes += fates[index].dropped ? 0 : zip.oldLength(index);
    const bool drops = std::ranges::any_of(fates, &Fate::dropped);  // that takes no time
    run.start(bytes, static_cast<uint32_t>(touched), drops ? 0 : EngineRun::ItemWork);
    if (!zip.begin()) return ArcFailed;
    ZipNames names;
    for (uint32_t index = 0; index < fates.size(); ++index) {
        const Fate& fate = fates[index];
        if (isTouched(fate)) {
            const ZipEntry entry = zip.oldEntry(index);
            run.item(names.path(entry));
        }
        if (fate.dropped) continue;
        if (!(fate.change ? zip.keep(index, *fate.change) : zip.keep(index))) return run.failure();
    }
    return zip.commit();
}

// Deleting and renaming are planned alike in all families.
int follow(EngineRun& run, NewZip& zip, const ChangePlan& plan) {
    if (!plan.changes) return run.outcome() == ArcDone ? ArcNothingToDo : run.outcome();
    // Whatever the plan doesn't mention is deleted: all start as dropped, and the items bring back
    // what stays. item.old serves as index without a look at item.fresh, so a plan that adds files
    // must not come here.
    std::vector<Fate> fates(zip.oldCount(), {.dropped = true});
    for (const ChangePlan::Item& item : plan.items) {
        fates[item.old].dropped = false;
        if (item.renamed == ChangePlan::None) continue;
        // The slash at the end is what marks a folder in ZIP, and the plan's path lacks it: "d/"
        // renamed to "new/place" is stored as "new/place/".
        fates[item.old].change.emplace().name =
            plan.paths[item.renamed] + (zip.oldEntry(item.old).isFolder() ? "/" : "");
    }
    return writeAnew(run, zip, fates);
}

}  // namespace

int DeleteZipEntries(EngineRun& run) {
    NewZip zip(run);
    if (!zip.open()) return ArcFailed;
    run.log("Deleting archive : " + run.command.archive + "\n");
    return follow(run, zip, planDeleting(run, ZipOldEntries(zip), "Deleting: "));
}

int RenameZipEntries(EngineRun& run) {
    NewZip zip(run);
    if (!zip.open()) return ArcFailed;
    return follow(run, zip, planRenaming(run, ZipOldEntries(zip)));
}

int ChangeZipEntries(EngineRun& run) {
    if (!run.command.change) return ArcNothingToDo;
    const EntryChange& wanted = *run.command.change;
    NewZip zip(run);
    if (!zip.open()) return ArcFailed;
    const std::vector<std::string> paths = pathsOf(zip);
    Selection selection(run.command.names, [&](uint32_t index) { return !zip.oldEntry(index).isFolder(); });
    selection.settle({paths.begin(), paths.end()});
    std::vector<Fate> fates(paths.size());
    for (uint32_t index = 0; index < paths.size(); ++index) {
        if (!selection.wants(paths[index], index)) continue;
        // A selected entry counts as touched even if the new values equal the old ones, so the
        // archive is written anew then, too.
        ZipHeaderChange& change = fates[index].change.emplace();
        change.written = wanted.writeTime;
        change.created = wanted.createTime;
        if (wanted.attributes) change.external = withAttributes(zip.oldEntry(index), wanted);
        run.count(zip.oldEntry(index).isFolder(), 0);
    }
    ReportNotFound(run, selection.notFound());
    return writeAnew(run, zip, fates);
}

int ConvertZipNames(EngineRun& run) {
    NewZip zip(run);
    if (!zip.open()) return ArcFailed;
    const std::vector<std::string> paths = pathsOf(zip);
    // A page that leaves some of the names unread is a wrong one, and those that it seems to read would lose their
    // letters for good.
    const bool isWrongPage = !std::ranges::all_of(paths, IsValidUtf8);
    std::vector<Fate> fates(paths.size());
    std::unordered_set<std::string> taken;
    for (uint32_t index = 0; index < paths.size(); ++index) {
        const ZipEntry entry = zip.oldEntry(index);
        // Later entries give way: of two "doc.txt" the second becomes "doc - copy.txt". The set
        // holds the converted names, so it also catches two that become equal only by the
        // conversion.
        const std::string path = FreeEntryName(NfdToNfcName(paths[index], true), taken);
        taken.insert(path);
        const bool isMarked = IsAscii(path) || (entry.flags & ZipFlagUtf8);
        if (path == entry.rawName && isMarked) continue;
        const bool isGuess = entry.hasUnmarkedName() && zip.old().names().isGuessed(entry.rawName);
        // Only names that rest on the guessed page are held back here. Those that it cannot read
        // go on to the failure below, so that the user hears of it.
        if (isWrongPage && IsValidUtf8(path) && isGuess) continue;
        if (IsValidUtf8(path)) {
            fates[index].change.emplace().name = path;
            run.count(entry.isFolder(), 0);
        } else {
            run.failed(path, GetText(Str::NameHasForbiddenCharacters));
        }
    }
    return writeAnew(run, zip, fates);
}

int EditZipComment(EngineRun& run) {
    constexpr size_t longest = 65535;
    NewZip zip(run);
    if (!zip.open()) return ArcFailed;
    const std::string old = zip.old().names().comment(zip.old().comment());
    const std::vector<std::string>& given = run.command.targets;
    const std::optional<std::string> text = given.empty() ? run.editComment(old, longest) : given.front();
    if (!text) return ArcCancelled;
    // Both are decoded text, so a comment that comes back as it was shown doesn't cause a new
    // archive, whatever page its bytes are in.
    if (*text == old) return ArcNothingToDo;
    zip.setComment(*text);
    if (!zip.begin()) return ArcFailed;
    for (uint32_t index = 0; index < zip.oldCount(); ++index) {
        if (!zip.keep(index)) return run.failure();
    }
    return zip.commit();
}
