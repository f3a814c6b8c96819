/*
 * Finds out whether an archive may be changed and, if not, tells the user why. ReasonAgainstChange
 * only looks and returns words, so MayChange can run it on a worker and afterwards show the
 * refusal, or the question about Office files, itself. The first reason found ends the search: the
 * kind of archive comes first, then access to the file, then its protection.
 */
#include "app/archiver/may_change.h"

#include "app/archiver/arc.h"
#include "app/archiver/tab.h"
#include "common/archives/program_file.h"
#include "common/archives/protection.h"
#include "common/archives/volumes.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/text/texts.h"

namespace {

// The narrow case comes first: a self-extractor of a writable type without a readable SFX block
// gets its own words before the general test of the file can answer for it.
std::optional<std::string> reasonOfKind(const ArcFile& file) {
    if (isWritable(file.type) && file.container == ArcFile::SelfExtractor && !ReadSfxBlock(file))
        return GetText(Str::OnlyOwnSelfExtractorsEditable);
    if (!isWritable(file)) return "'" + file.path + "'\n\nこの形式の書庫は変更できません。";
    if (IsCabinetVolume(file)) return GetText(Str::MultiVolumeCabinetNotEditable);
    if (hasMoreParts(file.path)) return "'" + file.path + "'\n\n分割された書庫は変更できません。";
    return std::nullopt;
}

}  // namespace

std::optional<std::string> ReasonAgainstChange(const ArcFile& file) {
    if (file.type == ArchiveTypeCode::Ftp || !IsThere(file.path)) return std::nullopt;
    // For an empty file the checks of the kind are skipped, but its write access is still tested
    // below.
    if (!file.isEmpty) {
        if (auto reason = reasonOfKind(file)) return reason;
    }
    std::error_code trouble;
    const Access access = CheckFileWritable(file.path, trouble);
    if (access == Access::ReadOnly) return GetText(Str::ArchiveIsReadOnly);
    if (access == Access::Unreadable) return file.path + "\n\n" + SystemErrorText(trouble);
    return ProtectionOf(file);
}

std::optional<std::string> ReasonAgainstChange(const TabData& tab) {
    // The cast below picks the other overload; without it the function would call itself without
    // end.
    const bool isGone = !tab.isFree() && !tab.isNew && !tab.isSite() && !IsThere(tab.path);
    return isGone ? FormatText(Str::NamedItemNotFound, tab.path)
                  : ReasonAgainstChange(static_cast<const ArcFile&>(tab));
}

bool IsSplitArchive(const ArcFile& file) {
    const bool isSetup = file.type == ArchiveTypeCode::InstallShield && FilesOfSet(file).size() > 1;
    return IsCabinetVolume(file) || isSetup || hasMoreParts(file.path);
}

bool CArc::MayChange(const ArcFile& file, ArcOperation& operation) {
    operation.changesArchive = true;
    if (!CheckDll(file.type, &operation)) return false;
    // The tab counts only when it shows this very archive. Any other path is judged as a plain
    // file, and then a missing one passes as new.
    TabData* const tab = operation.tab && operation.tab->path == file.path ? operation.tab : nullptr;
    // The disk may sleep, or never answer again.
    const auto look = [&] { return tab ? ReasonAgainstChange(*tab) : ReasonAgainstChange(file); };
    const std::optional<std::string> reason = RunOnWorker(look, &operation.cancel);
    if (operation.cancel) return false;
    if (reason) {
        const bool takesNothing = operation.kind == OperationKind::Add && !isWritable(file.type);
        std::string refusal = takesNothing ? GetText(Str::CannotAddToFormat) : *reason;
        // A tab shows which archive is meant. Of several, or in the output of a script, nothing else does.
        if ((takesNothing || !tab) && refusal.find(file.path) == refusal.npos)
            refusal.insert(0, "'" + file.path + "'\n\n");
        AppMessageBox(ToQString(refusal), Box::Warning);
        if (tab && !IsThere(tab->path)) tab->stamp = {};  // the window need not say once more that it is gone
        return false;
    }
    const bool warned = operation.tab && operation.tab->officeWarned;
    if (file.container == ArcFile::Office && !warned) {
        // Anything but Yes refuses the change and leaves officeWarned unset, so the next attempt
        // asks again. Without a tab the question comes each time.
        if (AppMessageBox(Str::EditingOfficeFileQuestion, Box::YesNo | Box::Warning | Box::SecondDefault) !=
            Button::Yes)
            return false;
        if (operation.tab) operation.tab->officeWarned = true;
    }
    return true;
}
