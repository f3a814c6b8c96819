#include "engine/zip/change_entries.h"

#include <algorithm>
#include <unordered_set>

#include "common/text/coding.h"
#include "common/text/texts.h"
#include "engine/frontend/change_plan.h"
#include "engine/frontend/selection.h"

namespace {

constexpr uint32_t dosBits = AttributeReadOnly | AttributeHidden | AttributeSystem | AttributeArchive;
constexpr uint32_t writeBits = 0222u << 16, ownerWrites = 0200u << 16;

// Entries of Unix systems say in their mode, too, whether they can be written.
uint32_t withAttributes(const ZipEntry& entry, uint32_t attributes) {
    uint32_t external = (entry.external & ~dosBits) | (attributes & dosBits);
    if (entry.mode() == 0 || entry.isLink()) return external;
    if (attributes & AttributeReadOnly) return external & ~writeBits;
    return external & writeBits ? external : external | ownerWrites;
}

}  // namespace

std::vector<std::string> ZipPathsOf(const NewZip& zip) {
    ZipNames names;
    std::vector<std::string> paths;
    paths.reserve(zip.oldCount());
    for (uint32_t index = 0; index < zip.oldCount(); ++index) paths.emplace_back(names.path(zip.oldEntry(index)));
    return paths;
}

int WriteZipAnew(EngineRun& run, NewZip& zip, const std::vector<ZipFate>& fates) {
    const auto isTouched = [](const ZipFate& fate) { return fate.dropped || fate.change; };
    const auto touched = std::ranges::count_if(fates, isTouched);
    if (touched == 0) return run.outcome() == ArcDone ? ArcNothingToDo : run.outcome();
    uint64_t bytes = 0;
    for (uint32_t index = 0; index < fates.size(); ++index) bytes += fates[index].dropped ? 0 : zip.oldLength(index);
    run.start(bytes, static_cast<uint32_t>(touched));
    for (uint32_t index = 0; index < fates.size(); ++index) {
        const ZipFate& fate = fates[index];
        if (fate.dropped) continue;
        if (!(fate.change ? zip.keep(index, *fate.change) : zip.keep(index)))
            return run.outcome() == ArcDone ? ArcFailed : run.outcome();
        if (fate.change) run.count(zip.oldEntry(index).isFolder(), 0);
    }
    const int code = zip.commit();
    return code == ArcDone ? run.outcome() : code;
}

int ChangeZipEntries(EngineRun& run) {
    if (!run.command.change) return ArcNothingToDo;
    const EntryChange& wanted = *run.command.change;
    NewZip zip(run);
    if (!zip.open()) return ArcFailed;
    const std::vector<std::string> paths = ZipPathsOf(zip);
    Selection selection(run.command.names);
    selection.settle({paths.begin(), paths.end()});
    std::vector<ZipFate> fates(paths.size());
    for (uint32_t index = 0; index < paths.size(); ++index) {
        if (!selection.wants(paths[index], index)) continue;
        ZipHeaderChange& change = fates[index].change.emplace();
        change.written = wanted.writeTime;
        change.created = wanted.createTime;
        if (wanted.attributes) change.external = withAttributes(zip.oldEntry(index), *wanted.attributes);
    }
    for (const std::string& name : selection.notFound()) run.failed(name, FormatText(Str::NamedItemNotFound, name));
    return WriteZipAnew(run, zip, fates);
}

int ConvertZipNames(EngineRun& run) {
    NewZip zip(run);
    if (!zip.open()) return ArcFailed;
    const std::vector<std::string> paths = ZipPathsOf(zip);
    std::vector<ZipFate> fates(paths.size());
    std::unordered_set<std::string> taken;
    for (uint32_t index = 0; index < paths.size(); ++index) {
        const ZipEntry entry = zip.oldEntry(index);
        const std::string path = FreeEntryName(paths[index], taken);
        taken.insert(path);
        const bool isMarked = IsAscii(path) || (entry.flags & ZipFlagUtf8);
        if (path == entry.rawName && isMarked) continue;
        if (IsValidUtf8(path))
            fates[index].change.emplace().name = path;
        else
            run.failed(path, GetText(Str::NameHasForbiddenCharacters));
    }
    return WriteZipAnew(run, zip, fates);
}

int EditZipComment(EngineRun& run) {
    constexpr size_t longest = 65535;
    NewZip zip(run);
    if (!zip.open()) return ArcFailed;
    const std::string old = ZipNames().text(zip.old().comment());
    const std::optional<std::string> text = run.editComment(old, longest);
    if (!text) return ArcCancelled;
    if (*text == old) return ArcNothingToDo;
    zip.setComment(*text);
    for (uint32_t index = 0; index < zip.oldCount(); ++index) {
        if (!zip.keep(index)) return run.outcome() == ArcDone ? ArcFailed : run.outcome();
    }
    return zip.commit();
}
