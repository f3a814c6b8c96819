/*
 * Hands an archive file to a mail program, or a disc image to a burning program. Both functions
 * first lend the archive, then look for what they need and tell the user what is absent. An error
 * box with the system's reason comes only when a start was tried and failed.
 */
#include "app/operations/hand_archive.h"

#include <algorithm>
#include <filesystem>

#include "app/archiver/missing.h"
#include "app/core/desktop.h"
#include "app/document/work_archives.h"
#include "common/archives/volumes.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"
#include "common/modules/modules.h"
#include "common/process/process.h"
#include "common/settings/profile.h"

namespace {

// Archive managers, this one among them, and mounters open disc images, too.
std::optional<AssociatedProgram> findDiscWriter() {
    // The first match wins, and programs for image.iso are looked through before those for
    // image.img.
    for (const char* name : {"image.iso", "image.img"}) {
        const std::vector<AssociatedProgram> programs = FindAssociatedProgram(name);
        const auto found = std::ranges::find_if(
            programs, [](const AssociatedProgram& one) { return one.isOfCategory("DiscBurning"); });
        if (found != programs.end()) return *found;
    }
    return std::nullopt;
}

}  // namespace

void SendArchiveByMail(QWidget* owner, const ArcFile& archive) {
    LendArchive(archive.path);
    std::error_code trouble;
    // The order matters: each check runs only if those before it passed, and the error box needs a
    // failed attachment, not merely an absent xdg-email.
    if (!IsThere(archive.path))
        AppMessageBox(Tr(Str::NamedItemNotFound, archive.path), Box::Warning, owner);
    else if (FindAssociatedProgram("x-scheme-handler/mailto").empty())
        CNotDLLMsg::tell({FormatText(Str::NamedItemNotFound, "メールプログラム"), "thunderbird"});
    else if (RequireProgram("xdg-email", "xdg-utils") && !AttachToMail("xdg-email", FilesOfSet(archive), trouble))
        ShowSystemErrorBox(trouble, Tr(Str::CouldNotRun), owner);
}

void WriteDiscImage(QWidget* owner, const std::string& image) {
    LendArchive(image);
    std::vector<std::string> arguments = SplitArguments(GetProfileString({"Option", "DvdWrittingApp"}));
    std::error_code trouble;
    // A program is searched for only when the setting is empty. If the found one does not open the
    // image, control leaves this chain and reaches the error box at the end.
    if (const auto writer = arguments.empty() ? findDiscWriter() : std::nullopt) {
        if (writer->open({image}, trouble)) return;
    } else if (!arguments.empty() && FindArcLibrary(arguments.front())) {
        arguments.push_back(image);
        if (StartProgram(arguments, std::filesystem::path(image).parent_path(), trouble)) return;
    } else {
        CNotDLLMsg::tell({GetText(Str::DiscImageWriterNotFound), arguments.empty() ? "brasero" : ""});
        return;
    }
    ShowSystemErrorBox(trouble, Tr(Str::CouldNotRun), owner);
}
