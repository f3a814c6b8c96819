/*
 * Turns a drop into a request to the main program, chosen by the target's extension. The launchers
 * are looked at first; any other target must be an archive of a kind for which the settings allow
 * drops. A refusal comes back as text in the same StartTrouble that reports a failed start, so the
 * caller handles both alike.
 */
#include "shell/commands/drop_target.h"

#include "common/desktop/menu_choices.h"
#include "common/files/folders.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"
#include "shell/menu/selection_type.h"

namespace {

bool takesDrops(const std::string& archive) {
    const std::string extension = ExtensionOf(archive);
    // The extension decides first, and DetectArchiveType is asked only about the remaining names.
    // A kind of 0 has no bit in common with the setting, so such a target is refused whatever the
    // setting holds.
    const uint32_t kind = extension == ".lzh"                                ? DropKind::Lzh
                          : extension == ".rar"                              ? DropKind::Rar
                          : extension == ".7z"                               ? DropKind::SevenZip
                          : DetectArchiveType(archive) == SelectionType::Zip ? DropKind::Zip
                                                                             : 0;
    return GetProfileInt({"ShellExt", "DropTargetExt"}) & kind;
}

}  // namespace

StartTrouble RunDrop(const std::string& target, const std::vector<std::string>& paths, bool move) {
    // RequestFor is dereferenced unchecked, so pass only commands for which it gives a request.
    const auto run = [&](MenuCommand command) { return RunKavoroCommand(*RequestFor({command}, paths)); };
    const std::string extension = ExtensionOf(target);
    if (extension == ".kavoroextract")
        return paths.empty() ? RunKavoroCommand({{"-cfg:1"}}) : run(MenuCommand::ExtractEach);
    if (extension == ".kavorocompress")
        return paths.empty() ? RunKavoroCommand({{"-cfg"}}) : run(MenuCommand::CreateArchive);
    if (extension == ".kavorodivision")
        return paths.size() > 1 ? GetText(Str::SeveralFilesCannotBeSplit) : run(MenuCommand::Split);
    if (!takesDrops(target)) return target + "\n\nこのファイルには、ドロップで追加できません。";
    return RunKavoroCommand({{move ? "-m" : "-a"}, {FullPath(target)}, paths});
}
