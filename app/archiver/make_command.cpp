#include <sstream>

#include "app/archiver/arc.h"
#include "common/settings/profile.h"

namespace {
// The words that an option page keeps in one text: "-a1 -c ".
bool hasWord(const std::string& options, const std::string& word) {
    std::istringstream words(options);
    for (std::string one; words >> one;) {
        if (one == word) return true;
    }
    return false;
}

char letterOf(OperationKind kind) {
    switch (kind) {
        case OperationKind::Extract:
        case OperationKind::ExtractAll:
        case OperationKind::ToWorkFolder:
        case OperationKind::Thumbnails: return 'x';
        case OperationKind::Test: return 't';
        default: return 'l';
    }
}
}  // namespace

ArcCommand CArc::MakeCommand(OperationKind kind, const ArcFile& file, const ArcChoices& choices) {
    ArcCommand command;
    command.type = file.type;
    command.tarKind = file.tarKind;
    command.archive = file.path;
    command.letter = letterOf(kind);
    if (command.letter != 'x') return command;

    const std::string options = GetProfileString("Option", "UserExtractOption");
    const bool toWorkFolder = kind == OperationKind::ToWorkFolder || kind == OperationKind::Thumbnails;
    command.overwrite = toWorkFolder ? Overwrite::All
                        : choices.overwrite.value_or(hasWord(options, "-c") ? Overwrite::Ask : Overwrite::All);
    // A copy that is only opened needs no execute bit.
    if (toWorkFolder || !choices.attributes.value_or(hasWord(options, "-a1"))) command.switches.push_back("-g");
    if (choices.withoutFolders.value_or(false)) command.switches.push_back("-j");
    if (choices.nextVolumes.value_or(false)) command.switches.push_back("-k");
    if (choices.newestTime.value_or(false)) command.switches.push_back("-stl");
    return command;
}
