#include <algorithm>
#include <filesystem>
#include <utility>

#include "app/archiver/arc.h"
#include "app/archiver/engine.h"
#include "app/archiver/host.h"
#include "app/archiver/may_change.h"
#include "app/archiver/messages.h"
#include "app/archiver/rar_program.h"
#include "app/archiver/site_commands.h"
#include "app/archiver/tab.h"
#include "app/security/arc_passwords.h"
#include "common/archives/backup_copy.h"
#include "common/archives/failures.h"
#include "common/archives/volumes.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"

namespace {

bool isChange(char letter) {
    return letter != 'l' && letter != 'x' && letter != 't';
}

bool leadsUp(const std::string& folder) {
    return ("/" + folder + "/").find("/../") != std::string::npos;
}

// Formats that can only be read, and the words for each.
std::optional<std::string> reasonOfFormat(const ArcCommand& command) {
    const std::string name = LastPart(command.archive);
    switch (command.type) {
        case ArchiveTypeCode::Gca:
            return GetText(Str::GcacProgramNeeded);
        case ArchiveTypeCode::Rk:
        case ArchiveTypeCode::Unknown:
        case ArchiveTypeCode::Arj:
        case ArchiveTypeCode::Iso:
        case ArchiveTypeCode::Ish:
        case ArchiveTypeCode::InstallShield:
        case ArchiveTypeCode::Bga:
        case ArchiveTypeCode::GcaSecond:
        case ArchiveTypeCode::Ace:
        case ArchiveTypeCode::Unassigned:
            return FormatText(Str::ArchiveNotCreated, name);
        default:
            return std::nullopt;
    }
}

// What is already there, looked at again: whoever forgot to ask MayChange must do no harm.
std::optional<std::string> reasonAgainst(const ArcCommand& command) {
    if (command.letter == 'a' && leadsUp(command.outputFolder)) return GetText(Str::PathInvalidCannotAdd);
    if (command.letter == 'J' || command.letter == 'j') return std::nullopt;  // the builder's own files
    if (!IsThere(command.archive)) return command.letter == 'a' ? reasonOfFormat(command) : std::nullopt;
    std::error_code trouble;
    const ArcFile file = probeArchive(command.archive, ProbeDepth::Full, trouble);
    return trouble ? command.archive + "\n\n" + SystemErrorText(trouble) : ReasonAgainstChange(file);
}

// Folders are not marked as encrypted. When all else was deleted, the user has still protected the archive: what comes
// next gets the password that is known for just this state of it.
std::optional<std::string> passwordOfEmptied(const std::string& archive, const ArcEntryMap* listed) {
    if (!listed || listed->size() == 0 || listed->stamp != fileStamp(archive)) return std::nullopt;
    for (uint32_t entry = 0; entry < listed->size(); ++entry) {
        if ((*listed)[entry].size > 0) return std::nullopt;
    }
    const std::string digest = ArchiveDigest(archive);
    for (const auto& [path, record] : ArcPasswords().records()) {
        if (!digest.empty() && record.digest == digest) return record.password;
    }
    return std::nullopt;
}

// A remembered password must not encrypt what goes into an archive that has none.
std::optional<std::string> passwordFor(const ArcCommand& command, const ArcOperation& operation,
                                       const ArcEntryMap* listed) {
    if (command.password) return command.password;
    if (operation.password) return operation.password;
    const auto remembered = ArcPasswords().FindArcPassword(command.archive);
    if (!remembered || !isChange(command.letter)) return remembered;
    const Engine* engine = LoadEngine();
    const int type = static_cast<int>(command.type);
    const bool encrypted = engine && engine->encrypted(nullptr, command.archive.c_str(), nullptr, type) > 0;
    return encrypted ? remembered : passwordOfEmptied(command.archive, listed);
}

int runChange(const ArcCommand& command, const ZelborHost* host, ArcOperation& operation, ArcResult& result) {
    const bool leavesIt = command.letter == 'F';  // a repair makes a new file
    if (const auto reason = leavesIt ? std::nullopt : reasonAgainst(command)) {
        result.failures.push_back({{}, *reason});
        return ArcImpossible;
    }
    const bool adds = command.letter == 'a' || command.letter == 'f';
    if (command.letter == 'a' && command.names.empty()) return ArcNothingToDo;
    int code = command.type == ArchiveTypeCode::Rar ? RunRarProgram(command, *host, operation.cancel, result)
                                                    : LoadEngine()->run(&command, host, &result);
    if (!adds) return code;
    result.failures.insert(result.failures.begin(), operation.left.begin(), operation.left.end());
    return (code == ArcDone || code == ArcNothingToDo) && !result.failures.empty() ? ArcSomeFailed : code;
}

// The user has agreed once to what may take many commands, as one for each edited file. A backup for each would be that
// of a state with most of the changes.
void keepFirstBackup(ArcCommand& command, const ArcOperation& operation) {
    const auto own = operation.ownStates.find(command.archive);
    if (own != operation.ownStates.end() && own->second == fileStamp(command.archive))
        command.switches.push_back(BackedUpSwitch);
}

int runNotedChange(const ArcCommand& command, const ZelborHost* host, ArcOperation& operation, ArcResult& result) {
    const FileStamp before = fileStamp(command.archive);
    const int code = runChange(command, host, operation, result);
    const FileStamp now = fileStamp(command.archive);
    if ((code == ArcDone || code == ArcSomeFailed) && now != before) operation.ownStates[command.archive] = now;
    return code;
}

// An operation that changes one archive may only read another, as when entries go from a RAR archive into a ZIP: that
// asks for less than a change of the RAR would.
bool isServed(const ArcCommand& command, ArcOperation& operation) {
    const bool changesArchive = std::exchange(operation.changesArchive, isChange(command.letter));
    const bool isThere = GetArc().CheckDll(command.type, &operation);
    operation.changesArchive = changesArchive;
    return isThere;
}

// The logs of sites have such numbers already.
void count(LogCounts& counts, const ArcCommand& command, const ArcResult& result) {
    if (counts.letter != command.letter) counts = {.letter = command.letter};
    counts.files += result.files;
    counts.folders += result.folders;
    if (result.code == ArcCancelled || command.type == ArchiveTypeCode::Ftp) counts = {};
}

// An archive that replaces another one grows in a hidden folder beside it. The user knows only the place that it gets.
void nameFinalPlace(const std::string& archive, ArcResult& result) {
    const std::filesystem::path hidden = std::filesystem::path(archive).parent_path();
    if (!IsPartFile(hidden.native())) return;
    const std::string part = hidden.filename().string() + "/";
    const auto mend = [&](std::string& text) {
        for (size_t at = text.find(part); at != text.npos; at = text.find(part, at)) text.erase(at, part.size());
    };
    mend(result.log);
    for (ArcFailure& failure : result.failures) {
        mend(failure.path);
        mend(failure.reason);
    }
}

// After a change the archive is known by the password that fits now. `digest` is what digestToFollow gave before it.
void notePasswords(const ArcCommand& command, const std::string& digest, const OperationHost& host,
                   const ArcResult& result, const ArcChoices& choices) {
    const bool isDone = result.code == ArcDone || result.code == ArcSomeFailed;
    // One that did not do is not the archive's; the one typed instead is remembered already.
    const std::string fitting =
        command.newPassword.value_or(host.hasAskedPassword() ? "" : command.password.value_or(""));
    // Without any password, a record of this path belongs to an archive that was here before.
    const bool hadPassword = command.password || command.newPassword || host.hasAskedPassword();
    if (command.letter == 'D' && result.code == ArcDone) {
        ArcPasswords().leaveToCopies(command.archive);
    } else if (hadPassword && isDone) {
        const bool isSet = choices.format && choices.volumeKiB && !IsThere(command.archive);
        ArcPasswords().RememberArcPassword(isSet ? FirstVolume(command.archive, *choices.format) : command.archive,
                                           fitting);
    } else if (!hadPassword && !digest.empty()) {
        RunOnWorker([&] { ArcPasswords().followChange(digest, command.archive); });
    }
}

}  // namespace

