// Command texts become the records that the main program would have filled.

#include <cstring>

#include "common/look/message_box.h"
#include "common/process/process.h"
#include "ftp/client/site_request.h"
#include "ftp/kavftp.h"

namespace {

// The first is what RetFtp returns when an 'm' command fails. The second is a value of
// uploadsAreListed: the request's log then holds the entries.
constexpr int refusedFolder = 1, entriesInPlaceOfLog = -1;

// "pub/*", "pub/*.*" and "link/**target" mean the folder. Anywhere else a "*" is a letter like any other.
ArcName nameOf(std::string text) {
    if (!text.starts_with('/')) text.insert(0, "/");
    if (const size_t target = text.find("/**"); target != text.npos) text.resize(target + 1);
    if (text.ends_with("/*") || text.ends_with("/*.*")) text.resize(text.rfind('/') + 1);
    return {text, text.ends_with('/') ? ArcName::Tree : ArcName::Entry};
}

std::vector<FtpCallerEntry*> entriesOf(const FtpSiteRequest& request) {
    std::vector<FtpCallerEntry*> entries;
    // The array ends with a null pointer; a null array counts as empty. The records still belong
    // to the caller, and FtpMoveFile writes into them.
    for (auto* entry = static_cast<FtpCallerEntry**>(request.entries); entry && *entry; ++entry)
        entries.push_back(*entry);
    return entries;
}

void tell(const std::string& text, void* owner) {
    AppMessageBox(ToQString(text), Box::Warning, static_cast<QWidget*>(owner), {.caption = "KavFtp"});
}

ArcResult run(const ArcCommand& command, const FtpSiteRequest& request) {
    ArcResult result;
    RequestedSite site(request);
    RunFtpCommand(&command, &site, nullptr, &result);
    // A comparison that found differences has done its work, so its code becomes ArcDone and no
    // failure is shown, unless the user stopped it.
    const bool compared = command.letter == 't' && !result.log.empty();  // the log names what differs
    if (compared && result.code != ArcCancelled) result.code = ArcDone;
    const std::string text = result.code == ArcCancelled ? GetText(Str::TransferStopped)
                             : result.code == ArcDone    ? ""
                                                         : FtpFailureText(command.letter, result);
    if (!text.empty()) tell(text, request.owner);
    return result;
}

struct Words {
    std::vector<std::string> names;
    std::string listFile;
};

Words readWords(const char* text, ArcCommand& command) {
    const std::vector<std::string> all = SplitArguments(text);
    Words words;
    // Just a first word of exactly two characters gives a letter: "-x" gives 'x', "-xy" gives
    // zero, which readCommand refuses. In "-x -o @list out" the rest sets Overwrite::All, listFile
    // "list" and the name "out".
    command.letter = !all.empty() && all[0].size() == 2 && all[0][0] == '-' ? all[0][1] : '\0';
    for (size_t at = 1; at < all.size(); ++at) {
        const std::string& word = all[at];
        if (word == "-o") command.overwrite = Overwrite::All;
        if (word == "-g" || word == "-j") command.switches.push_back(word);
        if (word.starts_with('@') || word.starts_with('?'))
            words.listFile = word.substr(1);
        else if (!word.empty() && !word.starts_with('-') && !word.starts_with("ftp:"))
            words.names.push_back(word);
    }
    // Pads with empty names or drops surplus ones, so that readCommand may use names[0] and
    // names[1] without a check.
    words.names.resize(2);
    return words;
}

// False: the text is unusable.
bool readCommand(const char* text, const FtpSiteRequest& request, ArcCommand& command) {
    const Words words = readWords(text, command);
    // Such a request is an upload whatever letter its text has, even none.
    if (request.uploadsAreListed == entriesInPlaceOfLog) command.letter = 'p';
    if (!words.listFile.empty()) {
        const std::optional<std::vector<std::string>> lines = ReadNameLines(words.listFile);
        if (!lines) {
            tell(GetText(Str::CannotReadListFile), request.owner);
            return false;
        }
        // For 'n', 'm' and 's' the switch below replaces these names; for 'p' the entries are
        // added behind them.
        for (const std::string& line : *lines) command.names.push_back(nameOf(line));
    }
    switch (command.letter) {
        case 'x':
            command.outputFolder = words.names[0];
            return !command.outputFolder.empty();
        case 't':
            // Two more texts lie behind the command's terminating zero: "-t", zero, "base", zero,
            // "out" gives baseFolder "base" and outputFolder "out". The caller's buffer must hold
            // them all; an empty base ends the reading before the second step.
            text += std::strlen(text) + 1;
            command.baseFolder = text;
            if (command.baseFolder.empty()) return false;
            command.outputFolder = text + command.baseFolder.size() + 1;
            return !command.outputFolder.empty();
        case 'n':
            command.targets = {words.names[1]};
            [[fallthrough]];
        case 'm':
        case 's':
            command.names = {{words.names[0]}};
            return !words.names[0].empty() && (command.letter != 'n' || !words.names[1].empty());
        case 'p':
            // Folder and name are joined as they are, so the folder must bring its own slash:
            // "pub/" and "a.txt" give "/pub/a.txt". A null part counts as empty.
            for (const FtpCallerEntry* entry : entriesOf(request))
                command.names.push_back(
                    nameOf(std::string(entry->folder ? entry->folder : "") + (entry->name ? entry->name : "")));
            return true;
        default:
            return command.letter == 'd';
    }
}

}  // namespace

