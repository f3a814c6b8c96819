/*
 * Decides which archive's password has to guard entries that move into another archive, and
 * whether an archive mixes readable and encrypted files. KeeperOf asks first about the entries
 * themselves, then about what lies around source and target, and walks outward through the parent
 * tabs only when both leave the question open. Loops over entries and questions to the archiver go
 * through RunOnWorker, which hands the result back to the caller.
 */
#include "app/operations/secret_entries.h"

#include <algorithm>

#include "app/document/document.h"
#include "app/document/work_archives.h"
#include "app/views/entry_names.h"
#include "common/files/laid_folder.h"
#include "common/look/worker.h"

namespace {

// Names that the map does not find give None and drop out. When nothing remains the answer is
// false, and SelectionEncryption gets no empty selection.
bool areEncrypted(const ArcEntryMap& entries, const std::vector<ArcName>& names) {
    return RunOnWorker([&] {
        std::vector<uint32_t> found;
        for (const ArcName& name : names) found.push_back(entries.findNamed(name));
        std::erase(found, ArcEntryMap::None);
        return !found.empty() && SelectionEncryption(entries, found) != EncryptState::None;
    });
}

}  // namespace

bool IsInSecret(const TabData& tab) {
    return tab.isFromSecret || LaidFolder::around(tab.path).isSecret();
}

// Without a tab there is no isFromSecret to ask, so the path alone decides.
bool IsInSecret(const CKAVORODoc& document, const ArcFile& archive) {
    const TabData* const tab = document.findTab(archive.path);
    return tab ? IsInSecret(*tab) : LaidFolder::around(archive.path).isSecret();
}

std::optional<ArcFile> KeeperOf(const CKAVORODoc& document, const ArcFile& source, const ArcEntryMap& entries,
                                const std::vector<ArcName>& names, const ArcFile& target) {
    if (areEncrypted(entries, names)) return source;
    if (!IsInSecret(document, source) || IsInSecret(document, target)) return std::nullopt;
    TabData inner;  // which may have no tab any more
    inner.path = source.path;
    // Filled from the inside out, so find_if gives the nearest encrypted archive. They are copies,
    // and the worker does not touch the tabs.
    std::vector<ArcFile> around;
    for (const TabData* outer = ParentTab(document, inner); outer; outer = ParentTab(document, *outer))
        around.push_back(*outer);
    const auto isEncrypted = [](const ArcFile& outer) { return GetArc().IsEncrypted(outer) > 0; };
    const auto keeper = RunOnWorker([&] { return std::ranges::find_if(around, isEncrypted); });
    return keeper == around.end() ? source : *keeper;  // another window may have it
}

bool IsEncryptedInPart(const TabData& tab) {
    constexpr int contentsOnly = 1;  // else the names, too, which stand for all
    return RunOnWorker([&] {
        const ArcEntryMap& entries = *tab.entries;
        bool hasReadable = false, hasSecret = false;
        for (uint32_t entry = 0; entry < entries.size(); ++entry) {
            if (entries.isFolder(entry) || entries[entry].size == 0) continue;  // these tell nothing: 7z encrypts none
            (entries[entry].encryption == EncryptState::None ? hasReadable : hasSecret) = true;
        }
        // The archiver is asked last, when both kinds have been found.
        return hasReadable && hasSecret && GetArc().IsEncrypted(tab) == contentsOnly;
    });
}

ArchiveTypeCode TypeForPasswords(const ArcFile& target) {
    return target.container == ArcFile::Office ? ArchiveTypeCode::Unknown : target.type;
}