ArcResult CArc::Command(const ArcCommand& wanted, ArcOperation& operation, ArcContentsTaker* taker) {
    ArcResult result;
    const bool changes = isChange(wanted.letter);
    if (changes) operation.changesArchive = true;
    if (operation.cancel) {  // Esc during a batch ends what is left of it
        result.code = ArcCancelled;
    } else if (!isServed(wanted, operation)) {
        result.failures.push_back({wanted.archive, operation.missing});  // the user has been told
    } else if (wanted.type == ArchiveTypeCode::Ftp) {
        result = RunSiteCommand(wanted, operation);
    } else {
        ArcCommand command;
        std::string before;
        const bool isOfTab = operation.tab && operation.tab->path == wanted.archive;
        RunOnWorker([&, listed = isOfTab ? operation.tab->entries : nullptr] {
            command = wanted;  // it may have hundreds of thousands of names
            command.password = passwordFor(wanted, operation, listed.get());
            if (changes) keepFirstBackup(command, operation);
            if (changes && !command.password) before = ArcPasswords().digestToFollow(command.archive);
        });
        const std::string coming =
            command.letter == 'E' ? command.newPassword.value_or(command.password.value_or("")) : std::string();
        if (!coming.empty()) ArcPasswords().announcePassword(command.archive, coming);
        OperationHost host(operation, command.password, command.archive);
        // The engine knows it by the path, which may be another one since the archive was listed.
        if (operation.tab && operation.tab->path == command.archive) host.namesCodePage = operation.tab->namesCodePage;
        result.code = RunOnWorker(
            [&] {
                if (changes) return runNotedChange(command, host.record(), operation, result);
                if (taker) return LoadEngine()->readContents(&command, host.record(), taker, &result);
                return LoadEngine()->run(&command, host.record(), &result);
            },
            &operation.cancel);
        host.finish();
        nameFinalPlace(command.archive, result);
        const bool isDone = result.code == ArcDone || result.code == ArcSomeFailed;
        if (!coming.empty()) ArcPasswords().settlePassword(command.archive, isDone);
        if (changes) {
            operation.left.clear();
            notePasswords(command, before, host, result, operation.choices);
        }
        // Whoever tests shows the result, and so does whoever has repaired a part.
        const bool hasOwnWords =
            operation.kind == OperationKind::Test || (wanted.letter == 'F' && result.code == ArcSomeFailed);
        const bool isTold = operation.kind != OperationKind::Thumbnails && !hasOwnWords &&
                            TellFailures(wanted, result, operation.tab, host.notice());
        if (!isTold && result.code != ArcCancelled) host.showNotice();
    }
    // A listing is the answer and no record of work. Logs may be very long, so the operation holds each only once.
    if (wanted.letter != 'l') {
        operation.log += result.log;
        if (HasDisplay() && wanted.letter != 't' && result.failures.size() > MostFailuresInBox)
            operation.log += "\n" + FailureLines(result.failures, result.failures.size()) + "\n";
        count(operation.counts, wanted, result);
    }
    std::string log = std::exchange(result.log, {});
    operation.result = result;
    result.log = std::move(log);
    return result;
}

ArcResult CArc::RepairZip(const ArcFile& file, ArcOperation& operation) {
    const bool canBeRepaired = file.type == ArchiveTypeCode::Zip || file.type == ArchiveTypeCode::Cab ||
                               file.type == ArchiveTypeCode::CabSfx || file.type == ArchiveTypeCode::Rar;
    if (!canBeRepaired) return {.code = ArcNothingToDo};
    if (file.container != ArcFile::Plain) {
        const bool office = file.container == ArcFile::Office;
        AppMessageBox(office ? Str::OfficeFilesNotRepairable : Str::SelfExtractorNotRepairable, Box::Warning);
        return {.code = ArcImpossible};
    }
    operation.changesArchive = true;  // a RAR archive then needs the program
    return Command(MakeCommand(OperationKind::Repair, file, operation.choices), operation);
}