int RetFtp(void* owner, FtpSiteRequest* request, char* commandAndLog, uint32_t logSize) try {
    if (!request || !commandAndLog) return ArcFailed;
    // Works on a copy, so that the changes to owner and entries do not reach the caller's record.
    FtpSiteRequest site = *request;
    if (owner) site.owner = owner;
    if (site.uploadsAreListed == entriesInPlaceOfLog) site.entries = site.log;
    ArcCommand command;
    const bool isUsable = readCommand(commandAndLog, site, command);
    // The buffer brings the command and takes the log, so it is cleared after the reading. An
    // unusable command, or an exception in run, then leaves an empty log and not the command's
    // text.
    commandAndLog[0] = '\0';
    if (!isUsable) return ArcFailed;
    const ArcResult result = run(command, site);
    // A logSize of 0 stays 0; minus one it would wrap round to a huge unsigned length.
    CopyToCaller(result.log, commandAndLog, logSize ? logSize - 1 : 0);
    if (result.code == ArcDone || result.code == ArcCancelled) return result.code;
    // An upload that failed in part counts as done if result.files is not zero.
    return command.letter == 'm' ? refusedFolder : command.letter == 'p' && result.files ? ArcDone : ArcFailed;
} catch (const std::exception&) {
    return ArcFailed;
}

int FtpMoveFile(void*, FtpSiteRequest* request, char** oldNames, char** newNames, int count) try {
    if (!request || !oldNames || !newNames) return ArcFailed;
    const std::vector<FtpCallerEntry*> entries = entriesOf(*request);
    // One site object serves all the moves in the loop.
    RequestedSite site(*request);
    bool moved = false, goesOn = true;
    for (int at = 0; at < count; ++at) {
        const ArcCommand command{.letter = 'n',
                                 .names = {nameOf(oldNames[at])},
                                 .targets = {nameOf(newNames[at]).path},
                                 .overwrite = Overwrite::All};
        ArcResult result;
        if (goesOn && RunFtpCommand(&command, &site, nullptr, &result) == ArcDone) {
            moved = true;
            // There may be fewer entries than names.
            if (static_cast<size_t>(at) < entries.size())
                entries[static_cast<size_t>(at)]->nameCoding = request->nameCoding;
            continue;
        }
        // An emptied old name tells the caller that this one was not moved. Once goesOn is false,
        // the remaining names are emptied without a try: if the site fails at the second of three,
        // the first keeps its name, the other two lose theirs, and the result is still ArcDone.
        oldNames[at][0] = '\0';
        goesOn = !result.failures.empty() && !result.failures.front().path.empty();  // else the site itself failed
    }
    if (!moved) tell(GetText(Str::FilesNotMoved), request->owner);
    return moved ? ArcDone : ArcFailed;
} catch (const std::exception&) {
    return ArcFailed;
}
