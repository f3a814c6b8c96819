#include <sstream>

#include "app/archiver/arc.h"
#include "app/archiver/switches.h"
#include "common/archives/ftp.h"
#include "common/look/look.h"
#include "common/settings/profile.h"

bool HasOption(const std::string& options, std::string_view word) {
    std::istringstream words(options);
    for (std::string one; words >> one;) {
        if (one == word) return true;
    }
    return false;
}

namespace {

char letterOf(OperationKind kind) {
    switch (kind) {
        case OperationKind::Extract:
        case OperationKind::ExtractAll:
        case OperationKind::ToWorkFolder:
        case OperationKind::Thumbnails:
        case OperationKind::Search:
            return 'x';
        case OperationKind::Test:
            return 't';
        case OperationKind::Add:
        case OperationKind::WriteBack:
        case OperationKind::NewFolder:
        case OperationKind::NewFile:
        case OperationKind::Create:
        case OperationKind::SfxMaterial:
            return 'a';
        case OperationKind::Freshen:
            return 'f';
        case OperationKind::Delete:
            return 'd';
        case OperationKind::Rename:
            return 'n';
        case OperationKind::Comment:
            return 'c';
        case OperationKind::Encrypt:
            return 'E';
        case OperationKind::Decrypt:
            return 'D';
        case OperationKind::Change:
            return 'A';
        case OperationKind::NamesToUtf8:
            return 'U';
        case OperationKind::Repair:
            return 'F';
        case OperationKind::List:
        case OperationKind::Other:
            break;
    }
    return 'l';
}

// What the user calls the type of what is open, as the engine's handlers know it.
ArchiveTypeCode servedType(ArchiveTypeCode type) {
    switch (type) {
        case ArchiveTypeCode::ZipWrite:
            return ArchiveTypeCode::Zip;
        case ArchiveTypeCode::TarBz:
            return ArchiveTypeCode::Tar;
        case ArchiveTypeCode::RarConsole:
            return ArchiveTypeCode::Rar;
        default:
            return type;
    }
}

bool keepsAttributes(const ArcChoices& choices, const std::string& options) {
    return choices.faithful || choices.attributes.value_or(HasOption(options, "-a1"));
}

void extracting(ArcCommand& command, OperationKind kind, const ArcChoices& choices) {
    const std::string options = GetProfileString({"Option", "UserExtractOption"});
    const bool forUser = kind == OperationKind::Extract || kind == OperationKind::ExtractAll;
    command.overwrite = !forUser
                            ? Overwrite::All
                            : choices.overwrite.value_or(HasOption(options, "-c") ? Overwrite::Ask : Overwrite::All);
    // A copy that is only opened needs no execute bit.
    const bool keepsModes = forUser ? keepsAttributes(choices, options) : choices.attributes.value_or(false);
    if (!keepsModes) command.switches.push_back("-g");
    if (choices.withoutFolders.value_or(false)) command.switches.push_back("-j");
    if (!choices.nextVolumes.value_or(true)) command.switches.push_back("-k-");
    if (choices.faithful)
        command.switches.push_back("-ol");
    else if (forUser && command.type == ArchiveTypeCode::Tar)
        command.switches.push_back("--beginning");
}

Overwrite updateMode() {
    switch (GetProfileInt({"Option", "Update"})) {
        case 0:
            return Overwrite::All;
        case 1:
            return Overwrite::Newer;
        default:  // newer files, and only with the user's consent, which a script gives by its call
            return HasDisplay() ? Overwrite::Ask : Overwrite::Newer;
    }
}

Overwrite overwriteWhenAdding(OperationKind kind, const ArcChoices& choices) {
    switch (kind) {
        case OperationKind::WriteBack:
            return Overwrite::All;  // also what an editor saved with its old time
        case OperationKind::Freshen:
            return Overwrite::Newer;
        case OperationKind::NewFile:
        case OperationKind::NewFolder:
            return Overwrite::Skip;  // nothing gives way to an empty item
        default:
            return choices.overwrite ? *choices.overwrite : updateMode();
    }
}

// The program in front of a ZIP archive unpacks nothing but Deflate, whatever the settings prefer.
ArcChoices forStub(const ArcFile& file, ArcChoices choices) {
    if (file.container == ArcFile::SelfExtractor && file.type == ArchiveTypeCode::Zip) choices.method = "Deflate";
    return choices;
}

void adding(ArcCommand& command, OperationKind kind, const ArcChoices& choices) {
    const bool isNew = kind == OperationKind::Create || kind == OperationKind::SfxMaterial;
    command.overwrite = overwriteWhenAdding(kind, choices);
    // An opened copy has lost its mode; the entry keeps the one it has.
    const std::string options = GetProfileString({"Option", "UserCompressOption"});
    if (kind == OperationKind::WriteBack || !keepsAttributes(choices, options)) command.switches.push_back("-g");
    if (choices.withoutFolders.value_or(false)) command.switches.push_back("-j");
    if (choices.faithful) command.switches.push_back("-ol");
    // A script that moves files is called again when it was ended before they went, or when one was still open. What it
    // has stored by then does not go in once more. A copy beside its original does: the user wants a second one.
    const bool keepsStates = choices.overwrite == Overwrite::Rename && !choices.faithful;
    if (keepsStates && (command.type == ArchiveTypeCode::Zip || command.type == ArchiveTypeCode::SevenZip))
        command.switches.push_back("--states");
    if (GetProfileInt({"Unlha32", "UseTemp"}) == 1) command.workFolder = GetProfileString({"Unlha32", "LhaTempDir"});
    AddCreationSwitches(command, choices, isNew);
}

// A site makes new items by commands of their own, and has its own setting for what is in an upload's way.
void addingToSite(ArcCommand& command, OperationKind kind, const ArcChoices& choices) {
    if (kind == OperationKind::NewFolder) command.letter = 'm';
    if (kind == OperationKind::NewFile) command.letter = 's';
    command.overwrite =
        kind == OperationKind::WriteBack ? Overwrite::All : choices.overwrite.value_or(StoredUploadRule());
    if (choices.attributes.value_or(false)) command.switches.emplace_back(FtpModesSwitch);
    if (choices.faithful) command.switches.push_back("-ol");
}

}  // namespace

ArcCommand CArc::MakeCommand(OperationKind kind, const ArcFile& file, const ArcChoices& choices) {
    ArcCommand command;
    command.letter = letterOf(kind);
    command.archive = file.path;
    command.type = servedType(file.type);
    command.tarKind = file.tarKind;
    const bool changes = command.letter != 'l' && command.letter != 'x' && command.letter != 't';
    if (changes && choices.newestTime.value_or(HasOption(GetProfileString({"Option", "UserCompressOption"}), "-t1"))) {
        command.switches.push_back("-stl");
    }
    switch (command.letter) {
        case 'x':
            extracting(command, kind, choices);
            [[fallthrough]];
        case 't':
            break;
        case 'a':
        case 'f':
            (command.type == ArchiveTypeCode::Ftp ? addingToSite : adding)(command, kind, forStub(file, choices));
            break;
        case 'n':
            command.overwrite = choices.overwrite.value_or(Overwrite::Skip);
            break;
        case 'E':
            command.switches.push_back("-mem=" + EncryptionMethodOf(choices));
            break;
        default:
            break;
    }
    return command;
}
